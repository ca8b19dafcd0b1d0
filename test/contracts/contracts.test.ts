/*
 * Starts a host and a client as separate programs for each test and steers both by named commands,
 * so that the contract calls between them cross a real socket. `startSignedOut` joins the two, and
 * `startSignedIn` goes on to sign in, register a resolver and publish the notebook. The tests then
 * cut the link, hold the host at a gate or replace its provider, and read back what each side
 * recorded. Gates, arrivals and followers live in the host program, so no test sees those of
 * another.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { io } from 'socket.io-client';
import { bundlePrograms } from '../../scripts/bundle.mjs';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { ContractCall } from '../../sdk/contracts/types';
import { decodeBase64, encodeBase64 } from '../../sdk/crypto/base64url';
import { identityContractId, orvelSystemPackageId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { socketIoContractTransport } from '../../shared/socket-contract-transport';
import { callOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { type Identity, newIdentity } from '../support/people';
import { startProgram } from '../support/program';
import type { commands as clientCommands } from './client';
import type { commands as hostCommands } from './host';
import { notebook } from './notebook';

const me = newIdentity('Host');
const { userId } = me;
const { secretKey } = me.keys;

async function startSignedOut(t: TestContext) {
  const port = await freePort();
  // The port is chosen beforehand because both sides need it: the host through its environment,
  // the client through `connect`.
  const [host, client] = await Promise.all([
    startProgram<typeof hostCommands>('test/contracts/host.ts', {
      env: { FRONTEND_PORT: String(port) },
    }),
    startProgram<typeof clientCommands>('test/contracts/client.ts', {
      env: { ORVEL_IS_CLIENT: 'true' },
    }),
  ]);
  t.after(() => Promise.all([host.stop(), client.stop()]));
  // The inner call is finished first, so the host is already listening, and its token is known,
  // when the client dials.
  await client.call('connect', port, await host.call('listen'));
  return {
    host,
    client,
    // Returns only when the client itself has noticed the loss. A call made after this is
    // therefore made without a connection, not on a socket about to close.
    async cutLink() {
      await host.call('stopListening');
      await eventually(async () => assert.equal(await client.call('isConnected'), false));
    },
    // Waits until the host has noted this name, which it does before it waits at the gate. The
    // call is then known to be held there.
    arrival: (name: string) =>
      eventually(async () => assert.ok((await host.call('arrivals')).includes(name))),
    /** Waits until the client has heard just this, in any order, since the last time. */
    async hears(...expected: string[]) {
      await eventually(async () =>
        assert.deepEqual((await client.call('heard')).toSorted(), expected.toSorted()),
      );
      // `heard` only looks, while `takeHeard` empties the list. The length differs if something
      // more was heard between the two, so a late double is not thrown away unseen.
      assert.equal((await client.call('takeHeard')).length, expected.length);
    },
  };
}

async function startSignedIn(t: TestContext) {
  const pair = await startSignedOut(t);
  // The order matters: signing in on the host creates the user whose catalog `publish` writes to.
  await pair.client.call('signIn', userId, secretKey);
  await pair.client.call('enter', userId);
  await pair.host.call('registerResolver', 'first');
  await pair.host.call('publish');
  return pair;
}

