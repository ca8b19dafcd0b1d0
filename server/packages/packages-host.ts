import { configurePackagesHost } from '../../orvel-device/packages/host';
import { environmentSetting } from '../../sdk/util/environment';
import { credentialStore } from '../credentials/credential-store';
import { buildPackageInstallerDeps } from './installer-deps';
import { linkRemoteRepo } from './link-remote-repo';
import { seedOrvelCore } from './start-up';

/** Puts this computer's folders and programs behind the Packages contract. */
export function configureDesktopPackagesHost(): void {
  const installerDeps = buildPackageInstallerDeps();
  configurePackagesHost({
    installerDeps,
    getSecretKey: () => credentialStore.getSecretKey(),
    linkRemoteRepo: (dataContext, packageId) =>
      linkRemoteRepo(dataContext, packageId, installerDeps),
    skipReloadAll,
    installDefaultPackages: seedOrvelCore,
  });
}

/** Why this instance builds no packages, if so: on another port, it shares the first instance's folders. */
function skipReloadAll(): string | undefined {
  if (!environmentSetting('SOCKET_SERVER_PORT')) return undefined;
  return 'Skipping updateAllPackages as the server port is not 3333';
}
