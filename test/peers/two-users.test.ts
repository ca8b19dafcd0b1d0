/*
 * Runs complete devices in one process, each with its own stores and a SyncEngine that goes by the
 * real roles, and checks what passes between them. The usual path is to open devices, found and
 * join a group, link the engines with connectEngines and let changes travel on their own. For rows
 * that a device would not send by itself, offer builds the change, receive has the other store
 * pull it, and refusals reads back why it was held. What has to travel is awaited with eventually;
 * a plain assert follows where the device asked already has the effect.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { changesToBytes } from '../../orvel-device/sync/exchange/protocol';
import { groupAccessRules, localGroupAccess } from '../../orvel-device/sync/group-access';
import { SyncEngine } from '../../orvel-device/sync/sync-engine';
import type { DataContext } from '../../sdk/context/data-context';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { getUserRole } from '../../sdk/data/authority/authority';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { Packages } from '../../sdk/data/packages/packages';
import { Users } from '../../sdk/data/users/users';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import {
  openInviteEnvelope,
  sealInviteEnvelope,
  verifyInviteSender,
} from '../../sdk/group-approval/invite-envelope';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { evaluatePresentedKey } from '../../sdk/key-resolution/presented-key';
import type { Row } from '../../sdk/orm/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../support/anchors';
import { approveJoiner } from '../support/approve-joiner';
import { eventually } from '../support/eventually';
import { NOTES, type Note, notesMetaData } from '../support/notes-table';
import { packageRow } from '../support/package-rows';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  signAs,
  signedMembership,
  withSecretsOf,
} from '../support/people';
import { votesTable } from '../support/signed-table';
import {
  connectEngines,
  type EngineEnd,
  forgeChange,
  peerAnswering,
} from '../support/synced-stores';

const { None, Reader, Writer, Admin } = GroupMemberRole;
/**
 * The end of the refusal for a signature that matches no member's key. The table name goes in
 * front, which keeps the cases for Groups and GroupMembers apart.
 */
const UNCOUNTED = "signature doesn't verify against a counted member's key";

type Device = Person & EngineEnd;

/** A person's device as the host builds it: own stores, and an engine that goes by the real roles. */
async function openDevice(t: TestContext, who: Identity, now = Date.now): Promise<Device> {
  // The function looks person up when it is called, not here. It must not be called before
  // openPerson has resolved, because the const below has no value until then and reading it would
  // throw.
  const localUser = localGroupAccess(who.userId, () => person.userContext);
  const person: Person = await openPerson(who, {
    storeId: newid(),
    storeOptions: { localUser, now },
  });
  await person.userContext.syncUserAndGroupObjects(who.userId, who.keys);
  const engine = new SyncEngine(
    person.userContext,
    groupAccessRules(() => who.keys),
  );
  // The engine works on the person's stores, so it is disposed of before they are closed.
  t.after(async () => {
    await engine.dispose();
    person.close();
  });
  // The device id is new on each call. Opening the same identity twice therefore gives two devices
  // of one user, with the same keys and separate stores, as the laptop tests do.
  return { ...person, engine, deviceId: newid(), publicKey: who.keys.publicKey };
}

/** Ann has founded a group, and Bob has joined it from the share. They are not connected yet. */
async function annAndBob(t: TestContext, role: GroupMemberRole) {
  const ann = await openDevice(t, anchored(newIdentity('Ann'), anchorAt('ann')));
  const bob = await openDevice(t, anchored(newIdentity('Bob'), anchorAt('bob')));
  const atAnn = await foundGroup(ann);
  const atBob = await joinGroup(atAnn, bob, role);
  return { ann, bob, atAnn, atBob, groupId: atAnn.dataContextId };
}

function notes(group: DataContext) {
  return group.tableContainer.getTable<Note>(notesMetaData());
}

/**
 * Takes the stored row, changes the name alone and signs the result anew, so the group's row must
 * already be there. That row has the id of its store as its key.
 */
async function rename(group: DataContext, name: string) {
  return Groups(group).signAndSave({ ...(await Groups(group).get(group.dataContextId))!, name });
}

async function nameOf(group: DataContext) {
  return (await Groups(group).get(group.dataContextId))?.name;
}

