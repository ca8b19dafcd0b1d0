/*
 * Exercises the network contracts for status, control and sync checks on real peers that connect
 * to one another. Small helpers bind a contract to a peer and, where given, to a caller, which
 * decides whose rights apply and which store or device is meant. Since links and statuses change
 * in the background, most expectations are polled. Kills, shifted clocks and direct SQL bring
 * about the states to be shown: lost links, missing changes, parked records and clocks that
 * disagree.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { getMentionsContractDefinition } from '../../sdk/contracts/system/mentions';
import type { MentionsContract } from '../../sdk/contracts/system/mentions-shape';
import {
  getNetworkControlContractDefinition,
  getNetworkDiagnosticsContractDefinition,
} from '../../sdk/contracts/system/network';
import type {
  NetworkControlContract,
  NetworkDiagnosticsContract,
  NetworkStatus,
} from '../../sdk/contracts/system/network-shape';
import { getSyncCheckContractDefinition } from '../../sdk/contracts/system/sync-check';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { MAX_ID, newid } from '../../sdk/util/ids';
import { eventually } from '../support/eventually';
import { NOTES } from '../support/notes-table';
import { admit, contractOn, converged, newUser, type Peer, startPeer } from '../support/peers';
import type { Caller } from '../support/service-commands';

/**
 * Hands back the whole contract, because callers need `read` and `watch` besides the tools;
 * `controlOf` needs the tools alone.
 */
const diagnosticsOf = (peer: Peer, caller?: Caller) =>
  contractOn<NetworkDiagnosticsContract>(peer, getNetworkDiagnosticsContractDefinition(), caller);
const controlOf = (peer: Peer, caller?: Caller) =>
  contractOn<NetworkControlContract>(peer, getNetworkControlContractDefinition(), caller).tools;
const syncCheckOf = (peer: Peer, caller?: Caller) =>
  contractOn<SyncCheckContract>(peer, getSyncCheckContractDefinition(), caller);

/**
 * Lays the expected fields over the status just read, so only the named ones are compared. With `{
 * errorCount: 0 }`, every other field equals itself and cannot fail. The status is read anew on
 * each try.
 */
function untilStatus(peer: Peer, expected: Partial<NetworkStatus>): Promise<void> {
  return eventually(async () => {
    const status = await diagnosticsOf(peer).read('status');
    assert.deepEqual(status, { ...status, ...expected });
  });
}

/**
 * One setup for both makes them two devices of the same user, which therefore share the personal
 * store.
 */
async function startTwoDevices(t: TestContext) {
  const setup = newUser();
  const [desk, laptop] = await Promise.all([startPeer(t, setup), startPeer(t, setup)]);
  return { desk, laptop };
}

