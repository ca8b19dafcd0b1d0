/*
 * Plays out what becomes of an Admin's signatures once that Admin leaves or is removed: for the
 * members let in, the group's name and openness, and the chosen apps. Each case founds a group,
 * opens stores for several people and moves rows between them by hand, so which device knows what
 * at which moment is part of the setup. Two cases also sign rows directly with a person's keys and
 * hand them to a store without saving them first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { addSignatureToObject, signedByKey } from '../../../sdk/crypto/signatures';
import { authorityOf } from '../../../sdk/data/authority/authority';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { isPackageRowAdminSigned } from '../../../sdk/data/packages/approval';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { newid } from '../../../sdk/util/ids';
import { openGroupStore } from '../../../test/support/group-store';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
} from '../../../test/support/people';
import {
  converge,
  forgeChange,
  membershipChange,
  type SyncedStore,
} from '../../../test/support/synced-stores';

const { Admin, None, Owner, Writer } = GroupMemberRole;

test('whomever a leaver alone had let in stays as they are on every device, before and after another Admin comes', async () => {
  const people = await Promise.all(['Ann', 'Bob', 'Cat', 'Dan'].map((name) => openPerson(name)));
  const [ann, bob, cat, dan] = people as [Person, Person, Person, Person];
  const group = await foundGroup(ann, 'Team');
  const groupId = group.dataContextId;
  const a = await openGroupStore(ann, groupId);
  await joinGroup(group, bob, Admin);
  const b = await openGroupStore(bob, groupId);
  await converge(a, b);
  for (const [person, role] of [
    [cat, Admin],
    [dan, Writer],
  ] as const) {
    // Saved through Bob's context, so that the memberships of Cat and Dan rest on his signature
    // alone.
    await joinGroup(b.dataContext, person, role);
  }
  const [c, d] = [await openGroupStore(cat, groupId), await openGroupStore(dan, groupId)];
  const app = await Packages(b.dataContext).signAndSave(packageRow());
  // a takes no part here: Ann's device is to meet Cat's and Dan's only after Bob has gone.
  for (const store of [c, d, c]) await converge(b, store);

  await GroupMembers(b.dataContext).delete((await membershipOf(b.dataContext, bob.userId))!);
  for (const store of [c, d]) await store.pullFrom(b);
  const assertKept = async (...stores: SyncedStore[]) => {
    for (const { dataContext } of stores) {
      const roles = [bob, cat, dan].map(({ userId }) => GroupMembers(dataContext).roleOf(userId));
      assert.deepEqual(await Promise.all(roles), [None, Admin, Writer]);
      assert.ok(
        await isPackageRowAdminSigned(
          (await Packages(dataContext).get(app.packageId))!,
          dataContext,
        ),
      );
    }
  };
  await converge(c, d);
  await assertKept(c, d);
  const restsOnBob = async () =>
    signedByKey((await membershipOf(d.dataContext, dan.userId))!) === bob.keys.publicKey;
  // Cat is an Admin but owes that to Bob, so removeLeavers on her device finds his removal futile
  // and passes over it. Dan's row therefore still bears Bob's key, and his role counts all the
  // same.
  assert.equal(await restsOnBob(), true);
  // Ann was in the group before Bob, so her device can remove him and sign anew for those he let
  // in. The second time round gives c and d another meeting with a, which may have signed more
  // since.
  for (const store of [c, d, c, d]) {
    await a.meet(store, await store.sync.mayRead(a));
    await a.sync.settle();
    await store.meet(a, await a.sync.mayRead(store));
    await store.sync.settle();
  }
  await assertKept(a, c, d);
  assert.equal(await restsOnBob(), false, 'what Bob signs from now on counts for nothing');
});

test('nobody leaves with a higher role than they have, and lets people in by that or chooses apps', async () => {
  // Mo's real role, the role his farewell claims, and whether what he signed counts. As Writer or
  // None calling himself Admin, he gets neither Eve nor the app in. As Admin calling himself
  // Owner, his farewell does not take effect, so he still signs as Admin.
  for (const [role, leftAs, isLetIn] of [
    [Admin, Admin, true],
    [Admin, Owner, true], // then he has not left
    [Writer, Admin, false],
    [None, Admin, false],
  ] as const) {
    const [ann, cat] = [await openPerson('Ann'), await openPerson('Cat')];
    const [mo, eve] = [newIdentity('Mo'), newIdentity('Eve')];
    const group = await foundGroup(ann);
    const groupId = group.dataContextId;
    await joinGroup(group, cat, Writer);
    const letIn = await addMember(group, mo, Admin);
    if (role === None) await GroupMembers(group).delete(letIn);
    else if (role < Admin) await GroupMembers(group).signAndSave({ ...letIn, role });
    const [a, c] = [await openGroupStore(ann, groupId), await openGroupStore(cat, groupId)];
    await converge(a, c);
    // Keeps at - 1 later than the rows Ann has just signed for Mo, so that the grant is not older
    // than the role he signs it with.
    await delay(2);
    const at = Date.now();
    const left = { deleted: true, signedAt: at, decision: { change: 0, at, leftAs } };
    const farewell = signedMembership(groupId, mo, mo, None, left);
    const grant = signedMembership(groupId, mo, eve, Writer, { signedAt: at - 1 });
    // The app bears the same millisecond as the farewell, the grant one less. Where Mo leaves as
    // the Admin he is, both count, so the moment of leaving still belongs to his time in the
    // group.
    const unsigned = { ...packageRow(), signedContextId: groupId, signedAt: at };
    const app = addSignatureToObject(unsigned, mo.keys.secretKey);
    const choice = forgeChange({
      ...{ tableName: 'Packages', recordId: app.packageId, value: app, createdAt: at },
    });
    await c.receive([membershipChange(farewell), membershipChange(grant), choice], ann.user);
    await c.sync.settle();
    const about = `${role} leaves as ${leftAs}`;
    const expected = isLetIn ? Writer : None;
    assert.equal(await GroupMembers(c.dataContext).roleOf(eve.userId), expected, about);
    const stored = await Packages(c.dataContext).get(app.packageId);
    const isChosen = !!stored && (await isPackageRowAdminSigned(stored, c.dataContext));
    assert.equal(isChosen, isLetIn, about);
  }
});

test('an Admin gives nobody more than they have by calling it the role of a leaver, nor does whoever removes them', async () => {
  const [ann, cat] = [await openPerson('Ann'), await openPerson('Cat')];
  const [mo, eve, gus] = [newIdentity('Mo'), newIdentity('Eve'), newIdentity('Gus')];
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  await joinGroup(group, cat, Writer);
  const letIn = await addMember(group, mo, Admin);
  const [a, c] = [await openGroupStore(ann, groupId), await openGroupStore(cat, groupId)];
  await converge(a, c);
  const decision = { change: 0, at: Date.now() };
  const raised = signedMembership(groupId, mo, eve, Owner, {
    decision: { ...decision, leftAs: None },
  });
  // Ends an invite under Gus's id, yet carries Mo's own key and claims Owner. If leftAs were
  // believed here, that key would pass for an Owner's, and the row that raises Eve to Owner could
  // count.
  const endOfInvite = signedMembership(groupId, mo, gus, None, {
    ...{ deleted: true, publicKey: mo.keys.publicKey },
    decision: { ...decision, inviteId: newid(), leftAs: Owner },
  });
  await c.receive([raised, endOfInvite].map(membershipChange), ann.user);
  const { signersByKey } = await authorityOf(c.dataContext);
  assert.equal(signersByKey.get(mo.keys.publicKey)?.signerRole, Admin);

  // Lets Ann's device meet the store that took Mo's rows before it removes him, so that the
  // removal is tried with them at hand.
  await converge(a, c);
  await GroupMembers(group).delete(letIn);
  await converge(a, c);
  assert.equal(await GroupMembers(c.dataContext).roleOf(eve.userId), None);
});

test('a group stays closed to strangers, and keeps its name, when the Admin leaves who had seen to that', async () => {
  const [ann, bob, cat] = [
    await openPerson('Ann'),
    await openPerson('Bob'),
    await openPerson('Cat'),
  ];
  const group = await foundGroup(ann, 'Team');
  await joinGroup(group, bob, Admin);
  await joinGroup(group, cat, Writer);
  const [a, b, c] = [
    await openGroupStore(ann, group.dataContextId),
    await openGroupStore(bob, group.dataContextId),
    await openGroupStore(cat, group.dataContextId),
  ];
  const change = async ({ dataContext }: SyncedStore, changes: Partial<Group>) => {
    const groups = Groups(dataContext);
    const row = await groups.get(group.dataContextId);
    await delay(2); // nobody decides in the very millisecond in which another has
    await groups.signAndSave({ ...row!, ...changes });
    await converge(a, b, c);
  };
  const rowAt = async ({ dataContext }: SyncedStore) => {
    const { name, publicRole = None } = (await Groups(dataContext).get(group.dataContextId))!;
    return { name, publicRole };
  };

  await change(a, { publicRole: Writer });
  // Built on Ann's row, this replaces Team and Writer with Choir and None. Once Ann's row stands
  // again, keepGroupRow finds this version newer, and since None is not above Writer, it signs the
  // version as it was instead of passing it through opened.
  await change(b, { publicRole: None, name: 'Choir' });
  const own = (await membershipOf(b.dataContext, bob.userId))!;
  const farewell = { ...own, role: None, deleted: true };
  await GroupMembers(b.dataContext).signAndSave(farewell);
  await a.pullFrom(b);
  for (let round = 0; round < 2; round++) await converge(a, c);
  for (const store of [a, c]) {
    assert.deepEqual(await rowAt(store), { name: 'Choir', publicRole: None });
  }
});

test('an app stays as an Admin had chosen it, and goes on being updated, once that Admin is gone', async () => {
  const latest = { versionFollowRange: 'latest' } as const;
  const pinned = { versionFollowRange: 'pinned' } as const;
  for (const isRemoved of [false, true]) {
    const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
    const group = await foundGroup(ann, 'Team');
    await joinGroup(group, bob, Admin);
    const [a, b] = [
      await openGroupStore(ann, group.dataContextId),
      await openGroupStore(bob, group.dataContextId),
    ];
    const { packageId: ownId, packageVersionId } = await PackageVersions(b.dataContext).signAndSave(
      packageVersionRow({ versionTag: 'stable' }),
    );
    // Bob's choice comes last for each app and must outlast him. The first three could fall back
    // to Ann's if his signature stopped counting, the first from pinned to latest; the last has no
    // row of hers to fall back to.
    const apps: [packageId: string, anns: Partial<Package> | undefined, bobs: Partial<Package>][] =
      [
        [newid(), latest, pinned],
        [newid(), latest, { ...latest, disabled: true }],
        [newid(), { ...pinned, disabled: true }, latest],
        [ownId, undefined, { ...latest, activePackageVersionId: packageVersionId }],
      ];
    const save = async (
      { dataContext }: SyncedStore,
      packageId: string,
      choice: Partial<Package>,
    ) => {
      // Dropping disabled from the stored row lets a choice that doesn't name it switch the app
      // on: for the third app, Ann's disabled must not carry over into Bob's latest.
      const { disabled: _, ...row } =
        (await Packages(dataContext).get(packageId)) ?? packageRow({ packageId });
      await delay(2);
      await Packages(dataContext).signAndSave({ ...row, ...choice });
    };
    for (const [packageId, anns] of apps) if (anns) await save(a, packageId, anns);
    await converge(a, b);
    for (const [packageId, , bobs] of apps) await save(b, packageId, bobs);
    // Chosen by Bob, then deleted by Ann: keeping a former Admin's choices must not bring this one
    // back.
    const deletedId = newid();
    await save(b, deletedId, latest);
    await converge(a, b);
    await Packages(group).delete(deletedId);

    const at = isRemoved ? a : b;
    await GroupMembers(at.dataContext).delete((await membershipOf(at.dataContext, bob.userId))!);
    // Only a pulls, so Ann's device has to keep Bob's choices by itself, whether he left on b or
    // was removed on a.
    for (let round = 0; round < 2; round++) await a.pullFrom(b);
    for (const [packageId, , bobs] of apps) {
      const app = (await Packages(group).get(packageId))!;
      const chosen = ({ disabled, versionFollowRange }: Partial<Package>) => [
        disabled,
        versionFollowRange,
      ];
      assert.deepEqual(chosen(app), chosen(bobs));
      assert.ok(await isPackageRowAdminSigned(app, group));
    }
    assert.ok(await PackageVersions(group).get(packageVersionId));
    assert.equal(await Packages(group).get(deletedId), undefined);
  }
});
