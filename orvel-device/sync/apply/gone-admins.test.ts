/*
 * Checks who can still do what in a group when an Admin goes, is lowered or gets the role back,
 * and what becomes of everything they had said of others. Most tests run through a table of cases,
 * with a new group for each. Words signed with the keys of bare identities are handed to a store
 * by `receive`; then the owner of a store makes the change in question with `signAndSave`, and
 * settling or converging works out the rest. Roles or access levels are compared at the end. Where
 * time is mocked, it moves when `hour` is raised, so the order of words depends on that counter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getUserAccessLevel } from '../../../sdk/data/authority/authority';
import { endsOwnRole } from '../../../sdk/data/groups/approvals';
import { type GroupMember, GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { isOver, isRemoval } from '../../../sdk/data/groups/membership';
import { decisionOf } from '../../../sdk/data/groups/signed-membership';
import { setUserTrustLevel } from '../../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { type AccessLevel, GroupMemberRole, TrustLevel } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  type Identity,
  identityOf,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { converge, membershipChange, type SyncedStore } from '../../../test/support/synced-stores';
import { noteReading } from './next-keys';

const { None, Reader, Writer, Admin } = GroupMemberRole;
const HOUR_MS = 3_600_000;
const NO_ROLE = 20.5 as GroupMemberRole;
const OUT = { deleted: true };

/**
 * `thief` is no further person but Dan's user id under other keys, so 'dan' and 'thief' in a list
 * of levels are two keys of one user.
 */
type Name = 'ben' | 'mo' | 'cat' | 'dan' | 'gus' | 'thief';
type Said = [by: Name, member: Name, role: GroupMemberRole, changes?: Partial<GroupMember>];

/** Ann, the founder, has let in Ben and Mo as Admins, Dan as a Writer and Gus as a Reader. Then the rest is said. */
const histories: [about: string, said: Said[], goes: Name, left: Partial<Record<Name, number>>][] =
  [
    [
      'who had put a member under a key of their own',
      [['mo', 'thief', Writer]],
      'mo',
      { dan: Writer, thief: None },
    ],
    [
      'who had given a member another role under a key of their own',
      [['mo', 'thief', Reader]],
      'mo',
      { dan: Writer, thief: None },
    ],
    [
      'who had removed a member under a second id and let them in again',
      [
        ['mo', 'dan', None, { ...OUT, groupMemberId: newid() }],
        ['mo', 'dan', Writer],
      ],
      'mo',
      { dan: Writer },
    ],
    [
      'who had let a member in again whom a guest of theirs had removed',
      [
        ['mo', 'cat', Admin],
        ['cat', 'dan', None, OUT],
        ['mo', 'dan', Writer],
      ],
      'mo',
      { dan: Writer },
    ],
    [
      'who had given somebody a role that there is not, or a role without a key',
      [
        ['mo', 'dan', NO_ROLE],
        ['mo', 'gus', Reader, { publicKey: '' }],
      ],
      'mo',
      { mo: None, dan: Writer, gus: Reader },
    ],
    [
      'who had taken back an invite without telling whose key it was for',
      [['mo', 'dan', Reader, { ...OUT, publicKey: '' }]],
      'mo',
      { mo: None },
    ],
    [
      'whose guest had made them an Admin once more',
      [
        ['mo', 'cat', Admin],
        ['cat', 'mo', Admin],
      ],
      'mo',
      { mo: None, dan: Writer },
    ],
    [
      'who had removed the Admin on whose word somebody had removed a member',
      [
        ['ben', 'cat', Admin],
        ['cat', 'dan', Admin],
        ['dan', 'gus', None, OUT],
        ['mo', 'dan', Admin],
        ['mo', 'cat', None, OUT],
      ],
      'mo',
      { cat: None, gus: None },
    ],
  ];

/** As the device of `by` would write it, which has heard what this store has. */
async function wordBy(
  { dataContext }: SyncedStore,
  by: Identity,
  member: Identity,
  role: GroupMemberRole,
  changes?: Partial<GroupMember>,
) {
  const stored = await membershipOf(dataContext, member.userId);
  // A role for a member who is in counts as a change to the decision that stands: a stored `{
  // change: 0, at: T }` becomes `{ change: 1, at: T }`. A removal, or letting in somebody who is
  // out, is a new decision, so it starts at 0 with the present time.
  const isChange = stored && !isOver(stored) && role > None;
  const { change, at } = decisionOf(stored ?? {});
  // Whoever signs their own removal also tells which role they had. `by === member` compares
  // objects, so both have to be the same `Identity` and not two with equal ids.
  const farewell = by === member && role === None && { leftAs: stored?.role };
  const decision = isChange
    ? { change: change + 1, at }
    : { change: 0, at: Date.now(), ...farewell };
  const said = { decision, ...changes };
  return membershipChange(signedMembership(dataContext.dataContextId, by, member, role, said));
}

