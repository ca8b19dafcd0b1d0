/*
 * Checks what an open link gives to somebody who had a role in the group before. Where several
 * people's stores take part, a decision made in one is unknown to the others until `converge`
 * runs, so the place of that call decides what the link's maker knows when a guest asks.
 * `tidyInvites` then looks again at who was let in meanwhile. The `mode` of a request tells the
 * outcome: 'open' for a guest who needs no approval, 'approve' for one about whom the user is
 * asked. Short delays keep links, requests and decisions in a clear order of time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { NotifyInput } from '../../sdk/contracts/system/notifications-shape';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import {
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
  membershipOf,
} from '../../sdk/data/groups/members';
import { endOfInvite } from '../../sdk/data/groups/membership';
import { timeByLink } from '../../sdk/data/signing/signed-after';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { openGroupStore } from '../../test/support/group-store';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
} from '../../test/support/people';
import { converge, forgeChange, membershipChange } from '../../test/support/synced-stores';
import { trackedStoreOf } from '../store/past-versions';
import { inviteDirectly, issueGroupLink, revoke } from './issuing';
import { rolesLostSince } from './lost-roles';
import { announceMembershipNews } from './membership-news';
import { tidyInvites } from './upkeep';

const { None, Reader, Writer, Admin } = GroupMemberRole;
/** A decision may be dated some milliseconds ahead, so that it follows no other by chance. */
const MOMENT_MS = 50;

/** A group of Ann's in which Ben is an Admin too, and the store that each of them has of it. */
async function foundTeam(ann: Person, ben: Person) {
  // The two stores aren't converged here. The tests do that themselves, since what Ann has yet to
  // hear is what they are about.
  const group = await foundGroup(ann, 'Team');
  const groupId = group.dataContextId;
  const bens = await joinGroup(group, ben, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  return { a, b, bens, group, groupId };
}

test('whoever has lost a role gets it back by no open link under another name, unless its maker had yet to hear, who is told', async (t) => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  const notify = t.mock.fn(async (_input: NotifyInput) => 1);
  const stop = announceMembershipNews(ann.userContext, { notify, retract: async () => 0 });
  const titles = () => notify.mock.calls.map(({ arguments: [{ title }] }) => title);
  // The role that Ben leaves to Bob, who was a Writer, the role of the link, whether new names
  // need approval once Ann has heard, and whether she has removed and restored the group before
  // that. In the last row Bob keeps Reader and the link gives no more than Reader, so it could
  // give nothing back.
  for (const [roleLeft, linkRole, isAskedFirst, isRestored] of [
    [None, Reader, true],
    [None, Reader, true, true],
    [Reader, Writer, true],
    [Reader, Reader, false],
  ] as const) {
    const group = await foundGroup(ann, 'Team');
    const groupId = group.dataContextId;
    const bob = newIdentity('Bob');
    await addMember(group, bob, Writer);
    const bens = await joinGroup(group, ben, Admin);
    let a = await openGroupStore(ann, groupId);
    const b = await openGroupStore(ben, groupId);
    await converge(a, b);
    const terms = { groupId, role: linkRole, mode: 'open', uses: 'unlimited' } as const;
    let { token } = await issueGroupLink(context, terms);
    // Reads `token` at the time of the call, so the requests made after it is replaced below come
    // by the new link.
    const ask = async (name: string, who = newIdentity(name)) =>
      context.rows.get(await askByLink(context, token, who));
    assert.equal((await ask('Early'))?.mode, 'open');
    // Early asks before Ben's decision and Late after it, so only Late could be Bob under another
    // name. The delays on both sides keep that order visible in the dates.
    await delay(MOMENT_MS);
    const members = GroupMembers(bens);
    const stored = (await members.findOne(membershipFilter({ groupId, ...bob })))!;
    if (roleLeft === None) await members.delete(stored, ASKED);
    else await members.signAndSave({ ...stored, role: roleLeft }, ASKED);
    await delay(MOMENT_MS);
    assert.equal((await ask('Late'))?.mode, 'open');
    // From here on only the news that follows from Ben's decision is counted, not that of earlier
    // rounds.
    notify.mock.resetCalls();
    if (isRestored) {
      await removeGroup(ann.userContext, groupId);
      await restoreGroup(ann.userContext, groupId);
      // The store from before the removal is of no more use, so `a` is opened anew, and the rest
      // of the round runs on the restored group.
      a = await openGroupStore(ann, groupId);
      await addMember(a.dataContext, newIdentity('Cat'), Reader);
    }
    await converge(a, b);
    // The link is older than the decision, and Ann has now heard of it. Any new name might be
    // Bob's, so even a stranger has to be approved.
    assert.equal((await ask('Last'))?.mode, isAskedFirst ? 'approve' : 'open');
    if (isAskedFirst) {
      await eventually(() => assert.ok(titles().includes('Do you know Late in Team?')));
      assert.match((await ask('Bob', bob))?.note ?? '', /^This (person|member) .* before/);
    }
    assert.ok(!titles().includes('Do you know Early in Team?'));

    await delay(MOMENT_MS);
    token = (await issueGroupLink(context, terms)).token;
    // A link made after Ann has heard is open to strangers again, and only Bob himself is still
    // held back. With None left and a Reader link he is asked about; with Reader left and a Reader
    // link he isn't.
    const isBobAskedFirst = roleLeft < linkRole;
    assert.equal((await ask('Bob', bob))?.mode, isBobAskedFirst ? 'approve' : 'open');
    assert.equal((await ask('Somebody new'))?.mode, 'open');
  }
  await stop();
  // Counts what has come since the last reset, so it speaks of the fourth round, in which nobody
  // could regain anything by the link.
  assert.ok(!titles().some((title) => title.startsWith('Do you know')));
});

