// The whole application, into whose stores packages can be put. `startPackageHost` runs it.
import '../../server/main';
import { getUserContext } from '../../sdk/context/current';
import { createGroup } from '../../sdk/data/groups/lifecycle';
import { ConsoleLogs } from '../../sdk/logging/console-logs-table';
import { serveCommands } from './commands';
import { loaderOf } from './providers';
import { storePackage, storeVersion, type TestBuild } from './stored-packages';

/** Without a group id, the personal store. */
const storeOf = async (groupId?: string) => (await getUserContext()).getDataContext(groupId);

const commands = {
  /** Stores the package and loads it. Answers its id. */
  async install(name: string, build: TestBuild, groupId?: string): Promise<string> {
    const store = await storeOf(groupId);
    const { row } = await storePackage(store, build, { name });
    await loaderOf(store).loadPackage(row);
    return row.packageId;
  },

  /** Stores a further version, and loads all packages of the store again. */
  async release(packageId: string, build: TestBuild, groupId?: string): Promise<void> {
    const store = await storeOf(groupId);
    await storeVersion(store, packageId, build);
    await loaderOf(store).loadAllPackages();
  },

  foundGroup: async (name: string) => (await createGroup(await getUserContext(), { name })).groupId,

  /** Answered once the first load has ended, as any contract call is. */
  async states(groupId?: string) {
    const loader = loaderOf(await storeOf(groupId));
    await loader.catalogReady;
    return loader.runtimeStates();
  },

  logRows: async (source: string) => (await ConsoleLogs()).list({ source }),
};
export type PackageHostCommands = typeof commands;

serveCommands(commands);
