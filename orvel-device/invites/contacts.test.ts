/*
 * Puts presented keys against what the user's own store and their groups have on record, and
 * checks which are taken and with which message the others are refused. People are created in the
 * test, and a stubbed anchor fetcher decides which key the anchors list. That fetcher and the
 * recovery delay are process-wide, so the tests that set them undo this when they end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { acceptRecovery } from '../../sdk/key-resolution/accept-recovery';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { approveJoiner } from '../../test/support/approve-joiner';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { assertKeyOnRecord } from './contacts';

test('an invite from somebody who has recovered their account leads to accepting their new key', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { personal } = await openPerson('Ann');
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  await Users(personal).save({ ...bob.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, personal);
  // The same user id and anchor with new keys. It is a fresh identity and not a rotated one, so
  // only the anchor speaks for the new key.
  const recovered = anchored(newIdentity('Bob', bob.userId), anchorAt('bob'));
  t.after(() => setAnchorFetcher(undefined));
  setAnchorFetcher(async () => listing(recovered));
  const { userId, keys } = recovered;
  const invite = { userId, publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey };
  await assert.rejects(assertKeyOnRecord(personal, invite), /Identity → Account/);

  // The same anchor now answers with a veto, so another unknown key for Bob is refused outright
  // instead of being offered for acceptance.
  setAnchorFetcher(async () => ({ outcome: 'veto' }));
  const thief = newIdentity('Bob', bob.userId).keys;
  const forged = { userId, publicKey: thief.publicKey, publicBoxKey: thief.publicBoxKey };
  await assert.rejects(assertKeyOnRecord(personal, forged), /another key than the one on record/);
});

test('who greeted first under the id of a member neither passes for them nor bars their way back', async (t) => {
  t.mock.method(console, 'warn', () => {});
  t.after(() => setAnchorFetcher(undefined));
  const ann = await openPerson('Ann');
  const group = await foundGroup(ann);
  const bob = anchored(newIdentity('Bob'), anchorAt('bob'));
  const impostor = newIdentity('Bob', bob.userId);
  // Without the signature this is a bare greeting: Bob's id with the impostor's key, stored in
  // Ann's own records before the real Bob returns.
  const { signature: _, ...greeting } = impostor.user;
  await Users(ann.personal).save(greeting);
  // Bob's membership is written and deleted again, so he comes back as a former member.
  await GroupMembers(group).delete(await addMember(group, bob, GroupMemberRole.Reader));

  const recovered = anchored(newIdentity('Bob', bob.userId), anchorAt('bob'));
  setAnchorFetcher(async () => listing(recovered));
  const { userId, publicKey, publicBoxKey } = recovered.user;
  const request = {
    groupId: group.dataContextId,
    role: GroupMemberRole.Reader,
    joiner: { userId, publicKey, publicBoxKey },
    approverKeys: ann.keys,
    approverDeviceId: newid(),
  };
  const approve = (joiner = request.joiner) =>
    withSecretsOf(ann, () => approveJoiner(ann.userContext, { ...request, joiner }));
  // The order matters. The impostor's key fails although it is the one in Ann's store. Bob's
  // recovered key is also held back at first, and the same request succeeds only after Ann has
  // accepted the recovery.
  await assert.rejects(approve({ userId, ...impostor.keys }), /not confirmed by the anchors/);
  await assert.rejects(approve(), /Identity → Account/);
  await acceptRecovery(ann.personal, userId, publicKey);
  assert.equal((await approve()).membership.publicKey, publicKey);
});

test('a group that has a grant without its profile vouches for a later key by the anchors that the granted key has signed', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  process.env.ORVEL_RECOVERY_DELAY_MS = '0';
  t.after(() => delete process.env.ORVEL_RECOVERY_DELAY_MS);
  const first = newIdentity('Bob');
  // All three share the first identity's user id but have keys of their own. The second and third
  // name the same anchor, the thief another one.
  const [second, third, thief] = ['bob', 'bob', 'thief'].map((place) =>
    anchored(newIdentity('Bob', first.userId), anchorAt(place)),
  ) as [Identity, Identity, Identity];
  const thiefsAnchor = JSON.stringify(anchorAt('thief'));
  // Each anchor lists its own side: the thief's lists the thief's key, and any other lists the
  // third key.
  setAnchorFetcher(async (anchor) =>
    listing(JSON.stringify(anchor) === thiefsAnchor ? thief : third, 0),
  );

  // Builds a group whose stored profile has the first key while Ann's signed grant names the
  // second, so the granted key has no profile there. `own` is what Ann's personal store holds for
  // Bob.
  async function isTaken(presented: Identity, { user: own }: Identity): Promise<boolean> {
    const ann = await openPerson('Ann');
    const group = await foundGroup(ann);
    await Users(group).save({ ...first.user });
    const grant = signedMembership(group.dataContextId, ann, second, GroupMemberRole.Admin);
    await GroupMembers(group).save(grant);
    await Users(ann.personal).save({ ...own });
    const { userId, keys } = presented;
    // When the invite comes, and when it is accepted.
    for (const _moment of [1, 2]) await assertKeyOnRecord(ann.personal, { userId, ...keys });
    return true;
  }
  // The second key's signed anchors list the third, so it is taken. The thief's key matches Ann's
  // personal row and is listed by its own anchor, yet the grant in the group speaks against it.
  assert.ok(await isTaken(third, second));
  await assert.rejects(isTaken(thief, thief), /another key than the one on record/);
});

test('a key that contradicts a group is told with the name of that group, also before its own row has come', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const group = await foundGroup(ann, 'Choir');
  const row = await Groups(ann.personal).get(group.dataContextId);
  // Bob gets the group's row and Ann's profile inside the group, but no row for Ann in his
  // personal store. The contradiction can therefore come only from the group, whose name the
  // message must give.
  await Groups(bob.personal).save({ ...row! });
  await Users(bob.userContext.getDataContext(group.dataContextId)).save({ ...ann.user });
  const { userId, keys } = newIdentity('Ann', ann.userId);
  await assert.rejects(
    assertKeyOnRecord(bob.personal, { userId, ...keys }),
    /in your group "Choir"/,
  );
});

test('an invite under a key that its maker has replaced since is refused, and may be a thief', async () => {
  const { personal } = await openPerson('Ann');
  const bob = newIdentity('Bob');
  // The record holds the key after the rotation, and the invite below presents the one before it.
  // The check gets that old key directly; for a link, presentIdentityOf would first have looked
  // for the present one.
  await Users(personal).save({ ...rotated(bob).user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, personal);
  const { userId, keys } = bob;
  await assert.rejects(assertKeyOnRecord(personal, { userId, ...keys }), /do not use that key now/);
});
