import type { DataContext } from '../../sdk/context/data-context';
import type { UserSecretKeySource } from '../../sdk/data/packages/signing-key';
import type { IPackageInstallerDeps } from './installer-deps';

/** What only the host can do for package management. */
export interface PackagesHost {
  installerDeps: IPackageInstallerDeps;
  getSecretKey: UserSecretKeySource;
  /** Creates a repository for the package's folder, and records its address. */
  linkRemoteRepo(dataContext: DataContext, packageId: string): Promise<void>;
  /** The reason to leave the package folders alone, if there is one. */
  skipReloadAll(): string | undefined;
  /** Answers whether it installed anything. */
  installDefaultPackages(dataContextId: string): Promise<boolean>;
}

let configured: PackagesHost | undefined;

export function configurePackagesHost(host: PackagesHost): void {
  configured = host;
}

export function peekPackagesHost(): PackagesHost | undefined {
  return configured;
}

export function getPackagesHost(): PackagesHost {
  if (!configured) throw new Error('This host cannot work with package folders');
  return configured;
}
