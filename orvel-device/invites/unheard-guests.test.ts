/*
 * These tests check how a person whose grant the user's device had not heard of becomes a request
 * to the user, and how that request ends. The setup opens Ann's store and Cat's, and links Ann's
 * through `HeardStores` to `putToUser`, so a grant that reaches Ann's device can end up as an
 * incoming invite row. The first test follows one such row through the answers and through news
 * from another Admin. The second tries grants that must leave no row, and the limit on waiting
 * rows. Time has to pass before the first row appears, so the order of showing a grant and moving
 * the clock matters.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { GroupMembers, groupMembersTableName, membershipOf } from '../../sdk/data/groups/members';
import { endOfInvite } from '../../sdk/data/groups/membership';
import { describeInviteRow } from '../../sdk/data/invite-standing';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole } from '../../sdk/system/levels';
import { Listeners } from '../../sdk/util/listeners';
import { openGroupStore } from '../../test/support/group-store';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { holdSteadyClock } from '../../test/support/process-clock';
import { membershipChange } from '../../test/support/synced-stores';
import { HeardStores } from '../mesh/heard-stores';
import { changesToBytes } from '../sync/exchange/protocol';
import { approveRequest, denyRequest } from './answering';
import { putToUser } from './unheard-guests';
import { endToldRequests } from './upkeep';

const { None, Reader, Writer, Admin } = GroupMemberRole;

/** Ben, an Admin, lets in Cat while Ann's device is off, and his is lost. Then she starts hers. */
async function openAfterLoss(t: TestContext) {
  const [ann, ben, cat, dan, wim] = await Promise.all(
    ['Ann', 'Ben', 'Cat', 'Dan', 'Wim'].map((name) => openPerson(name)),
  );
  const group = await foundGroup(ann!);
  const groupId = group.dataContextId;
  const bens = await joinGroup(group, ben!, Admin);
  await joinGroup(group, dan!, Admin);
  await joinGroup(group, wim!, Writer);
  // Cat joins through Ben's copy of the group, so Ann's device starts without a row for them,
  // while Dan and Wim joined through Ann's.
  await joinGroup(bens, cat!, Writer);
  // `putToUser` takes a display name from this row if its public key equals the one in the grant.
  // Without it the request would carry no name.
  await Users(ann!.personal).save({ ...cat!.user }); // their devices have greeted each other
  const clock = holdSteadyClock(t);
  const read = new Listeners<[string, string]>('Failed:');
  const heard = new HeardStores({
    // No sharer can be dialled, so a test decides by `hearDan` when an Admin's device has been
    // heard.
    dialSharers: async () => [],
    connections: { ...ann!, localDevice: { deviceId: 'a' }, onResume: () => () => {} },
    syncEngine: { links: [], onStoreRead: read.add.bind(read) },
  });
  t.after(() => heard.dispose());
  const a = await openGroupStore(ann!, groupId, undefined, {
    hasHeardAdmins: (id) => heard.hasFromAnyAdmin(id),
    noteUnheardGuest: (guest) => heard.noteGuest(guest),
  });
  const c = await openGroupStore(cat!, groupId);
  const context = inviteContextOf(ann!);
  // The listener is not awaited where it is called, so its promises are kept here and `requests`
  // waits for them before it reads the table.
  const asking: Promise<void>[] = [];
  heard.onGuest((guest) => asking.push(putToUser(context, guest)));
  const requests = async () => {
    await Promise.all(asking);
    return context.rows.table.list({ direction: 'in' }, { sortBy: ['createdAt'] });
  };
  return {
    ...{ a, c, clock, context, group, groupId },
    ...{ ann: ann!, ben: ben!, cat: cat!, dan: dan!, wim: wim! },
    hearDan: () => read.notify(groupId, dan!.userId),
    /** Cat's device asks why it may not read the group. */
    async meet() {
      // The call may be refused while Ann's device does not count Cat as a member. What matters is
      // the rows that it leaves behind.
      await c.sync.fetchEndOfOwnRole(a.asPeerOf(c)).catch(() => {});
      return requests();
    },
    /** Somebody shows what they like. */
    async show(person: Identity, ...grants: ReturnType<typeof signedMembership>[]) {
      // Needs at least one grant, as the record asked about is that of the first.
      const changes = grants.map(membershipChange);
      const { recordId } = changes[0]!;
      const about = { tableName: groupMembersTableName, recordId, store: groupId };
      const request = { ...about, grants: changesToBytes(changes) };
      // The person's fields are spread last, so the call goes over Cat's connection but comes from
      // that person.
      const peer = { ...c.asPeerOf(a), ...person.user };
      await a.sync.answer(peer, 'sync.record', request).catch(() => {});
      return requests();
    },
  };
}

