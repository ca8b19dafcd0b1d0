/*
 * Checks the rules for storing a user's profile, from the bare signing helpers up to saves in real
 * personal and group stores. Signed rows are built from test identities, saved through `Users`,
 * and then read back or expected to fail with an exact message. The row change guard is state
 * shared by the tests, so those that depend on its absence clear it first by calling the setter
 * without an argument.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newIdentity, openPerson, rotated } from '../../../test/support/people';
import { newid } from '../../util/ids';
import {
  anchorFields,
  hasSignedUserAnchors,
  isSelfSignedUser,
  signUserObject,
  verifyUserSignature,
} from './signing';
import { getMe, setUserRowChangeGuard, type User, Users, writeResolvedUserKey } from './users';

const anchors = [{ type: 'https' as const, url: 'https://example.org/keys' }];
const bob = newIdentity('Bob');
const unsigned = ({ signature: _signature, ...row }: User): User => row;
const signedBy = (signer: typeof bob, row: User) => signUserObject(row, signer.keys.secretKey);

test('anchors are signed apart from the profile', () => {
  const signed = signedBy(bob, { ...bob.user, anchors });
  assert.ok(isSelfSignedUser(signed) && hasSignedUserAnchors(signed));
  assert.deepEqual(anchorFields(signed), { anchors, anchorsSignature: signed.anchorsSignature });
  // The old `anchorsSignature` is still there but covers the former list, so only the anchors stop
  // verifying. The profile's own signature leaves them out.
  const stripped = { ...signed, anchors: [] };
  assert.ok(isSelfSignedUser(stripped) && !hasSignedUserAnchors(stripped));

  // An empty list is signed too, yet `anchorFields` returns nothing for it, so it never overlays
  // another row's anchors.
  const empty = signedBy(bob, stripped);
  assert.ok(hasSignedUserAnchors(empty));
  assert.deepEqual(anchorFields(empty), {});
});

test('only the user replaces their signed profile, and not with another identity', async (t) => {
  setUserRowChangeGuard();
  const users = Users((await openPerson()).personal);
  const other = newIdentity();
  await assert.rejects(users.save(signedBy(other, bob.user)), {
    message: 'User signature must be signed with their own public key',
  });
  // An unsigned row may be followed by a signed one with the same key, but not the other way
  // round.
  await users.save(unsigned(bob.user));
  await users.save(bob.user);

  const refusals: [User, string][] = [
    [unsigned(bob.user), 'Cannot overwrite a signed user record with an unsigned one'],
    [{ ...bob.user, name: 'Altered' }, 'Signature verification failed'],
    [signedBy(other, bob.user), 'User update must be signed by the user themselves'],
    [rotated(bob).user, 'Identity changes need the identity module'],
    [{ ...bob.user, anchors }, 'Identity changes need the identity module'],
  ];
  for (const [row, message] of refusals) await assert.rejects(users.save(row), { message });
  // The old key signs the new identity here, so the signer check passes and the changed public key
  // is what fails.
  assert.throws(() => verifyUserSignature(signedBy(bob, rotated(bob).user), bob.user), {
    message: 'Public key changes are not currently supported',
  });
  await assert.rejects(users.update(bob.user), /UsersTable forbids update/);
  // With `weakInsert` the stored row wins and is returned, where a plain save of an unsigned row
  // would throw.
  const placeholder = { ...unsigned(bob.user), name: '' };
  assert.deepEqual(await users.save(placeholder, { weakInsert: true }), bob.user);
  assert.deepEqual(await users.get(bob.userId), bob.user);

  await t.test('a guard may confirm a new key, which must still sign for itself', async () => {
    setUserRowChangeGuard(async (_, row) => ({ action: 'apply', row: { ...row, anchors } }));
    const next = rotated(bob);
    await assert.rejects(users.save(unsigned(next.user)), {
      message: 'A confirmed key change still has to be signed by the new key',
    });
    await users.save(next.user);
    assert.deepEqual(await users.get(bob.userId), { ...next.user, anchors });
    // The guard would otherwise outlive this subtest and confirm key changes in later ones.
    setUserRowChangeGuard();
  });
});

test('the own row is free of the rules in the personal store only, a resolved key anywhere', async () => {
  setUserRowChangeGuard();
  const ann = await openPerson('Ann');
  const group = ann.userContext.getDataContext(newid());
  await Users(group).save(ann.user);
  const next = unsigned(rotated(ann).user);
  await Users(ann.personal).save(next);
  await assert.rejects(Users(group).save(next), /Identity changes need the identity module/);
  await writeResolvedUserKey(group, next);
  assert.deepEqual(await Users(group).get(ann.userId), next);
  await assert.rejects(
    Users(ann.personal).delete(ann.userId),
    /Your own profile cannot be deleted/,
  );
});

test('a signed profile still verifies after the store has kept it', async () => {
  const ann = await openPerson('Ann', { isSingleton: true });
  // `source` stands for what a lookup adds to a user. A signature that covered it would fail once
  // the store had dropped it.
  const lookedUp = { ...ann.user, source: 'userDataContext', anchors };
  // The emoji takes two UTF-16 units, so 127 + 2 = 129 exceeds the limit of 128, and a cut at 128
  // would split it. It goes entirely, leaving 127.
  for (const [name, kept] of [
    ['x'.repeat(200), 'x'.repeat(128)],
    [`${'x'.repeat(127)}🙂`, 'x'.repeat(127)],
  ] as const) {
    await Users(ann.personal).signAndSave({ ...lookedUp, name });
    const me = await getMe();
    assert.equal(me.name, kept);
    assert.ok(isSelfSignedUser(me) && hasSignedUserAnchors(me));
  }
});
