/*
 * Checks whose answer an invite row accepts once keys have changed, and that distrust of a contact
 * outlasts their being added again. `rowAbout` stores an incoming contact invite and returns a
 * function that reads it later, so that a test can bring in new keys between the two. The last
 * test uses no invite, but two personal stores of one user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMembers } from '../../sdk/data/groups/members';
import { getUserTrustLevel, setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import {
  addMember,
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
} from '../../test/support/people';
import { converge, SyncedStore } from '../../test/support/synced-stores';
import { addContact } from './contacts';
import { InviteRows, inviteIdOf, isFrom } from './invite-rows';

const identityOf = ({ userId, keys: { publicKey, publicBoxKey } }: Identity) => {
  return { userId, publicKey, publicBoxKey };
};

async function rowAbout(counterpart: Identity, { userContext }: Person) {
  const rows = new InviteRows(userContext);
  const nonce = newInviteNonce();
  const inviteId = inviteIdOf.issued(nonce);
  const about = { inviteId, nonce, counterpart: identityOf(counterpart), epoch: 0 };
  const expiresAt = new Date(Date.now() + 60_000);
  await rows.add({ ...about, direction: 'in', type: 'contact', mode: 'contact', expiresAt });
  // `pending` looks up the counterpart's present key at each call, while the saved row keeps the
  // one it was written with.
  return () => rows.pending(inviteId);
}

test('an invite counts under the key that has replaced the one in its row, though no anchor can be asked', async () => {
  const ann = await openPerson('Ann');
  const bob = newIdentity('Bob');
  // Replaced twice, so the key in the row is two steps behind the one that must count.
  const next = rotated(rotated(bob));
  const read = await rowAbout(bob, ann);
  await Users(ann.personal).save({ ...next.user });
  await setUserTrustLevel(bob.userId, TrustLevel.Known, ann.personal);
  const row = await read();
  const isBob = (sender: Identity) => isFrom(row, identityOf(sender));
  assert.equal(isBob(next), true);
  // Neither the replaced key counts any longer, nor fresh keys under Bob's user id.
  for (const other of [bob, newIdentity('Bob', bob.userId)]) {
    assert.equal(isBob(other), false);
  }
});

test('a thief who lets a key of their own into a group of theirs gets no answer that is meant for its owner', async () => {
  const ann = await openPerson('Ann');
  const bob = newIdentity('Bob');
  const read = await rowAbout(bob, ann);
  for (const name of ['Thief', 'Carol']) {
    const group = await foundGroup(await openPerson(name));
    // Here the new key reaches Ann through groups that others founded, not through her own
    // contacts as in the test above. Even two such groups must not displace the key in the row.
    const membership = await addMember(group, rotated(bob), GroupMemberRole.Reader);
    const joined = await joinGroup(group, ann, GroupMemberRole.Reader);
    await GroupMembers(joined).save({ ...membership });
  }
  assert.equal((await read()).counterpart?.publicKey, bob.keys.publicKey);
});

test('whoever is added again on a new device stays as far trusted as the other devices know', async () => {
  const [userId, bob] = [newid(), newIdentity('Bob')];
  const laptop = await SyncedStore.open({ userId, groupId: null });
  const phone = await SyncedStore.open({ userId, groupId: null });
  await addContact(laptop.dataContext, identityOf(bob));
  await setUserTrustLevel(bob.userId, TrustLevel.Untrusted, laptop.dataContext);
  // The phone has not yet heard of the laptop's Untrusted, and writes later. If the later write
  // simply won, the distrust could be lost on both devices.
  await addContact(phone.dataContext, identityOf(bob));
  await converge(laptop, phone);
  for (const { dataContext } of [laptop, phone]) {
    assert.equal(await getUserTrustLevel(dataContext, bob.userId), TrustLevel.Untrusted);
  }
});