test('the window signs in and out through the Identity contract', async (t) => {
  const { host, client } = await startSignedOut(t);
  // Not awaited, since nobody is signed in yet. The call must stay pending through everything
  // below, refused sign-ins included, until the valid one.
  const early = client.call('send', callOf(notebook, 'tool echo run', { args: [{ text: 'a' }] }));
  await host.call('registerResolver', 'first');
  assert.deepEqual(await client.call('getSession'), { registered: false });
  assert.deepEqual(await client.call('pairingState'), { phase: 'idle' });

  const bytes = decodeBase64(secretKey);
  // Flips the lowest bit of the last of the 64 bytes, so 6 would become 7. The length stays right
  // and the first half is untouched; only the public half no longer belongs to it.
  const unfitting = encodeBase64(bytes.with(63, bytes[63]! ^ 1));
  // User ID, key and expected reason. Half a key and a key with a stray character are refused in
  // the same words, and the last row fails on the ID before the key matters.
  const refusals: [string, string, RegExp][] = [
    [userId, encodeBase64(bytes.subarray(0, 32)), /must be 64 bytes/],
    [userId, `${secretKey}!`, /must be 64 bytes/],
    [userId, unfitting, /public half does not fit/],
    ['me', secretKey, /Tool argument validation failed for signIn: userId/],
  ];
  for (const [id, key, reason] of refusals) {
    await assert.rejects(client.call('signIn', id, key), reason);
  }
  // None of the refused attempts may have stored a user.
  assert.deepEqual(await client.call('getSession'), { registered: false });

  await client.call('signIn', userId, secretKey);
  assert.deepEqual(await early, { text: 'a', edition: 'first' }, 'it waited for the sign-in');
  assert.deepEqual(await client.call('getSession'), { userId, registered: false });
  await host.call('markRegistered');
  assert.deepEqual(await client.call('getSession'), { userId, registered: true });

  // Signing in as someone else needs no sign-out in between. The host's stored ID changes, and the
  // registration marked for the first user does not carry over to the second.
  const other = newIdentity();
  await client.call('signIn', other.userId, other.keys.secretKey);
  assert.deepEqual(await client.call('getSession'), { userId: other.userId, registered: false });
  await client.call('signOut');
  assert.deepEqual(await client.call('getSession'), { registered: false });
  // The start of the key is enough to search for: it would also turn up in output that cut the key
  // short.
  assert.ok(!(host.output + client.output).includes(secretKey.slice(0, 20)));
});

test('a client runs tools and uses a table, within what contract and catalog allow', async (t) => {
  const { host, client } = await startSignedIn(t);
  assert.deepEqual(await client.call('run', 'echo', { text: 'a' }), {
    text: 'a',
    edition: 'first',
  });
  // The tool returns the acting user and the data context. Both are the user's ID here, because
  // the personal data context goes by that same ID.
  assert.deepEqual(await client.call('run', 'whoCalls'), [userId, userId]);
  assert.equal(await client.call('run', 'readVariable', 'colour'), 'value of colour');
  // One note is saved through the contract and one directly on the host. They are awaited in turn,
  // and the client lists by title, so `a`, `b` is the order on both sides.
  const notes = [await client.call('saveNote', 'a'), await host.call('saveNote', 'b')];
  assert.deepEqual(await client.call('listNotes'), notes);

  await assert.rejects(client.call('run', 'echo', { text: 1 }), /validation failed for echo: text/);
  await assert.rejects(client.call('run', 'nothing'), /does not provide tool 'nothing'/);
  // Goes straight to the transport, so this refusal is the host's and not that of the client's
  // handle.
  await assert.rejects(client.call('send', 'nonsense'), /Malformed contract call/);
  // Changes the catalog row alone. The resolver stays registered, and the run below must still be
  // answered by it.
  await host.call('quarantine', 'echo'); // as any other member could
  assert.deepEqual(await client.call('run', 'echo', { text: 'b' }), {
    text: 'b',
    edition: 'first',
  });
});

test('subscriptions outlive every loss of the socket, and never double', async (t) => {
  const { host, client, cutLink, hears } = await startSignedIn(t);
  await client.call('follow');
  await hears('title first');
  for (const round of [1, 2, 3]) {
    await cutLink();
    // The host has to let go of the lost socket's subscription first. The title set next then
    // reaches nobody, and the client can learn of it only by subscribing anew.
    await eventually(async () => assert.equal((await host.call('title')).followerCount, 0));
    await host.call('setTitle', `unheard ${round}`);
    // Made while there is no connection: it waits, and is answered once the host listens again.
    const waiting = client.call('run', 'whoCalls');
    await host.call('listen');
    assert.deepEqual(await waiting, [userId, userId]);
    // `back` comes from the table's subscription and the title from the observable's, so both were
    // restored.
    await hears('back', `title unheard ${round}`);

    // One change of each kind must be heard exactly once. Had a round added a subscription instead
    // of renewing it, the list would hold an entry twice.
    await host.call('saveNote', `note ${round}`);
    await host.call('setTitle', `live ${round}`);
    await hears(`insert note ${round}`, `title live ${round}`);
  }
  await client.call('setTitle', 'ours');
  // After three reconnections there is still one follower. The title is now set from the client's
  // side, so the value has to travel to the host.
  await eventually(async () =>
    assert.deepEqual(await host.call('title'), { value: 'ours', followerCount: 1 }),
  );
  await client.call('disposeContract');
  // Disposing of the handle must also end the subscription on the host, not just in the client.
  await eventually(async () => assert.equal((await host.call('title')).followerCount, 0));
});

