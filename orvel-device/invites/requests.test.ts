/*
 * Checks whom an open link lets in at once and whom it leaves for an Admin to decide on. Ann
 * issues the links, while Ben, or Cleo, removes or lowers somebody in another store of the same
 * group. Whether Ann has heard of that depends on where a test calls converge, so the place of
 * those calls is part of each case. A request that is let in keeps the mode 'open'. One that meets
 * an objection is turned to 'approve', with the reason as its note.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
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
import { converge, membershipChange } from '../../test/support/synced-stores';
import { issueGroupLink } from './links';

/**
 * The roles are numbers that rise with what they allow, so they can be compared, as one test below
 * does with "at most the role that was left".
 */
const { None, Reader, Writer, Admin } = GroupMemberRole;

/** A group of Ann's in which Ben is an Admin too, and the store that each of them has of it. */
async function foundTeam(ann: Person, ben: Person) {
  const group = await foundGroup(ann, 'Team');
  const groupId = group.dataContextId;
  const bens = await joinGroup(group, ben, Admin);
  // The stores are opened but not synced here. A test that needs both to start from the same
  // members has to call converge itself.
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  return { a, b, bens, group, groupId };
}

test('whoever was removed gets back in by no earlier open link, under whatever name', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  // None stands for a removal, Reader for a member who is only lowered from Writer. The two meet
  // different objections.
  for (const roleLeft of [None, Reader]) {
    const { a, b, bens, groupId } = await foundTeam(ann, ben);
    const bob = newIdentity('Bob');
    await addMember(a.dataContext, bob, Writer);
    await converge(a, b);
    const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    // Unless told otherwise, each call comes from a newly made identity, so the name is all that
    // links it to the test. It returns the row as it is after the request was handled.
    const ask = async (name: string, who = newIdentity(name), by = token) =>
      (await context.rows.get(await askByLink(context, by, who)))!;
    assert.equal((await ask('Early')).mode, 'open');
    const stored = (await membershipOf(bens, bob.userId))!;
    if (roleLeft === None) await GroupMembers(bens).delete(stored, ASKED);
    else await GroupMembers(bens).signAndSave({ ...stored, role: roleLeft }, ASKED);
    assert.equal((await ask('Late')).mode, 'open', 'she has not heard of it');
    await converge(a, b);
    // Now the removal is known and dated after the link, so even a stranger has to wait, as it
    // could be Bob under another name. A lowered member is still in the group and holds up nobody
    // else.
    assert.equal((await ask('Last')).mode, roleLeft === None ? 'approve' : 'open');

    // This link is younger than the removal, so strangers pass again. Bob is still stopped, now by
    // his own membership: as removed, or as holding Reader where the link offers Writer.
    const next = await issueGroupLink(context, terms);
    const bobs = await ask('Bob', bob, next.token);
    assert.equal(bobs.mode, 'approve');
    assert.match(bobs.note ?? '', roleLeft === None ? /before/ : /lower role/);
    assert.equal((await ask('Somebody new', undefined, next.token)).mode, 'open');

    // With a link that needs approval the checks for open links don't run. Only the note about an
    // earlier stay is given, so a lowered Bob comes without it.
    const byHand = await issueGroupLink(context, { ...terms, mode: 'approve' });
    const { note } = await ask('Bob', bob, byHand.token);
    assert.equal(/has been in the group before/.test(note ?? ''), roleLeft === None);
  }
});

test('whoever comes back on a computer that does not know their name is announced by the one that the group has', async () => {
  const [ann, bob] = [await openPerson('Ann'), newIdentity('Bob')];
  const context = inviteContextOf(ann);
  const group = await foundGroup(ann, 'Team');
  const stored = await addMember(group, bob, Writer);
  // The membership ends, but Bob's profile stays in the group. That is where the name is looked up
  // when a request brings none.
  await GroupMembers(group).delete(stored, ASKED);
  const terms = { groupId: group.dataContextId, role: Writer, mode: 'approve', uses: 1 } as const;
  const { token } = await issueGroupLink(context, terms);
  // The id and keys are unchanged, and only the name is empty, as on a computer that has yet to
  // learn it.
  const request = await askByLink(context, token, { ...bob, user: { ...bob.user, name: '' } });
  assert.equal((await context.rows.get(request))?.counterpart?.displayName, 'Bob');
});

