// From the start of the host's process to its first answer on a contract, which waits for the
// packages: with 40 installed against none. There is no window, which would hide the difference.
import { type PackageHost, packageHostStarter } from '../test/support/start-package-host';
import { providedContract, type TestBuild } from '../test/support/stored-packages';
import { report, takeTurns } from './measure';

const PACKAGE_COUNT = 40;

const [startFull, startEmpty] = [await packageHostStarter(), await packageHostStarter()];
const installing = await startFull();
for (let count = 0; count < PACKAGE_COUNT; count++) {
  await installing.call('install', `Package ${count}`, typicalBuild());
}
await installing.stop();

const timing = await takeTurns(
  () => timeStart(startFull, PACKAGE_COUNT),
  () => timeStart(startEmpty, 0),
  9,
);
report({ name: `start with ${PACKAGE_COUNT} packages against none`, ...timing, aim: 1.2 });

async function timeStart(startHost: () => Promise<PackageHost>, expected: number): Promise<number> {
  const start = performance.now();
  const host = await startHost();
  const states = Object.values(await host.call('states'));
  const elapsedMs = performance.now() - start;
  await host.stop();
  const running = states.filter(({ status }) => status === 'running');
  if (running.length !== expected) throw new Error(`Only ${running.length} packages run`);
  return elapsedMs;
}

/** Five tools, a table and 200 KB of code. */
function typicalBuild(): TestBuild {
  const title = { name: 'title', type: 'string' } as const;
  const fields = [{ name: 'id', type: 'id' } as const, title];
  const tools = ['add', 'change', 'remove', 'find', 'list'].map((name) => ({
    name,
    inputFields: fields,
    outputFields: fields,
  }));
  return {
    provides: [providedContract('Items', tools)],
    tables: [{ name: 'Items', primaryKeyName: 'id', fields }],
    providerSource: `void ${JSON.stringify('code'.repeat(50_000))};`,
  };
}
