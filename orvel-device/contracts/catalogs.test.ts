/*
 * Checks the catalog and tool contracts against real system providers and one opened person. The
 * tests share that person's store and package loader, so what one test registers or renames is
 * there for the next. The first two follow what the contract catalog says about providers and
 * policies; the last two make calls that must be refused, and then look at the state to see that
 * nothing happened.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import {
  type ContractCatalogContract,
  getContractCatalogDefinition,
} from '../../sdk/contracts/system/contract-catalog';
import { getDeviceOperationsContractDefinition } from '../../sdk/contracts/system/device-operations';
import { getHostToolsContractDefinition } from '../../sdk/contracts/system/host-tools';
import { getIdentityContractDefinition } from '../../sdk/contracts/system/identity';
import { getToolCatalogContractDefinition } from '../../sdk/contracts/system/tool-catalog';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { Packages } from '../../sdk/data/packages/packages';
import { Tools, toolCatalogPatch } from '../../sdk/data/tools/tools';
import {
  createGroupToolId,
  logsContractId,
  queryDatabaseToolId,
  toolCatalogContractId,
} from '../../sdk/system/ids';
import { newid } from '../../sdk/util/ids';
import { definitionOf, toolOf } from '../../test/support/contracts';
import { idlePairingController } from '../../test/support/idle-pairing';
import { packageRow } from '../../test/support/package-rows';
import { openPerson } from '../../test/support/people';
import { loaderOf, publishProvider } from '../../test/support/providers';
import { toolsIn } from '../../test/support/system-tools';
import { registerIdentityContractResolver } from './identity';
import { installSystemProviders } from './providers';

installSystemProviders();
const { personal, userId, keys, close } = await openPerson();
after(close);
const catalog = toolsIn<ContractCatalogContract>(personal, getContractCatalogDefinition());

test('every provider of a contract is listed, and its definition outlives them', async () => {
  const { toolCatalog, contractRegistry } = loaderOf(personal);
  const [definition, other] = [definitionOf({ tools: [toolOf('count')] }), definitionOf()];
  const contract = { contractId: definition.contractId, version: 1 };
  // Nothing has published this contract yet. The same call succeeds at the end of the test, when
  // its providers have come and gone.
  await assert.rejects(catalog.getContractDefinition(contract), /is not registered here/);

  const named = await Packages(personal).signAndSave(packageRow({ createdBy: userId }));
  // No package row is saved under this id, so the listing has to fall back to the id as the name.
  const unnamed = newid();
  const exposes = [{ contractId: other.contractId, version: 1 }];
  await publishProvider(toolCatalog, named.packageId, [{ definition }]);
  await publishProvider(toolCatalog, unnamed, [{ definition, exposes }, { definition: other }]);
  contractRegistry.setActiveProvider(contract.contractId, 1, unnamed);
  assert.deepEqual((await catalog.listContractProviders(contract)).providers, [
    { packageId: named.packageId, name: named.name, active: false, exposes: [] },
    { packageId: unnamed, name: unnamed, active: true, exposes },
  ]);
  // With both providers gone, the answer holds the definition alone: tools and tables are policies
  // of an active provider, and there is none.
  for (const packageId of [named.packageId, unnamed]) contractRegistry.unregister(packageId);
  assert.deepEqual(await catalog.getContractDefinition(contract), { definition });
});

test("a definition comes with the active provider's policy for tools and tables", async () => {
  const describe = (contractId: string) =>
    catalog.getContractDefinition({ contractId, version: 1 });
  // The slice leaves the first tool out of the comparison. The others come in the order of the
  // definition.
  assert.deepEqual((await describe(toolCatalogContractId)).tools?.slice(1), [
    { name: 'getTool', accessLevel: 20, authorityPropagation: 'cap' },
    { name: 'invokeTool', accessLevel: 0, authorityPropagation: 'preserve' },
  ]);
  assert.deepEqual((await describe(logsContractId)).tables, [
    { name: 'ConsoleLogs', versionNumber: 1, localOnly: true },
  ]);
});

test("a package reaches neither SQL nor the user's identity, directly or through a catalog", async () => {
  // Should a call get through to the session, this throws a message that the pattern expected
  // below does not match, so the test fails rather than taking it for a refusal.
  const refuse = () => assert.fail('A package changed the identity');
  const session = { getUserId: async () => userId, setUserIdAndSecretKey: refuse, logout: refuse };
  registerIdentityContractResolver(() => ({ controller: idlePairingController, session }));
  const asPackage = (definition: ContractDefinition) =>
    toolsIn(personal, definition, { callerPackageId: newid() });
  const identity = asPackage(getIdentityContractDefinition());
  const operations = asPackage(getDeviceOperationsContractDefinition());
  const args = { query: 'SELECT 1' };
  // The first four attempts call a contract's tool directly. The last two reach for the query tool
  // by a detour, once by its name and once by its id, and must be refused just the same.
  for (const attempt of [
    () => identity.signOut!(),
    () => identity.signIn!({ userId, secretKey: keys.secretKey }),
    () => asPackage(getHostToolsContractDefinition())['query-database']!(args),
    () => operations.queryDatabase!(args),
    () => operations.runTool!({ toolIdOrName: 'query-database', args }),
    () =>
      asPackage(getToolCatalogContractDefinition()).invokeTool!({
        toolId: queryDatabaseToolId,
        args,
      }),
  ]) {
    await assert.rejects(attempt, /packages cannot call|requires a local user caller/);
  }
  // Reading the session stays open to a package. The unchanged user id also shows that no sign-out
  // took place.
  assert.deepEqual(await identity.getSession!(), { userId, registered: false });
});

test('a row that a member has renamed does not run under the name of another tool', async () => {
  const operations = toolsIn(personal, getDeviceOperationsContractDefinition());
  await loaderOf(personal).catalogReady;
  // The tool behind this row creates groups. If the new name were enough to run it, the call below
  // would make a group named Trap, which the empty list of groups at the end rules out. The row
  // stays renamed in the shared store, so a test added after this one would meet it.
  await Tools(personal).update(toolCatalogPatch({ toolId: createGroupToolId, name: 'find-notes' }));
  await assert.rejects(
    operations.runTool!({ toolIdOrName: 'find-notes', args: { name: 'Trap' } }),
    /Tool not found: find-notes/,
  );
  assert.deepEqual(personal.userContext.groupIds(), []);
});