/** A whole row, or without one a delete, as a device that skips its own checks would offer it. */
function offer(tableName: string, recordId: unknown, row?: Row) {
  // A signed row is offered under the date of its signature, since a change dated otherwise is
  // refused for that alone. Deletes and unsigned rows are dated a second ahead, so that they are
  // newer than what is stored and can't lose merely by age.
  const createdAt = Number(row?.signedAt ?? Date.now() + 1000);
  const op = row ? 'set' : 'delete';
  return forgeChange({ tableName, recordId: String(recordId), op, value: row, createdAt });
}

/**
 * Stands in for a peer that goes by the given identity but under a device id of its own. It hands
 * over all changes at once and says they run through 1; when asked again for what comes after 1 it
 * has nothing, and the pull can end.
 */
async function receive(at: Device, groupId: string, from: DeviceIdentity, changes: unknown[]) {
  const peer = peerAnswering({ ...from, deviceId: newid() }, async (_name, { after }) => ({
    changes: changesToBytes(after === 1 ? [] : changes),
    through: 1,
  }));
  await (await at.engine.store(groupId)).pull(peer);
}

/**
 * Gives the latest error of each change in the store's recovery queue. An empty list means that
 * nothing is held back.
 */
async function refusals(at: Device, groupId: string): Promise<string[]> {
  const entries = await (await at.engine.store(groupId)).store.recoveryQueue.list();
  return entries.map(({ failures }) => String(failures.at(-1)?.error));
}

/** The rows that decide who may do what, and how many changes the store offers to others. */
async function stateOf(at: Device, group: DataContext) {
  const tables = [
    Groups(group),
    GroupMembers(group),
    Users(group),
    Packages(group),
    votesTable(group),
  ];
  // Counting the changes that aren't superseded shows more than the rows do: a refused change must
  // not stay among those that the store would pass on, even if no table shows it.
  const { store } = await at.engine.store(group.dataContextId);
  return {
    rows: await Promise.all(tables.map((table) => table.list())),
    served: store.db.getSync('SELECT count(*) FROM ChangeTrackingV2 WHERE supersededAt IS NULL'),
  };
}

test('one founds a group, the other joins by approval, and their work passes both ways', async (t) => {
  const [ann, bob] = [
    await openDevice(t, newIdentity('Ann')),
    await openDevice(t, newIdentity('Bob')),
  ];
  const atAnn = await foundGroup(ann);
  const groupId = atAnn.dataContextId;
  // Written before Bob is a member, so finding it at his side later shows that a joiner is given
  // what was there before.
  const earlier = await notes(atAnn).save({ noteId: newid(), title: 'From before' });
  const [link] = connectEngines(ann, bob);
  await ann.engine.syncNow();
  // The link is up, but it shares no store as long as Bob isn't in the group. It isn't made again
  // after the approval, so the same link has to take the group up.
  assert.deepEqual(link.sharedStoreIds, []);

  // The approval goes the whole way of an invitation: Ann seals it for Bob, he opens it with his
  // secret key, the sender is verified, and then it is imported with Bob's secrets in place.
  const approval = await approveJoiner(ann.userContext, {
    groupId,
    role: Admin,
    joiner: bob.user,
    approverKeys: ann.keys,
    approverDeviceId: ann.deviceId,
  });
  const envelope = sealInviteEnvelope(approval, ann.keys, bob.user);
  const opened = openInviteEnvelope(envelope, {
    userId: bob.userId,
    secretKey: bob.keys.secretKey,
  });
  verifyInviteSender(opened);
  const { message } = opened;
  assert.ok(message.kind === 'group-approval');
  await withSecretsOf(bob, () => importGroupApproval(bob.userContext, message, bob.keys));

  const atBob = bob.userContext.getDataContext(groupId);
  await eventually(async () => assert.deepEqual(await notes(atBob).list(), [earlier]));
  await notes(atBob).save({ ...earlier, stars: 5 });
  await rename(atBob, 'Renamed by Bob');
  // Bob may add a member here because he was let in as an Admin.
  await addMember(atBob, newIdentity('Cat'), Reader);
  await Packages(atBob).signAndSave(packageRow({ activePackageVersionId: newid() }));
  await votesTable(atAnn).save({ voter: ann.userId, poll: 'lunch', note: 1, at: new Date() });
  await votesTable(atBob).save({ voter: bob.userId, poll: 'lunch', tags: [1, 'two'] });

  await eventually(async () => {
    assert.deepEqual(await stateOf(ann, atAnn), await stateOf(bob, atBob));
    assert.equal((await notes(atAnn).get(earlier.noteId))?.stars, 5);
  });
  // Two states can be equal and both lack something, so the expected name and the two votes are
  // checked by value as well.
  assert.deepEqual([await nameOf(atAnn), await votesTable(atAnn).count()], ['Renamed by Bob', 2]);
  assert.deepEqual([...(await refusals(ann, groupId)), ...(await refusals(bob, groupId))], []);
  await eventually(async () =>
    assert.deepEqual(await Users(ann.personal).get(bob.userId), bob.user),
  );
  // Each side opens the group's secret key with their own key, and both must arrive at the same
  // one.
  assert.equal(
    await readGroupSecretKey(bob.userContext, groupId, bob.keys.secretKey),
    await readGroupSecretKey(ann.userContext, groupId, ann.keys.secretKey),
  );
});

