/*
 * Checks what a member's own device learns once their role in a group has ended and no other
 * device serves it the group any more. Each store stands for one person's device, and changes move
 * between stores only when a test converges them, pulls, or asks for the end of a role. So the
 * order of those calls decides who has heard of what. Most cases start from the same chain of
 * grants, break it at one link, bring the news to Ann's store, and let the device that lost its
 * role ask there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../../sdk/context/data-context';
import type { NotifyInput } from '../../../sdk/contracts/system/notifications-shape';
import type { DeviceIdentity } from '../../../sdk/data/devices/device-records';
import { Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers, membershipFilter } from '../../../sdk/data/groups/members';
import { Users } from '../../../sdk/data/users/users';
import { setAnchorFetcher } from '../../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { anchorAt, anchored } from '../../../test/support/anchors';
import { eventually } from '../../../test/support/eventually';
import { openGroupStore } from '../../../test/support/group-store';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
} from '../../../test/support/people';
import { changesOf, converge, type SyncedStore } from '../../../test/support/synced-stores';
import { announceMembershipNews } from '../../invites/membership-news';

const { None, Reader, Writer, Admin } = GroupMemberRole;

/**
 * Ann has founded the group and made Cleo an Admin, who made Ben one, who has let in Dan. Cleo has yet
 * to hear of Dan.
 */
async function groupOnBensWord() {
  const [ann, cleo] = [await openPerson('Ann'), await openPerson('Cleo')];
  const ben = await openPerson(anchored(newIdentity('Ben'), anchorAt('ben')));
  const dan = await openPerson('Dan');
  const group = await foundGroup(ann, 'Team');
  const open = (person: Person) => openGroupStore(person, group.dataContextId);
  const a = await open(ann);
  // The granter must already hold the role of Admin in their own store, so the calls below have to
  // follow the chain from Ann downwards.
  const admit = async (granter: SyncedStore, person: Person, role: GroupMemberRole) => {
    await joinGroup(granter.dataContext, person, role);
    const store = await open(person);
    // Only Ann, the granter and the newcomer converge. When Ben lets in Dan, Cleo's store is left
    // out, and that is why Cleo has not heard of Dan.
    await converge(a, granter, store);
    return store;
  };
  const c = await admit(a, cleo, Admin);
  const b = await admit(c, ben, Admin);
  const d = await admit(b, dan, Writer);
  return { ann, ben, cleo, dan, a, b, c, d };
}

type Group = Awaited<ReturnType<typeof groupOnBensWord>>;

/**
 * The store passed in decides who makes the change. It must already hold the member's row, since
 * the new row is the stored one with another role.
 */
async function setRole(group: DataContext, { userId }: Person, role: GroupMemberRole) {
  const members = GroupMembers(group);
  const stored = await members.findOne(membershipFilter({ groupId: group.dataContextId, userId }));
  // For any role but None this is false, and spreading false adds nothing, so the row is kept and
  // only its role changes.
  const removal = role === None && { deleted: true };
  await members.signAndSave({ ...stored!, role, ...removal });
}

/** Dan's device hears of none of it: nobody lets it read the group any more. */
const waysToLoseARole: Record<string, (group: Group) => Promise<unknown>> = {
  'they are removed': ({ a, dan }) => setRole(a.dataContext, dan, None),
  'an Admin whom they have not heard of removes them': async ({ a, dan }) => {
    const eve = await openPerson('Eve');
    const eves = await joinGroup(a.dataContext, eve, Admin);
    const e = await openGroupStore(eve, eves.dataContextId);
    // Dan's store takes no part here or below, so it knows neither Eve nor the removal that Eve
    // signs.
    await converge(a, e);
    await setRole(e.dataContext, dan, None);
    await converge(a, e);
  },
  'whoever let them in is demoted by somebody who had yet to hear of them': ({ c, ben }) =>
    setRole(c.dataContext, ben, Reader),
};

for (const [way, lose] of Object.entries(waysToLoseARole)) {
  test(`a member is told once that their role is gone when ${way}`, async (t) => {
    // The fetcher is shared by the whole process, so it is cleared even if an assertion fails.
    t.after(() => setAnchorFetcher(undefined));
    const group = await groupOnBensWord();
    const { a, b, c, d, dan } = group;
    const notify = t.mock.fn(async (_input: NotifyInput) => 1);
    const stop = announceMembershipNews(dan.userContext, { notify, retract: async () => 0 });
    await lose(group);
    // Added after the loss, so that the last assertion can show that Dan's store received nothing
    // else from the group.
    await addMember(a.dataContext, newIdentity('Bystander'), Reader);
    for (const other of [b, c]) await a.pullFrom(other);
    await a.sync.fetchLostGrants(d.asPeerOf(a)); // their own copy says that they are in
    assert.equal(await a.sync.mayRead(d), false);
    // Dan's copy must still show the old role here, or the notice below would not come from what
    // is fetched next.
    assert.equal(await GroupMembers(d.dataContext).roleOf(dan.userId), Writer);

    // The second round brings the same answer again, which must not lead to a different notice.
    for (let round = 0; round < 2; round++) await d.sync.fetchEndOfOwnRole(a.asPeerOf(d));
    await d.sync.settle();
    await eventually(async () =>
      assert.equal(await GroupMembers(d.dataContext).roleOf(dan.userId), None),
    );
    await stop();
    assert.ok(notify.mock.callCount() > 0);
    // The program may have been killed before it told of it.
    const told = notify.mock.callCount();
    // The trailing call stops the new announcer as soon as it has started. It may tell again only
    // if a row of Dan's membership is still stored.
    await announceMembershipNews(dan.userContext, { notify, retract: async () => 0 })();
    const isRowLeft = (await GroupMembers(d.dataContext).count({ userId: dan.userId })) > 0;
    assert.equal(notify.mock.callCount() > told, isRowLeft);
    const titles = notify.mock.calls.map(({ arguments: [{ key, title }] }) => `${key} ${title}`);
    // Repeated calls are allowed as long as key and title stay the same, so distinct pairs are
    // counted, not calls.
    assert.equal(new Set(titles).size, 1, titles.join());
    assert.match(titles[0]!, /You are no longer a member of Team$/);
    assert.equal(await Users(d.dataContext).count({ name: 'Bystander' }), 0);
  });
}

