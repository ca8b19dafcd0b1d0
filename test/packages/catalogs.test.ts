// The catalogs and the scheduler, with a package in a real worker.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { installSystemProviders } from '../../orvel-device/contracts/providers';
import {
  disposeScheduler,
  schedulerOf,
  startScheduler,
} from '../../orvel-device/scheduler/scheduler';
import { createIsolatedPackageRuntimeFactory } from '../../orvel-isolate';
import {
  type ContractCatalogContract,
  getContractCatalogDefinition,
} from '../../sdk/contracts/system/contract-catalog';
import {
  getToolCatalogContractDefinition,
  type ToolCatalogContract,
} from '../../sdk/contracts/system/tool-catalog';
import { setIsolatedPackageRuntimeFactory } from '../../sdk/package-runtime/runtime';
import { savedConsole } from '../../sdk/util/saved-console';
import { captureConsole } from '../support/console';
import { fieldOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { type GuestPackageOptions, guestPackage } from '../support/guest-packages';
import { installOptions } from '../support/isolate';
import { openPerson } from '../support/people';
import { loaderOf } from '../support/providers';
import { toolsIn } from '../support/system-tools';
import { workerScriptPath } from '../support/worker-script';

// The providers and the runtime factory are set before a person is opened, so that the loader read
// below has an isolated runtime to offer.
installSystemProviders();
setIsolatedPackageRuntimeFactory(
  createIsolatedPackageRuntimeFactory({ workerScriptPath: await workerScriptPath() }),
);
const { personal, userContext, close } = await openPerson();
const runtime = loaderOf(personal).isolatedRuntime!;
// The scheduler goes first, so that it cannot start another run in a runtime that is being
// disposed of. The person's stores are closed last.
after(async () => {
  await disposeScheduler(userContext);
  await userContext.disposeIsolatedRuntimes();
  close();
});

/**
 * Installs the guest package in the shared runtime and hands back its ids, without the artifact,
 * for finding it in the catalogs.
 */
async function install(options: GuestPackageOptions) {
  const { artifact, ...ids } = guestPackage(options);
  await runtime.install(artifact, installOptions());
  return ids;
}

test("a package's tool is found, described and run as its manifest says", async () => {
  // These three fields are what the contract catalog must return. The manifest below adds a
  // primary key and fields, which may not appear in the answer.
  const drafts = { name: 'Drafts', versionNumber: 3, localOnly: true };
  const { contractId, version } = await install({
    tools: { shout: ({ text }) => text.toUpperCase() },
    toolSettings: { shout: { suggestedAccessLevel: 40, authorityPropagation: 'preserve' } },
    contract: { tables: [{ name: drafts.name }] },
    manifest: {
      tables: [{ ...drafts, primaryKeyName: 'id', fields: [fieldOf('id', { type: 'id' })] }],
    },
  });
  const catalog = toolsIn<ToolCatalogContract>(personal, getToolCatalogContractDefinition());
  const { tool } = await catalog.getTool({ toolIdOrName: 'shout', runnableOnly: true });
  // The owner's level of 100 is above the 40 that the tool asks for, so the call is allowed.
  assert.deepEqual(tool?.access, { accessLevel: 40, callerAccessLevel: 100, allowed: true });
  const run = { toolId: tool.toolId, args: { text: 'hey' } };
  // The arguments travel to the worker and back: "hey" returns as "HEY", wrapped in a result.
  assert.deepEqual(await catalog.invokeTool(run), { result: 'HEY' });

  const contracts = toolsIn<ContractCatalogContract>(personal, getContractCatalogDefinition());
  const { tools, tables } = await contracts.getContractDefinition({ contractId, version });
  assert.deepEqual(tools, [{ name: 'shout', accessLevel: 40, authorityPropagation: 'preserve' }]);
  assert.deepEqual(tables, [drafts]);
});

test('a scheduled run whose worker dies is repeated; one that fails by itself is not', async (t) => {
  const printed = captureConsole(t);
  // This must follow captureConsole, because console.log is read at this moment and has to be the
  // captured one.
  t.mock.method(savedConsole, 'log', console.log); // where a worker's lines go
  const { packageId, ...contract } = await install({
    tools: {
      // The promise never settles, so such a run can end only with its worker. The line that it
      // prints serves as a count of the runs.
      hang: () => new Promise(() => console.log('The tool hangs')),
      fail: () => Promise.reject(new Error('Not today')),
    },
  });
  const [scheduler, owner] = [
    schedulerOf(userContext),
    { packageId, dataContextId: personal.dataContextId },
  ];
  // Both runs are due at once but wait for the scheduler, which starts after they are stored.
  for (const toolName of ['fail', 'hang'])
    await scheduler.schedule(owner, { ...contract, toolName, at: Date.now() });
  await startScheduler(userContext);
  // Two runs were stored. One remaining means that the failed one was dropped, while the hanging
  // one is still kept.
  await eventually(async () => assert.equal((await scheduler.list(owner)).length, 1));
  assert.match(printed(), /fail of package \w+ failed: .*Not today/);

  // The count covers the whole output. One line means that the first run hangs and its worker can
  // be killed; a second line proves the repetition.
  for (const runCount of [1, 2]) {
    await eventually(() => assert.equal(printed().match(/The tool hangs/g)?.length, runCount));
    // The process id is read anew each time, since a repeated run needs a new worker. SIGKILL
    // cannot be caught, so the worker has no chance to report an error itself.
    process.kill(Reflect.get(runtime.getPackageHealth!(packageId)!, 'processId'), 'SIGKILL');
  }
});
