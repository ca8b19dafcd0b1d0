// The whole application, into whose stores packages can be put. `packageHostStarter` runs it.
import '../../../server/main';
import { inPackageTurn } from '../../../orvel-device/packages/contexts';
import { disposeScheduler } from '../../../orvel-device/scheduler/scheduler';
import { getUserContext } from '../../../sdk/context/current';
import { Files } from '../../../sdk/data/files/files-table';
import { createGroup } from '../../../sdk/data/groups/lifecycle';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { ConsoleLogs } from '../../../sdk/logging/console-logs-table';
import { serveCommands } from '../commands';
import { memberCommands } from '../member-commands';
import { packageRow } from '../package-rows';
import { loaderOf } from '../providers';
import { storePackage, storeVersion, type TestBuild } from '../stored-packages';

/** Without a group id, the personal store. */
const storeOf = async (groupId?: string) => (await getUserContext()).getDataContext(groupId);

const commands = {
  ...memberCommands,

  /** Stores the package and loads it. Answers its id. */
  async install(name: string, build: TestBuild, groupId?: string): Promise<string> {
    const store = await storeOf(groupId);
    const { row } = await storePackage(store, build, { name });
    // In its turn, or the load that the new rows have begun would overtake this one.
    await inPackageTurn(store, row.packageId, () => loaderOf(store).loadPackage(row));
    return row.packageId;
  },

  /** Stores a further version, and loads all packages of the store again. */
  async release(packageId: string, build: TestBuild, groupId?: string): Promise<void> {
    const store = await storeOf(groupId);
    await storeVersion(store, packageId, build);
    await inPackageTurn(store, packageId, () => loaderOf(store).loadAllPackages());
  },

  /** Signs and saves a package's row: a new one, or the stored one with these changes. */
  async savePackageRow(changes: Partial<Package> & { packageId: string }, groupId?: string) {
    const packages = Packages(await storeOf(groupId));
    await packages.signAndSave({
      ...packageRow(await packages.get(changes.packageId)),
      ...changes,
    });
  },

  /** Tries to put other bytes behind the file id of a package's selected bundle. */
  async swapBundle(packageId: string, text: string, groupId?: string): Promise<void> {
    const store = await storeOf(groupId);
    const row = await Packages(store).get(packageId);
    const version = await PackageVersions(store).get(row!.activePackageVersionId!);
    const file = await Files(store).saveFile({ name: `${packageId}-package.bundle.js` }, text);
    await Files(store).saveFileRecord({ ...file, fileId: version!.packageBundleFileId });
  },

  /** Keeps a secret for a package, as the variables' screen does. */
  async keepSecret(name: string, value: string): Promise<void> {
    const row = {
      persistentVarId: '',
      name,
      scope: 'user',
      isSecret: true,
      value: { value },
    } as const;
    await PersistentVars(await storeOf()).save(row);
  },

  foundGroup: async (name: string) => (await createGroup(await getUserContext(), { name })).groupId,

  /** Answered once the first load has ended, as any contract call is. */
  async states(groupId?: string) {
    const loader = loaderOf(await storeOf(groupId));
    await loader.catalogReady;
    return loader.runtimeStates();
  },

  /** As an exit does at first. What is scheduled from then on waits for the next start. */
  stopScheduler: async () => disposeScheduler(await getUserContext()),

  logRows: async (source: string) => (await ConsoleLogs()).list({ source }),
};
export type PackageHostCommands = typeof commands;

serveCommands(commands);