test('a forged, stale or over-reaching row is refused with its reason, and alters nothing', async (t) => {
  const { ann, bob, atAnn, groupId } = await annAndBob(t, Writer);
  const cat = newIdentity('Cat');
  const catAsAdmin = await addMember(atAnn, cat, Admin);
  const catAsReader = await addMember(atAnn, cat, Reader);
  const group = (await Groups(atAnn).get(groupId))!;
  const vote = await votesTable(atAnn).save({ voter: ann.userId, poll: 'lunch' });
  const { tableName: votes } = votesTable(atAnn);
  // The forged rows are dated a second ahead of the stored ones. With an older date they could be
  // overruled by age, and the check under test would not be what stops them.
  const signedAt = Date.now() + 1000;
  // Signs with Bob's real key. The signature itself is then in order, and the refusal has to come
  // from what a Writer may do or from who owns the row.
  const byBob = <T extends object>(row: T) =>
    addSignatureToObject({ ...row, signedAt }, bob.keys.secretKey);
  const member = (row: Row) => offer('GroupMembers', row.groupMemberId, row);
  const selection = packageRow({ signedContextId: groupId, activePackageVersionId: newid() });
  const setting = { persistentVarId: newid(), name: 'token', scope: 'user', value: { value: 1 } };

  // Each case is a batch of changes followed by the reasons expected for it. The first, for
  // example, changes the name and date of the group's row but keeps the old signature, which no
  // longer fits. The batch with the duplicate membership must yield two reasons, one for the
  // duplicate and one for the unsigned delete. The last case names no reason, as an outdated row
  // need not be reported; there the unchanged state is the whole check.
  const cases: [changes: ReturnType<typeof offer>[], ...reasons: string[]][] = [
    [[offer('Groups', groupId, { ...group, name: 'Forged', signedAt })], `Groups: ${UNCOUNTED}`],
    [
      [offer('Users', ann.userId, { ...ann.user, name: 'Forged' })],
      "Users: the profile isn't signed by its own key",
    ],
    [
      [offer('Users', cat.userId, newIdentity('Cat', cat.userId).user)],
      'Users: the group has let in this user with another key',
    ],
    [
      [member(signedMembership(groupId, bob, bob, Admin, { signedAt }))],
      `GroupMembers: ${bob.userId} (Writer) can't set this membership`,
    ],
    [
      // A forged duplicate must not make the delete of the real row look like tidying up.
      [
        member({ ...catAsReader, groupMemberId: newid(), signedAt }),
        offer('GroupMembers', catAsReader.groupMemberId),
      ],
      `GroupMembers: ${UNCOUNTED}`,
      'GroupMembers: memberships are removed by a signed delete',
    ],
    [
      [offer('Packages', selection.packageId, byBob(selection))],
      "Packages: only an Admin can change a package's settings or select a version",
    ],
    [
      [offer(votes, vote.voteId, byBob({ ...vote, weight: 9 }))],
      `${votes}: signed by ${bob.userId}, not by its owner ${ann.userId}`,
    ],
    [
      [offer('PersistentVars', setting.persistentVarId, setting)],
      'PersistentVars: personal and device settings do not belong in a group',
    ],
    // An old row under a new date, and the same under its own, which the newer one overrules.
    [
      [
        forgeChange({
          tableName: 'GroupMembers',
          recordId: catAsAdmin.groupMemberId,
          value: catAsAdmin,
          createdAt: signedAt + 1000,
        }),
      ],
      "GroupMembers: the change isn't dated like the row's signature",
    ],
    [[forgeChange({ ...member(catAsAdmin), value: catAsAdmin }, Date.now() + 1)]],
  ];
  // Taken once for all cases. None of them may alter anything, so each is measured against the
  // same state, and a change that slipped through would also fail the cases after it.
  const before = await stateOf(ann, atAnn);
  for (const [changes, ...reasons] of cases) {
    await receive(ann, groupId, bob, changes);
    // The queue can hold several entries, so a reason is looked for among all of them, and by its
    // ending, because the error text may have something in front.
    const given = await refusals(ann, groupId);
    for (const reason of reasons) {
      assert.ok(
        given.some((text) => text.endsWith(`Write not authorized: ${reason}`)),
        `${reason} among ${given}`,
      );
    }
    assert.deepEqual(await stateOf(ann, atAnn), before);
  }
});