test('the viewer shows a link from its start to its end, and steers it', async (t) => {
  const { desk, laptop } = await startTwoDevices(t);
  const { deviceId, userId } = laptop;
  const { tools } = diagnosticsOf(desk);
  const control = controlOf(desk);
  await desk.call('rename', 'Ada');
  await laptop.call('nameDevice', 'Road');
  await untilStatus(desk, { state: 'offline', disconnectedContextCount: 0 });

  await laptop.call('saveMany', 3);
  await laptop.call('connect', desk.address);
  await converged([desk, laptop], 3);
  await untilStatus(desk, { state: 'synced', connectionCount: 1, connectedContextCount: 1 });
  await eventually(async () =>
    assert.ok((await diagnosticsOf(desk).read('status')).lastSuccessfulSyncAt),
  );
  const { overview } = await tools.getOverview();
  assert.deepEqual([overview.localDeviceId, overview.totalConnections], [desk.deviceId, 1]);
  assert.ok(overview.memPercent > 0 && overview.cpuPercent > 0 && overview.cpuPercent <= 100);
  const { device } = await tools.getDeviceDetails({ deviceId });
  assert.deepEqual(
    [device?.pathType, device?.isServer, device?.canReadRemoteLogs, device?.sharedGroups],
    ['direct', true, true, [userId]],
  );
  assert.deepEqual(device?.networkInfo?.connections, [{ deviceId: desk.deviceId }]);
  assert.ok(device.networkInfo.memPercent! > 0 && device.bytesReceived! > 600);
  const [personal] = (await tools.getGroupSyncStatus()).groups;
  assert.deepEqual([personal?.groupName, personal?.preferredDeviceIds], ['Personal', [deviceId]]);
  assert.ok(personal?.connectedDevices[0]?.timestampLastApplied);

  // The returned time serves as the lower bound below: `from + 1` leaves out 'disk is full', the
  // first message written.
  const from = await laptop.call('writeLogs', 'warn', [
    'disk is full',
    'full moon',
    'the disk is not full',
  ]);
  await laptop.call('writeLogs', 'info', ['full disk']);
  // The words may stand in any order, but both are required, so 'full moon' does not match, and
  // 'full disk' drops out for its level. That leaves two messages, newest first: a page of one is
  // truncated, a page of two is not.
  const query = { level: 'warn', search: 'full disk', pageSize: 1 } as const;
  for (const [change, messages, truncated] of [
    [{}, ['the disk is not full'], true],
    [{ pageSize: 2 }, ['the disk is not full', 'disk is full'], false],
    [{ pageSize: 9, sinceTimestamp: from + 1 }, ['the disk is not full'], false],
    [{ process: '$process' }, [], false],
  ] as const) {
    const answer = await tools.queryRemoteLogs({ deviceId, query: { ...query, ...change } });
    assert.deepEqual(
      [answer.logs.map((log) => log.message), answer.truncated],
      [messages, truncated],
    );
  }
  // A caller that is a package is turned away, although the same user has just read these logs.
  const ofPackage = diagnosticsOf(desk, { packageId: newid() }).tools;
  await assert.rejects(ofPackage.queryRemoteLogs({ deviceId }), /packages cannot call/);

  // A refusal comes back as an answer with `success: false` and a message for the user. These
  // calls do not reject, so `assert.rejects` would not fit here.
  for (const [attempt, message] of [
    [() => control.deleteDevice({ deviceId }), /Log out on that device first/],
    [() => control.deleteDevice({ deviceId: desk.deviceId }), /you are using/],
    [() => control.connectToDevice({ deviceId: newid() }), /not known/],
    [() => control.disconnectDevice({ deviceId: newid() }), /not connected/],
    [() => control.syncGroupNow({ groupId: newid() }), /no store/],
    [() => control.resetChangeTracking({ dataContextId: newid() }), /no store/],
  ] as const) {
    const result = await attempt();
    assert.equal(result.success, false);
    assert.match(result.message, message);
  }
  // Asking for unknown ids must not have created a store for them.
  assert.deepEqual((await desk.call('status')).groupIds, []);
  // The order matters at the end: the link is cut and then dialled again, so that the devices can
  // converge afterwards. The function's source text serves as the failure message and tells which
  // call it was.
  for (const succeed of [
    () => control.refreshNetworkInfo(),
    () => control.resetChangeTracking(),
    () => control.resetDeviceSyncInfo(),
    () => control.syncGroupNow({ groupId: userId }),
    () => control.disconnectDevice({ deviceId }),
    () => control.connectToDevice({ deviceId }),
  ]) {
    assert.equal((await succeed()).success, true, String(succeed));
  }
  await converged([desk, laptop], 3);

  const linkMs = 60 * 60_000;
  // Moves the desk's clock one hour on while the link still stands, so that the times first and
  // last seen lie at least that far apart once the laptop is gone.
  await desk.call('shiftClock', linkMs);
  await laptop.program.stop('SIGKILL');
  await untilStatus(desk, { state: 'offline', connectionCount: 0, disconnectedContextCount: 1 });
  assert.deepEqual(await tools.getDeviceDetails({ deviceId }), {});
  await assert.rejects(tools.queryRemoteLogs({ deviceId }), /not connected/);
  // Unlike a random id, this device is known, so the answer speaks of reaching it.
  assert.match((await control.connectToDevice({ deviceId })).message, /not reachable/);
  const { devices } = await tools.getDisconnectedDevices();
  assert.deepEqual(
    devices.map((one) => [one.deviceId, one.userName]),
    [[deviceId, 'Ada']],
  );
  await eventually(async () => {
    const [gone] = (await tools.getDisconnectedDevices()).devices;
    const [firstSeen, lastSeen] = [gone!.firstSeen, gone!.lastSeen].map((time) => +new Date(time));
    assert.ok(lastSeen! - firstSeen! >= linkMs);
  });
  // The same call was refused while the device was connected.
  assert.equal((await control.deleteDevice({ deviceId })).success, true);
  assert.deepEqual(await tools.getDisconnectedDevices(), { devices: [] });

  // The desk is still an hour ahead. Without the same offset the clocks would be too far apart for
  // a link.
  const returned = await startPeer(t, { ...laptop, clockOffsetMs: linkMs });
  await returned.call('connect', desk.address);
  // Deleting a device is no ban: once it connects again, it is noted again.
  await eventually(async () => assert.ok((await desk.call('noted', deviceId)).device));
});

