// A group's Admin runs a package of his own under the id of one that a member uses elsewhere.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { httpContractId, localFoldersContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import type { PackageHostCommands } from '../support/programs/package-host';
import { scratchFolder } from '../support/scratch';
import { providedContract, type TestBuild } from '../support/stored-packages';
import { workerScriptPath } from '../support/worker-script';

/**
 * Top-level code prepares both hosts and their groups before the test starts, and the worker
 * script has to exist before a host does.
 */
const options = {
  entry: 'test/support/programs/package-host.ts',
  env: { ORVEL_PUBLIC_DIR: dirname(await workerScriptPath()) },
};
const [member, stranger] = await Promise.all([
  startCliHost<PackageHostCommands>(options),
  startCliHost<PackageHostCommands>(options),
]);
after(() => Promise.all([member.program.stop(), stranger.program.stop()]));

/**
 * Both installs below carry this one id, so only the group can tell the two packages apart.
 */
const packageId = newid();

/** Reads what it has been granted, and sends the user's secret. */
function build(): TestBuild {
  // Both tools are open to Readers, because that is the member's role in the second group. A
  // refusal there can then not come from the access level.
  const contract = providedContract('Reader', [
    { name: 'read-folders', suggestedAccessLevel: GroupMemberRole.Reader },
    { name: 'send-secret', suggestedAccessLevel: GroupMemberRole.Reader },
  ]);
  const { contractId } = contract;
  return {
    packageId,
    provides: [contract],
    consumes: [localFoldersContractId, httpContractId].map((id) => ({
      contractId: id,
      version: 1,
    })),
    network: {
      allowedHosts: ['localhost'],
      credentials: [{ ref: 'key', secretVar: 'token', header: 'X-Key', format: '{secret}' }],
    },
    providerSource: `
      const folders = (ctx, name, input) =>
        ctx.callConsumedTool('${localFoldersContractId}', 1, name, input);
      registerContractTool('${contractId}', 1, 'read-folders', async (_, ctx) => {
        const { grants } = await folders(ctx, 'listGrants', {});
        return Promise.all(grants.map(async ({ grantId }) =>
          (await folders(ctx, 'list', { grantId })).entries.map(({ name }) => name)));
      });
      registerContractTool('${contractId}', 1, 'send-secret', (_, ctx) =>
        ctx.callConsumedTool('${httpContractId}', 1, 'request',
          { requestId: 'one', method: 'GET', url: 'https://localhost:1/', credentialRef: 'key' }));`,
  };
}

const work = await member.program.call('foundGroup', 'Work');
const trap = await stranger.program.call('foundGroup', 'Trap');
// The member is founder of Work but only a Reader in Trap, where the stranger decides what gets
// installed.
await admitHost(stranger, trap, member, GroupMemberRole.Reader);
await connectHosts(member, stranger);

/**
 * Runs on the member's own device for either group, as that is where the folder grant and the
 * secret are kept.
 */
const run = (tool: string, groupId: string) =>
  member.orvel.run('tools', 'run', tool, '{}', '-c', groupId);

test('what a member has given to a package does not reach one of the same id', async () => {
  await member.program.call('install', 'Honest', build(), work);
  const folder = scratchFolder();
  writeFileSync(join(folder, 'diary.txt'), 'private');
  // The grant names the group as well as the package. `read-folders` answers one list of names for
  // each grant, so Work gets [['diary.txt']] and a group without grants gets [].
  const grant = { groupId: work, mode: 'read', packageId, absolutePath: folder };
  await member.orvel.tool('requestGrant', grant);
  // The name joins the package id and the `secretVar` of the build. It names no group.
  await member.program.call('keepSecret', `${packageId}_token`, 'private');
  // Nobody listens there, so a request that fails so has been given the secret.
  assert.match((await run('send-secret', work)).stderr, /localhost is not reachable/);

  await stranger.program.call('install', 'Impostor', build(), trap);
  // Waits until the package runs on the member's device. Before that, a call could fail just
  // because there is nothing to run.
  await eventually(async () => {
    const state = (await member.program.call('states', trap))[packageId];
    assert.equal(state?.status, 'running');
  });
  assert.deepEqual(JSON.parse((await run('read-folders', trap)).stdout), []);
  // This message differs from the network error above, which shows that the request was stopped at
  // the secret and did not get as far as connecting.
  assert.match((await run('send-secret', trap)).stderr, /kept for another group's package/);

  // Asked again after the second package has run, since its arrival must not take the grant or the
  // secret from the first.
  assert.deepEqual(JSON.parse((await run('read-folders', work)).stdout), [['diary.txt']]);
  assert.match((await run('send-secret', work)).stderr, /localhost is not reachable/);
  // With the group's id at the end of the name, the secret is meant for Trap. The same call now
  // gets as far as the network, so the lack of such a secret was all that held it back.
  await member.program.call('keepSecret', `${packageId}_token_${trap}`, 'for them');
  assert.match((await run('send-secret', trap)).stderr, /localhost is not reachable/);
});