test('a call in flight fails when the socket goes, and is not sent again', async (t) => {
  const { host, client, cutLink, arrival } = await startSignedIn(t);
  // Closing a gate also clears the arrivals, so the list checked at the end starts here.
  await host.call('close', 'hold');
  // The rejection is awaited later but caught from the start, because it comes while `cutLink` is
  // still waiting.
  const failed = assert.rejects(client.call('run', 'hold'), /was lost or replaced/);
  await arrival('hold');
  await cutLink();
  await failed;

  await host.call('open', 'hold');
  await host.call('listen');
  await client.call('run', 'whoCalls');
  // The permission check notes `run` and the tool itself `hold`; the last `run` is `whoCalls`. Had
  // the lost call been sent again, another `run` and `hold` would stand before it.
  assert.deepEqual(await host.call('arrivals'), ['run', 'hold', 'run']);
});

test('a call that waits for the host ends with its handle', async (t) => {
  const { client, cutLink } = await startSignedIn(t);
  await cutLink();
  // With the link down the call can only wait. Nothing reconnects in this test, so disposing of
  // the handle is what ends it.
  const failed = assert.rejects(client.call('run', 'whoCalls'), /is disposed/);
  await client.call('disposeContract');
  await failed;
});

test('a subscribe that is overtaken by its unsubscribe or by a disconnect leaves nothing', async (t) => {
  const { host, client, cutLink, arrival } = await startSignedIn(t);
  // Both operations carry the same subscription ID, which is how the unsubscribe finds the
  // subscribe it overtakes.
  const send = (operation: string) =>
    client.call('send', callOf(notebook, `observable title ${operation}`, { subscriptionId: 'a' }));

  // The gate holds the subscribe in its permission check, so the unsubscribe arrives before there
  // is any follower to remove. When the gate opens, the late subscribe must not add one.
  await host.call('close', 'subscribe');
  const overtaken = send('subscribe');
  await arrival('subscribe');
  await send('unsubscribe');
  await host.call('open', 'subscribe');
  await overtaken;
  assert.equal((await host.call('title')).followerCount, 0);

  await host.call('close', 'subscribe');
  // Here the socket goes while the subscribe is held. The caller is told at once, though the
  // host's permission check is still waiting.
  const failed = assert.rejects(send('subscribe'), /disconnected/);
  await arrival('subscribe');
  await cutLink();
  await failed;
  // Lets the held check finish, which is the moment at which a follower could be added for a
  // socket that is gone.
  await host.call('open', 'subscribe');
  assert.equal((await host.call('title')).followerCount, 0);
});

test('a call whose provider is replaced on its way is run by the new one', async (t) => {
  const { host, client, arrival } = await startSignedIn(t);
  // The call is held in the first resolver's permission check while the second is registered. The
  // answer names the edition that ran it: `second` shows that the resolver was looked up again
  // after the wait.
  await host.call('close', 'run');
  const answer = client.call('run', 'echo', { text: 'a' });
  await arrival('run');
  await host.call('registerResolver', 'second');
  await host.call('open', 'run');
  assert.deepEqual(await answer, { text: 'a', edition: 'second' });
});