test('a parked record and a lost change are announced, listed and put right', async (t) => {
  const { desk, laptop } = await startTwoDevices(t);
  const [lostId] = await desk.call('saveMany', 3);
  await laptop.call('connect', desk.address);
  await converged([desk, laptop], 3);
  // Removes the change and the note behind the program's back, so the laptop has no trace of a
  // record that it had already received.
  await laptop.call('sql', `DELETE FROM ChangeTrackingV2 WHERE recordId = '${lostId}'`);
  await laptop.call('sql', `DELETE FROM ${NOTES} WHERE noteId = '${lostId}'`);
  await desk.call('saveMany', 1);
  // Three notes, less the lost one, plus the new one. The count shows that ordinary syncing goes
  // on without bringing the lost record back.
  await eventually(async () => assert.equal(await laptop.call('count'), 3));
  // The latest changes are not compared, so the devices come back two hours later.
  await Promise.all([desk, laptop].map((peer) => peer.program.stop('SIGKILL')));
  // 7,200,000 ms are two hours. Both clocks move alike, so the devices still accept each other.
  const [one, two] = await Promise.all([
    startPeer(t, { ...desk, clockOffsetMs: 7_200_000 }),
    startPeer(t, { ...laptop, clockOffsetMs: 7_200_000 }),
  ]);
  await untilStatus(two, { state: 'synced', connectedContextCount: 1 });

  const dataContextId = two.userId;
  const syncCheck = syncCheckOf(two);
  // Watching starts before the check, so the announcement cannot be missed. `missingCounts`
  // answers the values heard so far, and `at(-1)` is the latest.
  const missingCounts = await syncCheck.watch('status');
  await eventually(async () =>
    assert.equal((await syncCheck.tools.checkSyncGaps()).missingCount, 1),
  );
  const [gap] = (await syncCheck.tools.getSyncGaps()).gaps;
  assert.deepEqual([gap?.dataContextName, gap?.missing[0]?.recordId], ['Personal', lostId]);
  await eventually(async () => assert.equal((await missingCounts()).at(-1)?.missingChangeCount, 1));
  // Both devices dial at their start, and one of the two links may be closing just now.
  const repair = await eventually(() =>
    syncCheck.tools.repairSyncGaps({ dataContextId, deviceId: one.deviceId }),
  );
  // One change fetched and none left to fetch. After that both devices hold all four notes: three
  // from the first save and one from the second.
  assert.deepEqual([repair.repaired, repair.remaining], [1, 0]);
  await eventually(async () => assert.equal((await missingCounts()).at(-1)?.missingChangeCount, 0));
  await converged([one, two], 4);

  // With the other device gone, the broken note is dealt with on this one alone.
  await one.program.stop('SIGKILL');
  const recordId = await two.call('writeBrokenNote');
  await untilStatus(two, { state: 'offline', stuckRecoveryCount: 1 });
  const [entry] = (await diagnosticsOf(two).tools.getSyncRecoveryEntries()).entries;
  assert.deepEqual([entry?.recordId, entry?.parkedReason], [recordId, 'schema']);
  // A parked record is addressed by its store, its table and its id together; retrying and
  // resolving take the same address.
  const address = { dataContextId, tableName: NOTES, recordId };
  const statuses = await diagnosticsOf(two).watch('status');
  // Counted before the retry. The retry fails, as the note is still broken, and can be recognised
  // only by one more status being announced.
  const heardCount = (await statuses()).length;
  assert.equal((await controlOf(two).retrySyncRecovery(address)).success, false);
  await eventually(async () => assert.ok((await statuses()).length > heardCount, 'one more try'));
  const resolution = 'deleteEverywhere';
  assert.ok((await controlOf(two).resolveSyncRecovery({ ...address, resolution })).success);
  // Resolving by deletion clears the entry, which the retry could not do.
  await untilStatus(two, { stuckRecoveryCount: 0 });
});