test('an Admin can be removed, and nobody else has more or less by that', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  // One clock runs on through all the histories. In the first, four people come in at hours 1 to
  // 4, Mo's word is said at hour 5 and Mo is removed at hour 6.
  for (const [about, said, goes, left] of histories) {
    const ann = await openPerson('Ann');
    const dan = newIdentity('Dan');
    const people: Record<Name, Identity> = {
      ...{ ben: newIdentity('Ben'), mo: newIdentity('Mo'), cat: newIdentity('Cat') },
      ...{ dan, gus: newIdentity('Gus'), thief: newIdentity('Dan', dan.userId) },
    };
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    for (const [name, role] of [
      ['ben', Admin],
      ['mo', Admin],
      ['dan', Writer],
      ['gus', Reader],
    ] as const) {
      hour++;
      await addMember(group, people[name], role);
    }
    const store = await openGroupStore(ann, groupId);
    const { dataContext } = store;
    for (const [by, member, role, changes] of said) {
      hour++;
      const word = await wordBy(store, people[by], people[member], role, changes);
      await store.receive([word], people[by].user);
    }
    hour++;
    const members = GroupMembers(dataContext);
    const row = (await members.findOne({ userId: people[goes].userId }))!;
    // In the last history this must not undo Mo's removal of Cat, nor bring back Gus, whom Dan had
    // removed as an Admin on Cat's word.
    await members.signAndSave({ ...row, role: None, ...OUT });
    await store.sync.settle();
    const levels: Partial<Record<Name, AccessLevel>> = {};
    for (const name of Object.keys(left) as Name[]) {
      // The level is asked for a user id together with a key. By user id alone Dan and `thief`
      // could not be told apart.
      const { keys, userId } = people[name];
      levels[name] = await getUserAccessLevel(dataContext, userId, keys.publicKey);
    }
    assert.deepEqual(levels, left, about);
  }
});

test('a removed Admin reads on under no key that they had given a member whom others had let in', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  // `left` is what Dan's first key ends with. In the first case `isContact` is missing, so
  // `JSON.stringify` drops it and the message still tells that case from the second.
  for (const [isChanged, left, isContact, saidBefore = 0] of [
    [true, Writer],
    [true, Writer, false, 110], // more than the device looks at
    [false, None, true], // then it is Dan's new key
  ] as const) {
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const [mo, dan] = [newIdentity('Mo'), newIdentity('Dan')];
    const thief = newIdentity('Dan', dan.userId);
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const admin = await addMember(group, mo, Admin);
    await addMember(group, dan, Writer);
    await joinGroup(group, ben, Admin);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    const tell = async (member: Identity, signedAt = Date.now()) => {
      const word = signedMembership(groupId, mo, member, Writer, { signedAt });
      await a.receive([membershipChange(word)], mo.user);
    };
    hour++;
    await Users(a.dataContext).save({ ...dan.user }); // as they have opened the group
    // With 110 words the dates run from 2000 to 1891 ms back, so all of them lie before the one
    // for the other key, which is dated 1000 ms back.
    for (let at = 0; at < saidBefore; at++) await tell(dan, Date.now() - 2000 + at);
    await tell(thief, Date.now() - 1000); // as if it had been said before
    hour++;
    await tell(thief);
    await converge(a, b);
    hour++;
    if (isChanged) {
      const members = GroupMembers(b.dataContext);
      // Ben changes the role and leaves the key out of the row that he signs, since by now it may
      // be the one that Mo had put there.
      const { publicKey: _, ...row } = (await members.findOne({ userId: dan.userId }))!;
      await members.signAndSave({ ...row, role: Reader });
      await converge(a, b);
    }
    hour++;
    // This is saved in all three cases, and in the first two the key still ends with None. It
    // takes the trust level set below for it to pass as Dan's.
    await Users(ann.personal).save({ ...thief.user }); // as it has met their device
    if (isContact) await setUserTrustLevel(dan.userId, TrustLevel.Known, ann.personal);
    const removal = { ...admin, role: None, ...OUT };
    await GroupMembers(a.dataContext).signAndSave(removal);
    await converge(a, b);
    // Asked at Ben's store, though the removal was signed at Ann's, so the outcome has to have
    // travelled.
    const levels = [dan, thief].map(({ keys, userId }) =>
      getUserAccessLevel(b.dataContext, userId, keys.publicKey),
    );
    const about = JSON.stringify({ isChanged, isContact });
    assert.deepEqual(await Promise.all(levels), [left, isContact ? Writer : None], about);
  }
});