test("the window's own catalog gets ready ahead of the host's, and writes nothing", async (t) => {
  const { host, client } = await startSignedIn(t);
  const groupId = await host.call('foundGroup', []);
  // The client must find the system's provider in a group where the host has no tool rows. The
  // count below also shows that looking did not write any.
  const provider = await client.call('providerInOwnCatalog', identityContractId, groupId);
  assert.equal(provider, orvelSystemPackageId);
  assert.equal(await host.call('toolRowCount', groupId), 0);
});

test('a second copy of the library shares the resolvers and the transport of the first', async (t) => {
  const { host, client } = await startSignedIn(t);
  const [library] = await bundlePrograms(['sdk/index.ts']);
  // A file URL can be imported by both programs. The contract ID is new and is never published, so
  // only the resolver registered through the copy can give the answer.
  const copy = [pathToFileURL(library!).href, newid()] as const;
  await host.call('provideByAnotherCopy', ...copy);
  assert.equal(await client.call('runByAnotherCopy', ...copy), 'other copy');
});

test('another device is admitted or refused, reason by reason', async (t) => {
  const { host } = await startSignedIn(t);
  const [writer, reader] = [newIdentity(), newIdentity()];
  // One member on each side of the level that `whoCalls` asks of remote callers.
  const groupId = await host.call('foundGroup', [
    [writer, GroupMemberRole.Writer],
    [reader, GroupMemberRole.Reader],
  ]);
  const port = await freePort();
  await host.call('listenForDevices', port);

  // Each call opens a socket of its own under a new device ID and closes it whether the call
  // succeeds or fails. `members` come last, so a row below can replace the group's data context.
  function callAs({ user }: Identity, address: string, members: Partial<ContractCall> = {}) {
    const auth = { identity: { ...user, deviceId: newid() } };
    const socket = io(`ws://127.0.0.1:${port}`, { transports: ['websocket'], auth });
    const call = callOf(notebook, address, { dataContextId: groupId, ...members });
    return socketIoContractTransport(socket)
      .emit(CONTRACT_REQUEST_CHANNEL, call)
      .finally(() => socket.close());
  }
  const WHO = 'tool whoCalls run';
  // Membership is not enough: the group's catalog has to list the provider as well. After
  // `publish` the same call succeeds further down.
  await assert.rejects(callAs(writer, WHO), /tool is not provided in this data context/);
  await host.call('publish', groupId);

  // Claims the host user's ID and name with an identity made separately, so an ID that the host
  // knows must not suffice.
  const impostor = newIdentity('Host', userId);
  // Caller, address, changes to the call and reason. The rows for `me` show limits that hold even
  // for the user's own device; the later ones show who counts as known, which store may be
  // addressed and what a role allows.
  const refusals: [Identity, string, Partial<ContractCall>, string][] = [
    [me, WHO, { targetDeviceId: newid() }, 'remote callers cannot relay through this device'],
    [me, 'tool signOut run', { contractId: identityContractId }, 'is local-only'],
    [me, WHO, { dataContextId: newid() }, 'is not available locally'],
    [newIdentity(), WHO, {}, 'unverified caller identity'],
    [impostor, WHO, {}, 'unverified caller identity'],
    [writer, WHO, { dataContextId: userId }, 'a shared group data context is required'],
    [writer, 'table notes list', {}, 'only tool runs are remotely callable'],
    [writer, 'tool echo run', {}, 'tool is not remotely callable'],
    [reader, WHO, {}, 'requires Writer.*caller has Reader'],
  ];
  for (const [caller, address, members, reason] of refusals) {
    // The reason becomes part of a pattern, which is why a row may itself contain `.*`.
    await assert.rejects(callAs(caller, address, members), RegExp(`Permission denied.*${reason}`));
  }

  // The actor is the caller and not the host's own user, while the data context is the group's.
  assert.deepEqual(await callAs(writer, WHO), [writer.userId, groupId]);
  const note = await host.call('saveNote', 'mine');
  // The user's own device may read a table, where the writer above was refused the very same
  // address.
  assert.deepEqual(await callAs(me, 'table notes list', { dataContextId: userId }), [note]);
});