test('a removed Admin keeps out whom they had removed', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const { a, b, c, ben } = await groupOnBensWord();
  const eve = await openPerson('Eve');
  const e = await openGroupStore(eve, (await joinGroup(a.dataContext, eve, Writer)).dataContextId);
  // Ben needs Eve's row in their own store before they can remove Eve.
  await converge(a, b, c);
  await setRole(b.dataContext, eve, None); // her device is away, and hears nothing of it
  // The removal spreads while Ben is still an Admin. Only then does Cleo remove Ben.
  await converge(a, b, c);
  await setRole(c.dataContext, ben, None);
  await a.pullFrom(c);

  await b.sync.fetchEndOfOwnRole(a.asPeerOf(b));
  await b.sync.settle();
  assert.equal(await GroupMembers(b.dataContext).roleOf(ben.userId), None);
  // Ben's store must go on honouring the removal that Ben signed, although Ben's own role is now
  // None.
  assert.equal(await b.sync.mayRead(e), false);
});

test("a member's new device takes a group that it has half read for no loss of their role", async (t) => {
  const { a, d, dan } = await groupOnBensWord();
  const { userId, keys, user } = dan;
  // The same user and keys with a store of its own make this a second device of Dan's, which
  // starts without the group's data.
  const phone = await openPerson({ userId, keys, user }, { storeId: newid() });
  const groupId = a.dataContext.dataContextId;
  await Groups(phone.personal).save((await Groups(dan.personal).get(groupId))!);
  const p = await openGroupStore(phone, groupId);
  const notify = t.mock.fn(async (_input: NotifyInput) => 1);
  const stop = announceMembershipNews(phone.userContext, { notify, retract: async () => 0 });
  // Each list request is cut to one change, so the announcer runs through every half-read state,
  // such as Dan's row without the grants behind it.
  await p.pullFrom(d, (name, request, pass) =>
    pass(name === 'sync.list' ? { ...request, limit: 1 } : request),
  );
  await stop();
  // Without this, a pull that brought nothing would also pass the check for no notices.
  assert.equal(await GroupMembers(p.dataContext).roleOf(userId), Writer);
  assert.equal(notify.mock.callCount(), 0);
});

test('whoever has lost their role reads what ended it, and nothing else', async () => {
  const { a, b, c, d, ben, dan, cleo, ann } = await groupOnBensWord();
  const bystander = await addMember(a.dataContext, newIdentity('Bystander'), Reader);
  const own = (await GroupMembers(d.dataContext).findOne({ userId: dan.userId }))!;
  // The request goes straight to Ann's answering side. Only the caller's identity is swapped, so a
  // refusal can be due to nothing but who asks and for what.
  const ask = (caller: DeviceIdentity, recordId: string, tableName = 'GroupMembers') =>
    a.sync.answer({ ...a.asPeerOf(d), ...identityOf(caller) }, 'sync.record', {
      store: a.dataContext.dataContextId,
      tableName,
      recordId,
    });
  await setRole(c.dataContext, ben, Reader); // without having heard of Dan
  for (const other of [b, c]) await a.pullFrom(other);

  const served = changesOf(Object(await ask(d, own.groupMemberId)));
  const userIds = served.map(({ value }) => JSON.parse(value!).userId);
  // Dan's role hung on Ben's, Ben's on Cleo's and Cleo's on Ann's, so all four rows are needed to
  // prove its end. The bystander's row must not be among them.
  assert.deepEqual(new Set(userIds), new Set([dan, ben, cleo, ann].map(({ userId }) => userId)));
  assert.deepEqual(new Set(served.map(({ tableName }) => tableName)), new Set(['GroupMembers']));

  // The impostor has Dan's user and device ids but another key. The stranger differs in the user
  // id as well.
  const impostor = { ...identityOf(d), publicKey: newIdentity().keys.publicKey };
  const stranger = { ...impostor, userId: newIdentity().userId };
  // The first three come from Dan but ask for other records, even their own profile. The last two
  // ask for the right record under a false identity.
  const attempts = [
    ask(d, bystander.groupMemberId),
    ask(d, dan.userId, 'Users'),
    ask(d, a.dataContext.dataContextId, 'Groups'),
    ask(impostor, own.groupMemberId),
    ask(stranger, own.groupMemberId),
  ];
  for (const attempt of attempts) await assert.rejects(attempt, /not shared with you/);
});

/**
 * Picks just these fields, because callers pass whole stores, whose other members would otherwise
 * overwrite those of the peer they are spread into.
 */
function identityOf({ deviceId, userId, publicKey }: DeviceIdentity): DeviceIdentity {
  return { deviceId, userId, publicKey };
}