test('an open link lets in nobody who was removed without leaving a profile, also if another Admin has invited them in vain since', async () => {
  const [ann, ben, eve] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Eve')];
  const context = inviteContextOf(ann);
  const { a, b, bens, group, groupId } = await foundTeam(ann, ben);
  // Saves the bare membership and not, as addMember would, a person with a profile, so the removed
  // row is the one trace of Eve.
  await GroupMembers(group).save(signedMembership(groupId, ann, eve, Writer));
  await GroupMembers(group).delete((await membershipOf(group, eve.userId))!);
  await converge(a, b);
  const removed = (await membershipOf(bens, eve.userId))!;
  // Ben's invite is built on the removed row and ended under the same id. After that, the row must
  // still tell that Eve was removed and not look like an offer that was never taken up.
  const invited = { ...removed, deleted: false, role: Writer };
  await GroupMembers(bens).signAndSave(invited, { invite: { id: 'in vain' } });
  await GroupMembers(bens).endInvite(invited, 'in vain');
  await converge(a, b);

  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  const request = await context.rows.get(await askByLink(context, token, eve));
  assert.match(request?.note ?? '', /been in the group before/);
  // The note is written when the request is first stored, before the link is judged, so it does
  // not prove that she was kept out. Her role does.
  assert.equal(await GroupMembers(group).roleOf(eve.userId), None);
});

test('an open link undoes no decision of another Admin of which its maker had yet to hear', async () => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const context = inviteContextOf(ann);
  // Each case has the role that Ben first gives Hal, the one he leaves him with, and the roles of
  // Hal and Zoe once all have met. In the third, Hal goes from Writer to Reader, and the link's
  // Writer must give way to Reader.
  for (const [given, role, left] of [
    [Reader, None, [None, None]],
    [Reader, Reader, [Reader, None]],
    [Writer, Reader, [Reader, None]],
    [Admin, Admin, [Admin, Writer]],
  ] as const) {
    const { a, b, bens, groupId } = await foundTeam(ann, ben);
    // The stores meet before Hal is added. Ann therefore knows Ben as an Admin but nothing of Hal,
    // and her link sees no reason to stop him.
    await converge(a, b);
    const [hal, zoe] = [newIdentity('Hal'), newIdentity('Zoe')];
    await addMember(bens, hal, given);
    const hals = (await membershipOf(bens, hal.userId))!;
    if (role === None) await GroupMembers(bens).delete(hals);
    else if (role !== given) await GroupMembers(bens).signAndSave({ ...hals, role });
    // Hal signs Zoe in as a Writer himself. That counts only while he is an Admin, so she stays in
    // the last case alone.
    const byHal = signedMembership(groupId, hal, zoe, Writer);
    await b.receive([membershipChange(byHal)], hal.user);

    const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    await askByLink(context, token, hal);
    const rolesIn = ({ dataContext }: typeof a) =>
      Promise.all([hal, zoe].map(({ userId }) => GroupMembers(dataContext).roleOf(userId)));
    // In every case Ann's store has taken Hal in as a Writer before the two meet, so the result
    // below is truly a decision undone.
    assert.deepEqual(await rolesIn(a), [Writer, None]);
    // The second round passes on whatever a device may have written in answer to the first, and
    // shows that the outcome holds.
    for (let round = 0; round < 2; round++) await converge(a, b);
    assert.deepEqual([await rolesIn(a), await rolesIn(b)], [left, left]);
  }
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
    // Eve signs her own leaving, and only Ann's store gets it. To Ann she is somebody who left by
    // choice, with no sign that Ben had put her out or lowered her.
    const farewell = signedMembership(groupId, eve, eve, None, { deleted: true });
    await a.receive([membershipChange(farewell)], eve.user);
    const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
    const { token } = await issueGroupLink(context, terms);
    // Having left is enough to need approval, so the link gives her nothing at once, though Ann
    // has yet to hear from Ben.
    assert.equal((await context.rows.get(await askByLink(context, token, eve)))?.mode, 'approve');
    await converge(a, b);
    // Less than what Ben left is fine as well, since Eve did leave. With None nothing but None
    // passes, with Reader either of the two.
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
  // Ben is an Admin when he signs Hal in, but Cleo lowers him before she has heard of it. So Hal's
  // membership falls with Ben's role, without anybody having decided against Hal.
  await addMember(bens, hal, Writer);
  const bensRow = (await membershipOf(cleos, ben!.userId))!;
  await GroupMembers(cleos).signAndSave({ ...bensRow, role: Reader });
  await converge(...stores);
  const roles = () =>
    Promise.all(stores.map((it) => GroupMembers(it.dataContext).roleOf(hal.userId)));
  // Hal has to be out everywhere first, or the Writer at the end could still be the one that Ben
  // gave.
  assert.deepEqual(await roles(), [None, None, None]);

  const terms = { groupId, role: Writer, mode: 'open', uses: 'unlimited' } as const;
  const { token } = await issueGroupLink(context, terms);
  const request = await context.rows.get(await askByLink(context, token, hal));
  // No note means that no objection was found: losing a membership in this way does not count as a
  // removal, neither for Hal nor for others who use the link.
  assert.deepEqual([request?.status, request?.note], ['accepted', undefined]);
  await converge(...stores);
  // The role now rests on Ann's signature, so it also holds in the stores of Ben and Cleo, where
  // Ben's grant had failed.
  assert.deepEqual(await roles(), [Writer, Writer, Writer]);
});