// The wording steers the test below, which looks for "a member", "the user", "denies" and "removed
// them" in it. The third case matches three of these: the grant is brought first, then the user
// denies it.
for (const [answer, status, role] of [
  ['the user approves', 'accepted', Writer],
  ['the user denies', 'declined', None],
  ['a member has brought the grant, and the user denies', 'declined', None],
  ['another Admin knows of no removal', 'expired', Writer],
  ['another Admin had removed them', 'expired', None],
] as const) {
  test(`whoever was let in by an Admin who is gone since is put to the user: ${answer}`, async (t) => {
    const { a, ann, ben, c, cat, clock, context, dan, groupId, hearDan, meet, wim } =
      await openAfterLoss(t);
    assert.deepEqual(await meet(), [], 'an Admin may come');
    clock.pass(11 * 60_000);
    const [request, ...others] = await meet();
    assert.deepEqual(others, []);
    assert.equal(request?.counterpart?.displayName, 'Cat');
    assert.match(request.note ?? '', /may have removed them/);
    assert.match(describeInviteRow(request).title, /^Another Admin let Cat into /);
    const word = signedMembership(groupId, wim, cat, None); // which does not count
    await a.receive([membershipChange(word)], wim.user);
    // The row must stay pending: a Writer's word leaves Cat's standing in doubt, so there is
    // nothing to end it with.
    await endToldRequests(context);
    assert.equal((await context.rows.pending(request.inviteId)).role, Writer);

    // Cat is now a member by the very grant in question. `keepOut` refuses only what is settled,
    // so the user can still deny.
    if (answer.startsWith('a member')) {
      const grant = await membershipOf(c.dataContext, cat.userId);
      await a.receive([membershipChange(grant!)], wim.user);
      assert.equal(await GroupMembers(a.dataContext).roleOf(cat.userId), Writer);
    }
    const act = answer.endsWith('denies') ? denyRequest : approveRequest;
    if (answer.includes('the user')) await withSecretsOf(ann, () => act(context, request));
    else hearDan();
    if (answer.endsWith('removed them')) {
      await a.receive([membershipChange(signedMembership(groupId, dan, cat, None))], dan.user);
    }
    await meet();
    // In the last two cases this is what ends the row: the grant now holds, or Dan's removal is
    // dated no earlier than it. Both give "expired".
    await endToldRequests(context);
    hearDan(); // who cannot undo what the user has decided
    // The id of a request is made from group, person and date of the grant, so showing the same
    // grant again adds no second row.
    const requests = await meet();
    assert.deepEqual(
      requests.map((row) => [row.status, row.payload]),
      [[status, undefined]],
    );
    assert.equal(await GroupMembers(a.dataContext).roleOf(cat.userId), role);
    assert.equal(await GroupMembers(c.dataContext).roleOf(cat.userId), role, 'they hear of it');
    assert.equal(await GroupMembers(a.dataContext).roleOf(ben.userId), Admin);
  });
}

test('nobody is put to the user by what no Admin of theirs has given, or without a bound', async (t) => {
  const { ben, clock, context, group, groupId, show } = await openAfterLoss(t);
  const grant = (signer: Identity, person: Identity, role: GroupMemberRole = Writer, more = {}) =>
    signedMembership(groupId, signer, person, role, more);
  const [eve, fay] = [newIdentity('Eve'), newIdentity('Fay')];
  // Eve's first showing leaves no row yet. The eleven minutes that follow are enough for later
  // guests too, as the clock is not moved again.
  await show(eve, grant(ben, eve));
  clock.pass(11 * 60_000);
  // Three grants that must not count: signed by somebody who is no Admin, marked as the end of an
  // invite, and made out to another person than the one who shows it.
  assert.deepEqual(await show(fay, grant(eve, fay)), []);
  assert.deepEqual(await show(fay, grant(ben, fay, Reader, endOfInvite(true))), []);
  assert.deepEqual(await show(fay, grant(ben, eve)), []);

  const letInAt = Date.now() - 1000;
  const gus = newIdentity('Gus');
  await GroupMembers(group).delete(await addMember(group, gus, Writer));
  // Dated a second before the removal, the grant is older than the last word on Gus, so it is
  // settled. Dated a second ahead, it is in doubt again, and the note says that they had been
  // removed.
  assert.deepEqual(await show(gus, grant(ben, gus, Writer, { signedAt: letInAt })), []);
  const [back] = await show(gus, grant(ben, gus, Writer, { signedAt: Date.now() + 1000 }));
  assert.match(back?.note ?? '', /had been removed .* before/);

  await show(eve, grant(ben, eve));
  // The other date gives another id, but Eve already has a pending request, so the two rows remain
  // those of Gus and Eve.
  assert.equal((await show(eve, grant(ben, eve, Reader, { signedAt: letInAt }))).length, 2);
  // With two rows waiting, 18 of these 20 people fill the limit of 20 and the last two are passed
  // over.
  for (let count = 0; count < 20; count++) {
    const madeUp = newIdentity();
    await show(madeUp, grant(ben, madeUp));
  }
  assert.equal(await context.rows.table.count({ status: 'pending' }), 20);
});
