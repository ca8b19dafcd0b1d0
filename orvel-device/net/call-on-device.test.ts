/*
 * Checks, over one link between two test devices, which calls leave the caller and which are
 * refused before they are sent. The called device only writes down the arguments that reach it, so
 * the comparison at the end shows both what arrived and that the refused calls left no trace
 * there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseContractCall } from '../../sdk/contracts/call';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import {
  type DeviceOperationsContract,
  getDeviceOperationsContractDefinition,
} from '../../sdk/contracts/system/device-operations';
import { GroupMembers } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { openDevice } from '../../test/support/network';
import { foundGroup, joinGroup } from '../../test/support/people';
import { callOnDevice } from './call-on-device';
import { announceNetwork } from './managers';

test('a named device gets no call for a group whose member its user no longer is', async (t) => {
  captureConsole(t);
  const [ann, ben] = [await openDevice(t, 'Ann'), await openDevice(t, 'Ben')];
  announceNetwork(ann);
  const group = await foundGroup(ann);
  await joinGroup(group, ben, GroupMemberRole.Reader);
  await ann.connectTo(ben);
  const heard: unknown[] = [];
  // The link may appear at Ben's end a little later than at Ann's; until then the property access
  // throws and is tried again.
  const connection = await eventually(() => ben.linkTo(ann)!.connection);
  connection.on(CONTRACT_REQUEST_CHANNEL, (call) => {
    heard.push(...parseContractCall(call).args);
    return { result: 'done' };
  });
  const run = (toolIdOrName: string, dataContextId?: string) =>
    callOnDevice<DeviceOperationsContract, unknown>(
      { deviceId: ben.deviceId, dataContextId },
      getDeviceOperationsContractDefinition(),
      ({ tools }) => tools.runTool({ toolIdOrName }),
    );

  await run('for the group', group.dataContextId);
  const member = await GroupMembers(group).findOne({ userId: ben.userId });
  // The link stays up after this. That matters for the refusals below, which are about reading a
  // store; without a link, callOnDevice would fail earlier with another error.
  await GroupMembers(group).delete(member!);
  await assert.rejects(run('a secret', group.dataContextId), /may not read this store/);
  await assert.rejects(run('a secret', ann.userId), /may not read this store/);
  // Whoever trusts us as themselves lets us into their own stores, whatever they are to us.
  await run('for himself');
  // A new id is neither Ann's user id nor one of her groups, so no check of readers applies.
  await run('for a group of his', newid());
  assert.deepEqual(
    heard.map((input) => Object(input).toolIdOrName),
    ['for the group', 'for himself', 'for a group of his'],
  );
});