test('rows that arrive before the grant that allows them are held, and count once it comes', async (t) => {
  const { ann, bob, atAnn, atBob, groupId } = await annAndBob(t, Reader);
  const [cat, dan] = [newIdentity('Cat'), newIdentity('Dan')];
  // The rows hang together in a chain: Dan's package needs the role that Cat's grant gives him,
  // and that grant needs Cat to be an Admin, which she isn't yet. So Bob has no package and two
  // held changes.
  const byDan = { ...packageRow(), signedContextId: groupId, signedAt: Date.now() };
  const grantByCat = signedMembership(groupId, cat, dan, Writer);
  await receive(bob, groupId, ann, [
    offer('Packages', byDan.packageId, addSignatureToObject(byDan, dan.keys.secretKey)),
    offer('GroupMembers', grantByCat.groupMemberId, grantByCat),
  ]);
  assert.deepEqual([await Packages(atBob).count(), (await refusals(bob, groupId)).length], [0, 2]);

  // This one grant completes the chain. Once it reaches Bob, both held rows must be tried again
  // and count, without being sent a second time.
  await addMember(atAnn, cat, Admin);
  connectEngines(ann, bob);
  // Signed rows count from anyone, so they reach Ann although Bob may only read.
  await eventually(async () => assert.ok(await Packages(atAnn).get(byDan.packageId)));
  assert.equal(await getUserRole(groupId, dan.userId, ann.userContext), Writer);
  assert.deepEqual(await refusals(bob, groupId), []);
});

test('a role decides who reads and writes, from the moment it changes', async (t) => {
  const { ann, bob, atAnn, atBob, groupId } = await annAndBob(t, Reader);
  const note = await notes(atAnn).save({ noteId: newid(), title: 'By Ann' });
  const [link] = connectEngines(ann, bob);
  await eventually(async () => assert.deepEqual(await notes(atBob).list(), [note]));
  const edited = { ...note, title: 'By Bob' };
  // Bob's own device already refuses the write. The same row is then offered to Ann directly, to
  // show that she doesn't rely on his check.
  await assert.rejects(notes(atBob).save(edited), {
    message: `Write not authorized: ${NOTES}: ${bob.userId} isn't a Writer in the group`,
  });
  await receive(ann, groupId, bob, [offer(NOTES, note.noteId, edited)]);
  assert.deepEqual(await notes(atAnn).list(), [note]);

  await addMember(atAnn, bob, Writer);
  // Tried repeatedly, because the save is refused until the new role has arrived at Bob's device.
  await eventually(() => notes(atBob).save(edited));
  await eventually(async () => assert.deepEqual(await notes(atAnn).list(), [edited]));

  const list = (store: string) => ({ store, after: 0, limit: 1, idsOnly: true });
  // While Bob is a Writer this request must succeed. Without that, the refusals below could have
  // some other cause than the role or the key.
  await link.answer('sync.list', list(groupId));
  // Has Bob's user id but keys of its own, so it must not be given what Bob is given.
  const [impostor] = connectEngines(ann, await openDevice(t, newIdentity('Bob', bob.userId)));
  await assert.rejects(impostor.answer('sync.list', list(groupId)), /not shared with you/);
  await assert.rejects(link.answer('sync.list', list(ann.userId)), /not shared with you/);
  await addMember(atAnn, bob, None);
  // Checked at once, without waiting: the role was taken away on the device that answers.
  await assert.rejects(link.answer('sync.list', list(groupId)), /not shared with you/);
});