test('whoever was removed stays out when somebody is made an Admin who had let them in again without the right to it', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  const ann = await openPerson('Ann');
  const [cat, gus] = [newIdentity('Cat'), newIdentity('Gus')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const removed = await addMember(group, gus, Reader);
  // Despite its name the row still has the role Admin in it. Without the old signature it serves
  // twice: with Writer put in to lower Cat, and as it stands to make Cat an Admin again.
  const { signature: _, ...lowered } = await addMember(group, cat, Admin);
  const store = await openGroupStore(ann, groupId);
  const members = GroupMembers(store.dataContext);
  hour++;
  await members.delete(removed);
  await members.signAndSave({ ...lowered, role: Writer });
  hour++;
  // Cat is a Writer at this hour. Being made an Admin an hour later must not give the word a force
  // that it lacked when it was said.
  const word = signedMembership(groupId, cat, gus, Reader, { deleted: false });
  await store.receive([membershipChange(word)], cat.user);
  hour++;
  await members.signAndSave(lowered);
  await store.sync.settle();
  const roles = [cat, gus].map(({ userId }) => members.roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [Admin, None]);
});

test('whoever was let in without the right to it stays out when that right is given back, and what they said counts for nothing', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  const ann = await openPerson('Ann');
  const [cat, gus, zoe] = [newIdentity('Cat'), newIdentity('Gus'), newIdentity('Zoe')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await addMember(group, gus, Reader);
  const { signature: _, ...lowered } = await addMember(group, cat, Admin);
  const store = await openGroupStore(ann, groupId);
  const members = GroupMembers(store.dataContext);
  hour++;
  await members.signAndSave({ ...lowered, role: Writer });
  // The second word leans on the first: Zoe removes Gus as the Admin that Cat, a Writer by then,
  // had no right to make. If Cat's later role reached back, Zoe would be in and Gus out.
  for (const [by, member, role, changes] of [
    [cat, zoe, Admin, {}],
    [zoe, gus, None, OUT],
  ] as const) {
    hour++;
    const word = signedMembership(groupId, by, member, role, changes);
    await store.receive([membershipChange(word)], cat.user);
  }
  assert.equal(await members.findOne({ userId: zoe.userId }), undefined);
  hour++;
  await members.signAndSave(lowered);
  await store.sync.settle();
  const roles = [cat, zoe, gus].map(({ userId }) => members.roleOf(userId));
  assert.deepEqual(await Promise.all(roles), [Admin, None, Reader]);
});

test('whoever has declined to come back stays out whatever becomes of those who had decided that', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  const [ann, ben] = [await openPerson('Ann'), newIdentity('Ben')];
  const [cat, dan, gus] = [newIdentity('Cat'), newIdentity('Dan'), newIdentity('Gus')];
  for (const role of [Admin, Reader]) {
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    for (const admin of [ben, cat, dan]) await addMember(group, admin, Admin);
    const store = await openGroupStore(ann, groupId);
    const members = GroupMembers(store.dataContext);
    for (const [by, member, given, changes] of [
      [ben, gus, Writer, {}],
      [dan, gus, None, OUT],
      [cat, cat, None, OUT],
    ] as const) {
      hour++;
      const word = signedMembership(groupId, by, member, given, changes);
      await store.receive([membershipChange(word)], by.user);
    }
    const give = async ({ userId }: Identity, given: GroupMemberRole) => {
      hour++;
      // `deleted` is taken off because Cat's row is a farewell by now, and a row still marked as
      // deleted would not let Cat in again.
      const { deleted: _, ...row } = (await members.findOne({ userId }))!;
      return members.signAndSave({ ...row, role: given });
    };
    hour++;
    const { deleted: _, ...guest } = (await membershipOf(store.dataContext, gus.userId))!;
    // An invite would let Gus in again and is ended at once, as declined. After that, neither
    // Ben's word, which had let Gus in, nor the lowering of Dan, who had removed Gus, may bring
    // Gus back.
    await members.signAndSave({ ...guest, role: Writer }, { invite: { id: 'declined' } });
    await members.endInvite(guest, 'declined');
    await give(cat, role);
    await give(dan, Reader);
    const guss = (await members.findOne({ userId: gus.userId }))!;
    assert.ok(isRemoval(guss), 'nothing that Ben had given is left');
  }
});

