/*
 * Sends contract calls from one device to three others over links between them, and checks both
 * what the caller gets back and what the receivers heard. A call can be refused before it leaves
 * or when its answer comes in, and the list of heard texts tells the two apart. Membership in the
 * group decides about Ben and Eve, so Eve's is taken away while a call to her is under way.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseContractCall } from '../../sdk/contracts/call';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { resolveRemoteTargetEndpoint } from '../../sdk/contracts/router/remote-endpoint';
import { GroupMembers } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { captureConsole } from '../../test/support/console';
import { callOf } from '../../test/support/contracts';
import { eventually } from '../../test/support/eventually';
import { openDevice, type TestDevice } from '../../test/support/network';
import { foundGroup, joinGroup, newIdentity } from '../../test/support/people';

test("only a device whose user may read the store gets that store's calls, and is believed", async (t) => {
  captureConsole(t);
  const ann = newIdentity('Ann');
  const [desk, laptop] = [await openDevice(t, ann), await openDevice(t, ann)];
  const [ben, eve] = [await openDevice(t, 'Ben'), await openDevice(t, 'Eve')];
  const group = await foundGroup(desk);
  for (const member of [ben, eve]) await joinGroup(group, member, GroupMemberRole.Reader);

  const heard: unknown[] = [];
  let beforeAnswer = async () => {};
  for (const device of [laptop, ben, eve]) {
    await desk.connectTo(device);
    const connection = await eventually(() => device.linkTo(desk)!.connection);
    // Notes the arguments before it waits, so a call counts as heard even when its answer is
    // refused afterwards.
    connection.on(CONTRACT_REQUEST_CHANNEL, async (call) => {
      heard.push(...parseContractCall(call).args);
      await beforeAnswer();
      return 'done';
    });
  }
  const { userContext } = desk;
  const ask = async ({ deviceId }: TestDevice, text: string, { dataContextId } = group) => {
    const contract = { contractId: newid(), version: 1 };
    const target = { ...contract, dataContextId, targetDeviceId: deviceId, context: {} };
    const request = { ...target, notify: async () => {} };
    const endpoint = resolveRemoteTargetEndpoint(request, { userContext })!;
    return endpoint.handleCall(callOf(contract, 'tool summarize run', { args: [text] }));
  };
  assert.equal(await ask(laptop, 'to myself'), 'done');
  assert.equal(await ask(laptop, 'at home', desk.personal), 'done');
  assert.equal(await ask(ben, 'to a member'), 'done');
  await assert.rejects(ask(ben, 'private', desk.personal), /may not read this store/);

  // Runs between hearing the call and answering it: Eve leaves the desk's copy of the group after
  // the call went out and before 'done' comes back.
  beforeAnswer = async () => {
    const member = await GroupMembers(group).findOne({ userId: eve.userId });
    await GroupMembers(group).delete(member!);
  };
  await assert.rejects(ask(eve, 'before her removal'), /may not read this store/);
  await assert.rejects(ask(eve, 'after it'), /may not read this store/);
  // 'private' and 'after it' are missing, so they were stopped before they reached a device.
  // 'before her removal' did arrive, and had its answer refused.
  assert.deepEqual(heard, ['to myself', 'at home', 'to a member', 'before her removal']);
});
