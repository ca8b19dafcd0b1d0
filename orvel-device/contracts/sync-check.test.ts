/*
 * Tests how the sync check contract shares out expensive counts: one at a time per person, and in
 * turns with the other traffic of the asking device. Both tests run on one booted device and
 * replace a single method of its store or connection manager to see what is called.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { getSyncCheckContractDefinition } from '../../sdk/contracts/system/sync-check';
import type { SyncCheckContract } from '../../sdk/contracts/system/sync-check-shape';
import type { CountChangesRequest } from '../../sdk/data/changes/count-changes';
import { GroupMemberRole } from '../../sdk/system/levels';
import { MAX_ID, newid } from '../../sdk/util/ids';
import { gate } from '../../test/support/gate';
import { NOTES, type Note, notesMetaData } from '../../test/support/notes-table';
import { addMember, foundGroup, type Identity, newIdentity } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { toolsIn } from '../../test/support/system-tools';

const device = await bootDevice();
after(device.close);

test('a member who asks for many counts at once gets one after another, and holds up no other', async (t) => {
  const group = await foundGroup(device);
  const [greedy, other] = [newIdentity(), newIdentity()];
  for (const member of [greedy, other]) await addMember(group, member, GroupMemberRole.Reader);
  const countFor = ({ userId: callerUserId, user }: Identity, callerDeviceId?: string) => {
    const context = { callerUserId, callerPublicKey: user.publicKey, callerDeviceId };
    const tools = toolsIn<SyncCheckContract>(group, getSyncCheckContractDefinition(), context);
    // The caller's id doubles as the table name, so the mocked store can tell who asked.
    return tools.countChanges({ before: MAX_ID, tableName: callerUserId });
  };

  const { opened, open } = gate();
  const started: string[] = [];
  const store = await device.runtime.syncEngine.store(group.dataContextId);
  t.mock.method(store, 'countChanges', async (request: CountChangesRequest) => {
    started.push(request.tableName!);
    // Holds the greedy member's first count open until the gate is opened, while the other
    // member's returns at once.
    if (request.tableName === greedy.userId) await opened;
    return { excludedTableNames: [], counts: [] };
  });
  const many = [countFor(greedy), countFor(greedy), countFor(greedy)];
  // Would hang here if the two members shared a queue.
  await countFor(other);
  // One greedy count has started; the other two are still waiting behind it.
  assert.deepEqual(started, [greedy.userId, other.userId]);
  open();
  await Promise.all(many);
  // Three greedy counts and one of the other member.
  assert.equal(started.length, 4);
  // No link exists for a fresh device id, so the count is refused.
  await assert.rejects(countFor(greedy, newid()), /no longer connected/);
});

test("a count that another device asks for takes each step in that device's turn", async (t) => {
  const group = await foundGroup(device);
  const notes = group.tableContainer.getTable<Note>(notesMetaData());
  await notes.bulkSave(Array.from({ length: 10_001 }, () => ({ noteId: newid(), title: 'a' })));
  let turnCount = 0;
  const turn = async () => void turnCount++;
  t.mock.method(device.runtime.connectionManager, 'getLink', () => ({ turn }));
  const context = { callerUserId: device.userId, callerDeviceId: newid() };
  const tools = toolsIn<SyncCheckContract>(group, getSyncCheckContractDefinition(), context);
  const { counts } = await tools.countChanges({ before: MAX_ID, tableName: NOTES });
  // The handler takes one turn before it opens the store, so counting the 10,001 notes takes the
  // second.
  assert.deepEqual([counts[0]?.count, turnCount], [10_001, 2]);
});