test('an Admin loses their role at once, though a guest of theirs has given it to them once more, under any date', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  // 9000 hours are 375 days. In those cases Ann's change is dated 8999 hours before Cat's word
  // that Mo is an Admin and must win all the same, which a comparison of dates alone would not
  // give.
  for (const [role, hoursAhead] of [
    [Reader, 0],
    [Reader, 9000],
    [None, 9000],
  ] as const) {
    const ann = await openPerson('Ann');
    const [mo, cat] = [newIdentity('Mo'), newIdentity('Cat')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const { signature: _, ...admin } = await addMember(group, mo, Admin);
    const store = await openGroupStore(ann, groupId);
    // `at` is the time of the decision and `signedAt` that of the signature. They are the same
    // unless told apart, as in the last call, which signs the old decision again a millisecond
    // later.
    const tell = async (by: Identity, member: Identity, signedAt: number, at = signedAt) => {
      const said = { signedAt, decision: { change: 0, at } };
      const word = signedMembership(groupId, by, member, Admin, said);
      await store.receive([membershipChange(word)], by.user);
    };
    hour++;
    await tell(mo, cat, Date.now());
    const saidAt = Date.now() + hoursAhead * HOUR_MS;
    await tell(cat, mo, saidAt);
    hour++;
    const members = GroupMembers(store.dataContext);
    await members.signAndSave({ ...admin, role, ...(role === None && OUT) });
    await tell(cat, mo, saidAt + 1, saidAt); // so that all that was said of him is judged again
    const roles = [mo, cat].map(({ userId }) => members.roleOf(userId));
    assert.deepEqual(await Promise.all(roles), [role, Admin], `${role}, ${hoursAhead} h`);
  }
});

test('whomever an Admin had removed stays out once that Admin has left, and they remove nobody any more', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  for (const [about, behindMs, hasNewKey, isBack] of [
    ['under a clock that is behind', 3 * HOUR_MS, false, false],
    ['while a Reader has come under their key', 0, false, false],
    ['with a new key, and is back as a Reader', 0, true, true],
  ] as const) {
    const ann = await openPerson('Ann');
    const mo = newIdentity('Mo');
    const [gus, hal, ivy] = [newIdentity('Gus'), newIdentity('Hal'), newIdentity('Ivy')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    const letIn = async (member: Identity, role: GroupMemberRole) => {
      hour++;
      await addMember(group, member, role);
    };
    for (const one of [gus, hal, ivy]) await letIn(one, Reader);
    if (isBack) await letIn(newIdentity('Ben'), Admin); // away, so nothing is settled yet
    await letIn(mo, Admin);
    // This comes about in the second case alone: another user id with the very keys of Mo and the
    // role of a Reader. The key by itself then no longer tells which member has signed.
    if (!isBack && !behindMs)
      await letIn(identityOf({ userId: newid(), name: 'Zed' }, mo.keys), Reader);
    const store = await openGroupStore(ann, groupId);
    const signer = hasNewKey ? rotated(mo) : mo;
    if (hasNewKey) await writeResolvedUserKey(store.dataContext, signer.user);
    const remove = async (member: Identity, changes: Partial<GroupMember> = {}) => {
      const word = signedMembership(groupId, signer, member, None, { ...OUT, ...changes });
      await store.receive([membershipChange(word)], ivy.user);
      await store.sync.settle();
    };
    // The gaps make room for the clock that is behind. With Mo let in at hour H, Gus is removed at
    // H + 4, and the farewell comes at H + 5 but is dated H + 2: before that removal, yet after Mo
    // came in.
    hour += 4;
    await remove(gus);
    hour += 1;
    // `signer` may have a new key while `mo` still holds the old one, so the farewell has to be
    // told which key it is for.
    await remove(mo, { publicKey: signer.keys.publicKey, signedAt: Date.now() - behindMs });
    const members = GroupMembers(store.dataContext);
    const { deleted: _, ...row } = (await members.findOne({ userId: mo.userId }))!;
    hour++;
    if (isBack) await members.signAndSave({ ...row, role: Reader });
    hour++;
    // By now Mo has left or is back as a Reader, so Hal must stay a Reader in all three cases,
    // while Gus, removed in time, stays out.
    await remove(hal);
    const roles = [mo, gus, hal].map(({ userId }) => members.roleOf(userId));
    assert.deepEqual(await Promise.all(roles), [isBack ? Reader : None, None, Reader], about);
  }
});