test('whoever has come by an invite that is revoked since gets back in by no open link either', async () => {
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann, 'Team');
  await openGroupStore(ann, group.dataContextId);
  const [bob, eve] = [newIdentity('Bob'), newIdentity('Eve')];
  // Both get the same invite, and both invites are revoked below. Bob's profile in the group is
  // the only difference, so it must be what makes him somebody who has lost a role, while Eve had
  // not come yet.
  const invites = [];
  for (const { user } of [bob, eve]) {
    await Users(ann.personal).save({ ...user });
    await setUserTrustLevel(user.userId, TrustLevel.Known, ann.personal);
    const terms = { groupId: group.dataContextId, userId: user.userId, role: Writer };
    invites.push(await inviteDirectly(inviteContextOf(ann), terms));
  }
  await Users(group).save({ ...bob.user }); // his device brings it, before his answer comes
  await delay(MOMENT_MS);
  // Dated between the invites and their end, so that the roles are lost after the link was made.
  const link = { createdAt: new Date(), role: Reader };
  await delay(MOMENT_MS);
  for (const invite of invites) await revoke(inviteContextOf(ann), invite);
  const lost = await rolesLostSince(group, link);
  assert.deepEqual(
    lost.map(({ userId }) => userId),
    [bob.userId],
  );
});

test('an open link lets in nobody who was removed without leaving a profile, also if another Admin has invited them in vain since', async () => {
  const [ann, ben, eve] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Eve')];
  const context = inviteContextOf(ann);
  const { a, b, bens, group, groupId } = await foundTeam(ann, ben);
  // Only the membership is saved, without a row for Eve in `Users`, so the removal has to be
  // recognised by her membership alone.
  await GroupMembers(group).save(signedMembership(groupId, ann, eve, Writer));
  await GroupMembers(group).delete((await membershipOf(group, eve.userId))!);
  await converge(a, b);
  const removed = (await membershipOf(bens, eve.userId))!;
  const invited = await GroupMembers(bens).signAndSave({
    ...removed,
    deleted: false,
    role: Writer,
  });
  // Ben's end of the invite is now later than Ann's removal. The link must still find that Eve has
  // been there before, and not take her for somebody who was merely invited.
  await GroupMembers(bens).signAndSave({ ...invited, ...endOfInvite(false) }, UNASKED);
  await converge(a, b);

  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  const request = await context.rows.get(await askByLink(context, token, eve));
  assert.match(request?.note ?? '', /been in the group before/);
  assert.equal(await GroupMembers(group).roleOf(eve.userId), None);
});

