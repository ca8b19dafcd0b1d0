// The whole application, into whose personal store packages can be put. `startPackageHost` runs it.
import '../../server/main';
import { getUserContext } from '../../sdk/context/current';
import { ConsoleLogs } from '../../sdk/logging/console-logs-table';
import { serveCommands } from './commands';
import { loaderOf } from './providers';
import { storePackage, type TestBuild } from './stored-packages';

const personal = async () => (await getUserContext()).userDataContext;

const commands = {
  /** Stores the package and loads it. Answers its id. */
  async install(name: string, build: TestBuild): Promise<string> {
    const store = await personal();
    const { row } = await storePackage(store, build, { name });
    await loaderOf(store).loadPackage(row);
    return row.packageId;
  },

  /** Answered once the first load has ended, as any contract call is. */
  async states() {
    const loader = loaderOf(await personal());
    await loader.catalogReady;
    return loader.runtimeStates();
  },

  logRows: async (source: string) => (await ConsoleLogs()).list({ source }),
};
export type PackageHostCommands = typeof commands;

serveCommands(commands);
