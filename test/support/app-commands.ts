import { getUserContext } from '../../sdk/context/current';
import { getChunkStore, setChunkDownloader } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { createGroup } from '../../sdk/data/groups/lifecycle';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackagePrefs, updatePackagePrefs } from '../../sdk/data/packages/preferences';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { getMe, Users } from '../../sdk/data/users/users';
import { handleOpenUrl } from '../../server/lifecycle/single-instance';
import { connectToAddress } from './connect-to-address';
import { storePackage, storeVersion, type TestBuild } from './stored-packages';
import { windowCommands } from './window-commands';

const storeOf = async (storeId?: string) => (await getUserContext()).getDataContext(storeId);

/** What `startApp` can ask of its host. A test's own host program adds to these. */
export const appCommands = {
  ...windowCommands,

  /** What the welcome dialog does. */
  async introduce(name: string): Promise<void> {
    await getUserContext();
    await Users().signAndSave({ ...(await getMe()), name });
    await updateVariable(hasShownWelcomeModal, () => true);
  },

  /** As if the operating system had opened an `orvel://` link. */
  openUrl: handleOpenUrl,

  /** Where another app's `connect` finds this one. */
  address: () => `http://127.0.0.1:${process.env.SOCKET_SERVER_PORT}`,
  connect: connectToAddress,

  async createGroup(name: string): Promise<string> {
    return (await createGroup(await getUserContext(), { name })).groupId;
  },

  // Without a store's id, in the personal store.
  async storePackage(build: TestBuild, changes?: Partial<Package>, storeId?: string) {
    return storePackage(await storeOf(storeId), build, changes);
  },
  async storeVersion(packageId: string, build: TestBuild, storeId?: string) {
    return storeVersion(await storeOf(storeId), packageId, build);
  },
  /** As if only another device had the files, over a line that is too slow to see it move. */
  async loseFiles(fileIds: string[]): Promise<void> {
    setChunkDownloader(() => new Promise(() => {}));
    const files = await Promise.all(fileIds.map((fileId) => Files().get(fileId)));
    const hashes = files.flatMap((file) => file?.chunkHashes ?? []);
    await (await getChunkStore()).delete(hashes, Number.POSITIVE_INFINITY);
  },
  async changePackage(
    packageId: string,
    changes: Partial<Package>,
    storeId?: string,
  ): Promise<void> {
    const packages = Packages(await storeOf(storeId));
    await packages.signAndSave({ ...(await packages.get(packageId))!, ...changes });
  },
  async changePackagePrefs(
    packageId: string,
    changes: PackagePrefs,
    storeId?: string,
  ): Promise<void> {
    await updatePackagePrefs(packageId, changes, await storeOf(storeId));
  },
};

export type AppCommands = typeof appCommands;
