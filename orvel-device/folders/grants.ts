import { realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { DataContext } from '../../sdk/context/data-context';
import type { FolderGrantRequest } from '../../sdk/contracts/system/local-folders-shape';
import { type LocalFolderGrant, LocalFolderGrants } from '../../sdk/data/packages/local-folders';
import { newid } from '../../sdk/util/ids';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { inFolder } from './open-folder';
import { failureAt } from './relative-path';

/** Who is calling: a package, or without one the operator. */
export interface FolderCaller {
  readonly callerPackageId?: string;
  /** Where the package runs; nothing for the personal store. */
  readonly groupId?: string;
}

/** The operator may use every grant, a package only its own. In a group it sees those for that group alone. */
export function mayUseGrant(
  { callerPackageId, groupId }: FolderCaller,
  grant: LocalFolderGrant,
): boolean {
  if (!callerPackageId) return true;
  return grant.packageId === callerPackageId && (!groupId || grant.groupId === groupId);
}

/** The folders that the operator has granted on this device. */
export class FolderGrants {
  readonly #personal: DataContext;
  readonly #changes = new KeyedQueue();

  constructor(personal: DataContext) {
    this.#personal = personal;
  }

  /** Keeps the folder's real path. Granting it again answers the grant that stands, for the folder as it now is. */
  async add(
    { groupId, mode, packageId }: FolderGrantRequest,
    path: string,
  ): Promise<LocalFolderGrant> {
    const terms = { groupId, absolutePath: await realFolder(path), mode };
    const standing = (await this.ofGroup(groupId)).find(
      (grant) =>
        grant.absolutePath === terms.absolutePath &&
        grant.mode === mode &&
        grant.packageId === packageId,
    );
    const isMountPoint = await inFolder(terms, [], (folder) => folder.isMountPoint());
    if (standing) return this.#change(standing, { isMountPoint });
    const grant = { grantId: newid(), ...terms, isMountPoint, ...(packageId && { packageId }) };
    return LocalFolderGrants(this.#personal).save({ ...grant, createdAt: Date.now() });
  }

  async active(): Promise<LocalFolderGrant[]> {
    const grants = await LocalFolderGrants(this.#personal).list({}, { sortBy: ['createdAt'] });
    return grants.filter(({ revokedAt }) => revokedAt === undefined);
  }

  async ofGroup(groupId: string): Promise<LocalFolderGrant[]> {
    return (await this.active()).filter((grant) => grant.groupId === groupId);
  }

  /** Finds a grant that the caller may use, also once it was revoked. Another package's is as good as none. */
  async find(caller: FolderCaller, grantId: string): Promise<LocalFolderGrant | undefined> {
    const grant = await LocalFolderGrants(this.#personal).get(grantId);
    return grant && mayUseGrant(caller, grant) ? grant : undefined;
  }

  async require(
    caller: FolderCaller,
    grantId: string,
    need: 'read' | 'write',
  ): Promise<LocalFolderGrant> {
    const grant = await this.find(caller, grantId);
    if (!grant || grant.revokedAt !== undefined) throw noSuchGrant(grantId);
    if (need === 'write' && grant.mode !== 'readwrite') {
      throw new Error(`Permission denied: folder grant ${grantId} is read-only`);
    }
    return grant;
  }

  async revoke(caller: FolderCaller, grantId: string): Promise<void> {
    const grant = await this.find(caller, grantId);
    if (!grant) throw noSuchGrant(grantId);
    if (grant.revokedAt !== undefined) return;
    await this.#change(grant, { revokedAt: Date.now() });
  }

  /** Changes a grant in turn, so that no other change of the grant undoes a revocation. */
  #change(
    { grantId }: LocalFolderGrant,
    change: Pick<LocalFolderGrant, 'isMountPoint' | 'revokedAt'>,
  ): Promise<LocalFolderGrant> {
    return this.#changes.run(grantId, async () => {
      const table = LocalFolderGrants(this.#personal);
      const grant = await table.get(grantId);
      if (!grant) throw noSuchGrant(grantId);
      return table.save({ ...grant, ...change });
    });
  }
}

function noSuchGrant(grantId: string): Error {
  return new Error(`Permission denied: there is no active folder grant ${grantId}`);
}

async function realFolder(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Error(`"${path}": not an absolute path`);
  try {
    const realPath = await realpath(path);
    if (!(await stat(realPath)).isDirectory()) throw new Error(`"${path}": not a folder`);
    return realPath;
  } catch (error) {
    throw failureAt(path, error);
  }
}