test("a user's second device finds the group, and is a member at once", async (t) => {
  const { ann, bob, atAnn, groupId } = await annAndBob(t, Admin);
  const note = await notes(atAnn).save({ noteId: newid(), title: 'By Ann' });
  const laptop = await openDevice(t, bob);
  connectEngines(ann, bob);
  // The laptop is linked to Bob's first device and not to Ann, so the new name below reaches her
  // by way of that device.
  connectEngines(bob, laptop);
  await eventually(() => assert.deepEqual(laptop.userContext.groupIds(), [groupId]));
  const atLaptop = laptop.userContext.getDataContext(groupId);
  await eventually(async () => assert.deepEqual(await notes(atLaptop).list(), [note]));
  await eventually(() => rename(atLaptop, 'From the laptop'));
  await eventually(async () => assert.equal(await nameOf(atAnn), 'From the laptop'));
});

test("a Reader's second device has all that the first has, though no Writer is there", async (t) => {
  const { ann, bob, atAnn, atBob, groupId } = await annAndBob(t, Reader);
  const note = await notes(atAnn).save({ noteId: newid(), title: 'By Ann' });
  const links = connectEngines(ann, bob);
  await eventually(async () => assert.deepEqual(await notes(atBob).list(), [note]));
  // With Ann cut off, the laptop can get the note from Bob's first device alone. It has to accept
  // it there although Bob may not write in the group.
  for (const link of links) link.dispose();
  const laptop = await openDevice(t, bob);
  connectEngines(bob, laptop);
  await eventually(async () =>
    assert.deepEqual(await notes(laptop.userContext.getDataContext(groupId)).list(), [note]),
  );
});

// Both sides are tried, because Ann's key founded the group while Bob's was let in by it. Both are
// Admins, so each may rename the group after the rotation.
for (const who of ['Bob', 'Ann'] as const) {
  test(`${who} keeps their role across a key rotation that their anchors confirm`, async (t) => {
    const { ann, bob, atAnn, atBob, groupId } = await annAndBob(t, Admin);
    const [rotating, other, here, there] =
      who === 'Bob' ? [bob, ann, atBob, atAnn] : [ann, bob, atAnn, atBob];
    const next = rotated(rotating);
    const { publicKey } = next.keys;
    // The fetcher is set for the whole process. Its removal is arranged before it is set, so it
    // doesn't reach later tests even if this one fails.
    t.after(() => setAnchorFetcher(undefined));
    setAnchorFetcher(async () => listing(next));
    signAs(next);
    await rotating.userContext.syncUserAndGroupObjects(next.userId, next.keys, next.user);
    // Signs again what rests on the old key, before anything is written under the new one. The old
    // key no longer carries a role at the end, so what depends on it would lose its ground.
    await Groups(here).resignAuthority({ signedByKey: rotating.publicKey });
    await rename(here, 'Under the new key');

    // The handshake puts the key on the other's personal row, and leaves that unsigned.
    await Users(other.personal).save({ ...rotating.user });
    const presented = { presentedKey: publicKey, presentedBoxKey: next.keys.publicBoxKey };
    await evaluatePresentedKey({ dataContext: other.personal, userId: next.userId, ...presented });
    // The device object still has the public key from before the rotation, so the new one is put
    // in its place for the link.
    connectEngines(other, { ...rotating, publicKey });
    await eventually(async () => assert.equal(await nameOf(there), 'Under the new key'));
    // Asks for the role under the old key expressly. The user keeps the role, but the replaced key
    // must have none.
    const roleOfOldKey = getUserRole(groupId, next.userId, other.userContext, rotating.publicKey);
    assert.equal(await roleOfOldKey, None);
    await eventually(() => rename(there, 'And back'));
    await eventually(async () => assert.equal(await nameOf(here), 'And back'));
  });
}

test('a row signed under a clock far ahead is signed again, and then accepted', async (t) => {
  let aheadMs = 0;
  // The clock reads aheadMs on each call, so the assignments below move it while the device is
  // running.
  const ann = await openDevice(t, newIdentity('Ann'), () => Date.now() + aheadMs);
  const bob = await openDevice(t, newIdentity('Bob'));
  const atAnn = await foundGroup(ann);
  const atBob = await joinGroup(atAnn, bob, Reader);
  // Set after the group is founded and joined, so that the rename is what carries tomorrow's date.
  aheadMs = 86_400_000;
  const early = await rename(atAnn, 'From tomorrow');
  // Makes sure the row did get a date ahead, or the test would prove nothing. Half of the day, 12
  // hours, leaves ample room for the time that passes in between.
  assert.ok(early.signedAt! > Date.now() + aheadMs / 2);
  aheadMs = 0;
  connectEngines(ann, bob);
  await eventually(async () => assert.equal(await nameOf(atBob), 'From tomorrow'));
});