test('an open link undoes no decision of another Admin of which its maker had yet to hear', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  // The role that Ben gives Hal, the one he leaves him, and what Hal and Zoe hold in both stores
  // at the end. Writer lowered to Reader ends as Reader although Ann's link gave Writer, while a
  // Reader whom nobody lowered is raised to Writer. Zoe's role is signed by Hal, so it counts only
  // in the last row, where he stays an Admin.
  for (const [given, role, left, isByLink] of [
    [Reader, None, [None, None]],
    [Reader, Reader, [Writer, None]],
    [Writer, Reader, [Reader, None]],
    [Writer, Reader, [Reader, None], true],
    [Writer, Writer, [Writer, None]],
    [Admin, Admin, [Admin, Writer]],
  ] as const) {
    const { a, b, bens, groupId } = await foundTeam(ann, ben);
    await converge(a, b);
    const [hal, zoe] = [newIdentity('Hal'), newIdentity('Zoe')];
    if (isByLink) {
      await Users(bens).save({ ...hal.user });
      // Dated in the way of roles that come by a link, to check that Ben's later decision
      // outweighs such a role as well.
      const signedAt = timeByLink(Date.now());
      await GroupMembers(bens).save(signedMembership(groupId, ben, hal, given, { signedAt }));
    } else await addMember(bens, hal, given);
    const hals = (await membershipOf(bens, hal.userId))!;
    if (role === None) await GroupMembers(bens).delete(hals);
    else if (role !== given) {
      await delay(2000 + MOMENT_MS); // the lower role is dated a second after the one that it changes
      await GroupMembers(bens).signAndSave({ ...hals, role });
    }
    // Reaches Ben's store alone. Should the link ever make an Admin of Hal again, Zoe's role would
    // come into force with his.
    const byHal = signedMembership(groupId, hal, zoe, Writer);
    await b.receive([membershipChange(byHal)], hal.user);
    await delay(MOMENT_MS);

    const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    await askByLink(context, token, hal);
    const rolesIn = ({ dataContext }: typeof a) =>
      Promise.all([hal, zoe].map(({ userId }) => GroupMembers(dataContext).roleOf(userId)));
    // Ann knows nothing of Ben's decision or of Zoe yet, so her link has let Hal in as a Writer
    // whatever the row says.
    assert.deepEqual(await rolesIn(a), [Writer, None]);
    // Ann's upkeep acts on what the convergence before it has brought, and may write something
    // itself. The second round carries that to Ben and shows that repeating it changes nothing
    // more, and the convergence after the loop brings over the rest.
    for (let round = 0; round < 2; round++) {
      await converge(a, b);
      await tidyInvites(context);
    }
    await converge(a, b);
    assert.deepEqual([await rolesIn(a), await rolesIn(b)], [left, left]);
    const requests = await context.rows.table.list({ groupId, direction: 'in' });
    // Hal's is the only request in the group. From Reader to None it must be pending, as None <
    // Reader; where he kept Writer it must not.
    const areAsked = requests.map(({ status }) => status === 'pending');
    assert.deepEqual(areAsked, [role < given], 'Ann is asked about whoever had lost something');
  }
});

test('an open link undoes no lower role that its member hands in as if it had been given before', async () => {
  const [ann, ben, hal] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Hal')];
  const context = inviteContextOf(ann);
  const { a, b, bens, group, groupId } = await foundTeam(ann, ben);
  await converge(a, b);
  await Users(bens).save({ ...hal.user });
  // An hour back, so the role is clearly older than the link.
  const signedAt = Date.now() - 3_600_000;
  await GroupMembers(bens).save(signedMembership(groupId, ben, hal, Writer, { signedAt }));
  const hals = (await membershipOf(bens, hal.userId))!;
  const lowered = await GroupMembers(bens).signAndSave({ ...hals, role: Reader });

  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  await askByLink(context, token, hal);
  const about = { tableName: groupMembersTableName, recordId: lowered.groupMemberId };
  // The row is truly signed by Ben, but it is Hal who hands it in, before Ann gets it from Ben, in
  // a change that claims the row's signing time as its own.
  const forged = { ...about, value: lowered, createdAt: lowered.signedAt };
  await a.receive([forgeChange(forged, lowered.signedAt)], hal.user);
  await converge(a, b);
  await tidyInvites(context);
  assert.equal(await GroupMembers(group).roleOf(hal.userId), Reader);
});