test('members read and count, but steer nothing and see no logs of one another', async (t) => {
  // A new user for each peer, so that the three share nothing but the group.
  const start = () => startPeer(t, newUser());
  const [founder, writer, reader] = await Promise.all([start(), start(), start()]);
  const storeId = await founder.call('createGroup', 'Team');
  await admit(founder, storeId, writer, GroupMemberRole.Writer);
  await admit(founder, storeId, reader, GroupMemberRole.Reader);
  for (const member of [writer, reader]) await member.call('connect', founder.address);
  await founder.call('saveMany', 2, storeId);
  await converged([founder, writer, reader], 2, storeId);
  const { deviceId } = founder;

  for (const member of [writer, reader]) {
    const mentions = contractOn<MentionsContract>(member, getMentionsContractDefinition(), {
      storeId,
    });
    // Watched before the renames below, which are what it should announce.
    const changes = await mentions.watch('changes');
    // The fresh id gives each round a name of its own; otherwise the second member could pass on
    // what the first round had renamed.
    const name = `Grace ${newid()}`;
    await founder.call('rename', name);
    await founder.call('renameGroup', storeId, `Crew of ${name}`);
    const { tools } = diagnosticsOf(member, { storeId });
    await eventually(async () => {
      const { group } = await tools.getGroupDetails({ groupId: storeId });
      assert.deepEqual([group?.groupName, group?.founderUserName], [`Crew of ${name}`, name]);
      // Sorted because the order of the members is not part of what is promised here.
      assert.deepEqual(group?.members.map(({ role }) => role).sort(), [
        'Founder',
        'Reader',
        'Writer',
      ]);
      assert.ok((await changes()).length > 0);
    });
    const { results } = await mentions.tools.search({ text: name, trigger: '@', groupId: storeId });
    assert.deepEqual(
      results.map(({ id }) => id),
      [founder.userId],
    );

    const { device } = await tools.getDeviceDetails({ deviceId });
    assert.deepEqual([device?.canReadRemoteLogs, device?.roles], [false, { [storeId]: 'Founder' }]);
    // Members do get network information about the founder's device, but not its load, which the
    // user's own devices show one another.
    assert.ok(device?.networkInfo && !('cpuPercent' in device.networkInfo));
    await assert.rejects(tools.queryRemoteLogs({ deviceId }), /Permission denied/);
    await assert.rejects(controlOf(member, { storeId }).resetChangeTracking(), /Permission denied/);
    const repair = syncCheckOf(member, { storeId }).tools.repairSyncGaps({
      dataContextId: storeId,
    });
    await assert.rejects(repair, /Permission denied/);

    // Naming a `deviceId` in the caller sends the call to the founder's device, which applies its
    // own rules. Counting changes is open to members there, while `getSyncGaps` cannot be called
    // from afar at all.
    const remote = syncCheckOf(member, { storeId, deviceId }).tools;
    const { counts } = await remote.countChanges({ before: MAX_ID, tableName: NOTES });
    assert.equal(counts[0]?.count, 2);
    await assert.rejects(remote.getSyncGaps(), /not remotely callable/);
    // Without a `storeId` the call aims at a personal store, and sharing a group gives no right to
    // read that.
    const inPersonal = syncCheckOf(member, { deviceId }).tools.countChanges({ before: MAX_ID });
    await assert.rejects(inPersonal, /may not read this store/);
  }
});

test('a group that the user is out of is not counted among those without a connection', async (t) => {
  const [founder, member] = await Promise.all([startPeer(t, newUser()), startPeer(t, newUser())]);
  const storeId = await founder.call('createGroup', 'Team');
  await admit(founder, storeId, member, GroupMemberRole.Reader);
  await member.call('connect', founder.address);
  await untilStatus(member, { connectedContextCount: 1 });
  await founder.call('setRole', storeId, member.userId);
  // Both counts must be zero: the group leaves the connected ones and must not turn up as
  // disconnected instead.
  await untilStatus(member, { connectedContextCount: 0, disconnectedContextCount: 0 });
});

test('a device whose clock is too far off shows among the errors of the status', async (t) => {
  const user = newUser();
  // The offset of 600,000 ms is ten minutes, twice the five that the error message names.
  const [right, wrong] = await Promise.all([
    startPeer(t, user),
    startPeer(t, { ...user, clockOffsetMs: 600_000 }),
  ]);
  // Taken before any dial of the test, so the error counted below comes from the attempts to
  // connect.
  await untilStatus(right, { errorCount: 0 });
  // Dials again, as devices do: a busy one may find the link closed before it has read why.
  await eventually(async () => {
    await assert.rejects(wrong.call('connect', right.address));
    // Exactly one, even if several tries were needed.
    assert.equal((await diagnosticsOf(wrong).read('status')).errorCount, 1);
  });
  // Both sides must report the error, including the one whose clock is right, as neither can tell
  // which of them is wrong.
  for (const peer of [right, wrong]) {
    await untilStatus(peer, { errorCount: 1 });
    const { errors } = await diagnosticsOf(peer).read('status');
    assert.match(errors[0]!.message, /more than five minutes apart/);
  }
});