test('an Admin can remove another who has signed for them once more, but not the one who alone had let them in', async () => {
  const [ann, ben, mo] = [await openPerson('Ann'), await openPerson('Ben'), newIdentity('Mo')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await addMember(group, mo, Admin);
  await joinGroup(group, ben, Admin);
  const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
  await converge(a, b);
  // Signed once and judged three times, against what Ben's store knows at each step. Ben's role
  // first has the word of both Ann and Mo; then Ann takes it back; then Mo alone gives it again,
  // and removing Mo would end it.
  const removal = signedMembership(groupId, ben, mo, None, OUT);
  for (const [by, role, changes, isRefused] of [
    [mo, Admin, {}, false],
    [ann, None, OUT, false],
    [mo, Admin, {}, true],
  ] as const) {
    const word = signedMembership(groupId, by, ben, role, changes);
    await b.receive([membershipChange(word)], mo.user);
    assert.equal(await endsOwnRole(b.dataContext, removal), isRefused);
  }
});

test('after a week without the founder, the Admin who is there ends what a leaver goes on deciding, as far as their own word counts', async (t) => {
  const startedAt = Date.now();
  let hour = 0;
  t.mock.method(Date, 'now', () => startedAt + hour * HOUR_MS);
  const histories: [said: Said[], rolesLeft: GroupMemberRole[]][] = [
    [[], [Reader, Writer]],
    [[['mo', 'ben', Admin]], [Reader, Writer]],
    // Ben is no Admin any more, so it is left to the founder.
    [[['mo', 'ben', Writer]], [Reader, None]],
  ];
  for (const [said, rolesLeft] of histories) {
    const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
    const [mo, cat, dan, gus] = [
      newIdentity('Mo'),
      newIdentity('Cat'),
      newIdentity('Dan'),
      newIdentity('Gus'),
    ];
    const people: Partial<Record<Name, Identity>> = { ben, mo, cat, dan, gus };
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    for (const member of [dan, gus]) await addMember(group, member, Writer);
    for (const admin of [mo, cat]) {
      hour++;
      await addMember(group, admin, Admin);
    }
    hour++;
    await joinGroup(group, ben, Admin);
    const [a, b] = [await openGroupStore(ann, groupId), await openGroupStore(ben, groupId)];
    // This is the last that Ann's store hears. What follows is told to Ben's store alone, which
    // has to manage without the founder.
    await converge(a, b);
    const tell = async ([by, member, role, changes]: Said) => {
      hour++;
      const word = await wordBy(b, people[by]!, people[member]!, role, changes);
      await b.receive([word], dan.user);
      await b.sync.settle();
    };
    for (const word of said) await tell(word);
    await tell(['mo', 'dan', Reader]);
    await tell(['mo', 'mo', None, OUT]);
    hour += 8 * 24;
    noteReading(b.sync.store, dan.user, 0);
    await b.sync.settle();
    // The settling before this has signed what there was to sign. A further one must not write
    // again, or the log would grow with each run.
    const writtenAt = b.sync.store.log.latestAppliedAt();
    await b.sync.settle();
    assert.equal(b.sync.store.log.latestAppliedAt(), writtenAt, 'nothing is signed for ever');
    // Mo removes Gus after having left. In the first two histories Ben's store has put an end to
    // that, and Gus stays a Writer. In the third Mo had lowered Ben to Writer, so Ben's word could
    // not end it and Gus is out.
    await tell(['mo', 'gus', None, OUT]);
    const roles = [dan, gus].map(({ userId }) => GroupMembers(b.dataContext).roleOf(userId));
    assert.deepEqual(await Promise.all(roles), rolesLeft, JSON.stringify(said));
  }
});