test('an Admin who was removed or lowered gets nothing back by leaving, where nobody has heard of it, and an open link', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  for (const left of [None, Reader]) {
    const group = await foundGroup(ann, 'Team');
    const groupId = group.dataContextId;
    const bens = await joinGroup(group, ben, Admin);
    const eve = newIdentity('Eve');
    await addMember(group, eve, Admin);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    await converge(a, b);
    const stored = (await membershipOf(bens, eve.userId))!;
    if (left === None) await GroupMembers(bens).delete(stored);
    else await GroupMembers(bens).signAndSave({ ...stored, role: left });
    await delay(MOMENT_MS);
    // Signed by Eve herself and received by Ann before the stores converge. In Ann's store she
    // seems to have left of her own accord, with no sign of what Ben has decided.
    const farewell = signedMembership(groupId, eve, eve, None, { deleted: true });
    await a.receive([membershipChange(farewell)], eve.user);
    const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    assert.equal((await context.rows.get(await askByLink(context, token, eve)))?.mode, 'approve');
    await converge(a, b);
    // An upper bound, since her leaving may also stand: after a removal she must have None, after
    // a lowering at most Reader.
    assert.ok((await GroupMembers(group).roleOf(eve.userId)) <= left);
  }
});

test('an open link lets in whoever had come by an Admin who was lowered before others heard of it', async () => {
  const [ann, ben, cleo] = await Promise.all(
    ['Ann', 'Ben', 'Cleo'].map((name) => openPerson(name)),
  );
  const context = inviteContextOf(ann!);
  const group = await foundGroup(ann!, 'Team');
  const groupId = group.dataContextId;
  const bens = await joinGroup(group, ben!, Admin);
  const cleos = await joinGroup(group, cleo!, Admin);
  const stores = await Promise.all([ann!, ben!, cleo!].map((one) => openGroupStore(one, groupId)));
  await converge(...stores);
  const hal = newIdentity('Hal');
  await addMember(bens, hal, Writer);
  const bensRow = (await membershipOf(cleos, ben!.userId))!;
  // Cleo hasn't heard of Hal yet, as the stores last converged before Ben added him. Lowering Ben
  // takes the force from what he has given, though nobody has decided anything about Hal.
  await GroupMembers(cleos).signAndSave({ ...bensRow, role: Reader });
  await converge(...stores);
  const roles = () =>
    Promise.all(stores.map((it) => GroupMembers(it.dataContext).roleOf(hal.userId)));
  assert.deepEqual(await roles(), [None, None, None]);

  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  const request = await context.rows.get(await askByLink(context, token, hal));
  // Hal was without a role in all three stores, yet he is accepted with no note, unlike somebody
  // who was removed.
  assert.deepEqual([request?.status, request?.note], ['accepted', undefined]);
  await converge(...stores);
  assert.deepEqual(await roles(), [Writer, Writer, Writer]);
});

test('the user is asked about each guest of an open link who had been removed before, also if another group is damaged', async (t) => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const damaged = await foundGroup(ann, 'Damaged');
  const context = inviteContextOf(ann);
  const { a, b, bens, group, groupId } = await foundTeam(ann, ben);
  await converge(a, b);
  const guests = [newIdentity('Hal'), newIdentity('Zoe')];
  for (const guest of guests) {
    // Added and removed in Ben's store only, so Ann hears of both guests' past after her link has
    // already answered them.
    await addMember(bens, guest, Reader);
    await GroupMembers(bens).delete((await membershipOf(bens, guest.userId))!);
  }
  await delay(MOMENT_MS);
  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  for (const guest of guests) await askByLink(context, token, guest);
  await converge(a, b);
  const roles = guests.map(({ userId }) => GroupMembers(group).roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [None, None]);

  captureConsole(t);
  const { log } = (await trackedStoreOf(GroupMembers(damaged)))!;
  // Reading the history of the other group now fails whenever it is tried. Upkeep has to get past
  // that and still deal with the Team.
  t.mock.method(log, 'recordIdPages', () => {
    throw new Error('database disk image is malformed');
  });
  const change = t.mock.method(context.rows, 'change');
  // Only the first change fails. One guest is thus left over in the first round, which gives a
  // count of 1, and the second round has to make up for it, which gives 2.
  change.mock.mockImplementationOnce(async () => Promise.reject(new Error('The disk is full')));
  for (const count of [1, 2]) {
    await tidyInvites(context);
    assert.equal(
      await context.rows.table.count({ groupId, status: 'pending', mode: 'approve' }),
      count,
    );
  }
});
