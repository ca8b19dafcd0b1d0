/*
 * Checks which secret keys refuseForeignKey lets in for a stored profile, and what its error says
 * of the store. The first test runs through combinations of stored profile, presented key and
 * anchor answer, then tries a staged key from a credential store. The second puts one row at a
 * time into a fresh store, presents a foreign key and reads `isStoreUnused` from the refusal. Both
 * replace the anchor fetcher, which is shared state, and reset it when they end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { hashValue } from '../../sdk/crypto/hashes';
import { fileHashOf } from '../../sdk/data/files/file-hash';
import { Files } from '../../sdk/data/files/files-table';
import { Notifications } from '../../sdk/data/notifications/notifications';
import { Packages } from '../../sdk/data/packages/packages';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { noteUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { type AnchorOutcome, setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { UNASKED } from '../../sdk/orm/unasked';
import { orvelCorePackageId } from '../../sdk/system/ids';
import { TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { packageRow } from '../../test/support/package-rows';
import { newIdentity, openPerson, rotated } from '../../test/support/people';
import { refuseForeignKey } from './refuse-foreign-key';

test('only a key that the profile or the anchors know signs in, also on a computer that is off the network', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  const ann = newIdentity('Ann');
  const withAnchor = anchored(ann, anchorAt('ann'));
  const newer = rotated(withAnchor);
  const recovered = newIdentity('Ann', ann.userId);
  const silent: AnchorOutcome = { outcome: 'abstain' };
  // A key that the profile does not hold needs the anchors to list it: `newer` is refused while
  // they abstain, though it comes from a rotation, and passes once they list it. `recovered` is a
  // separate key under the same user ID, and there too the listing decides.
  const cases = [
    { profile: ann, key: ann, anchor: silent, isRefused: false },
    { profile: ann, key: newer, anchor: silent, isRefused: true },
    { profile: withAnchor, key: newer, anchor: silent, isRefused: true },
    { profile: withAnchor, key: newer, anchor: listing(newer), isRefused: false },
    { profile: withAnchor, key: recovered, anchor: listing(recovered), isRefused: false },
    { profile: withAnchor, key: recovered, anchor: listing(withAnchor), isRefused: true },
  ];
  for (const [index, { profile, key, anchor, isRefused }] of cases.entries()) {
    setAnchorFetcher(async () => anchor);
    // Each case gets a store of its own, so that none meets the profile an earlier one stored
    // under the same user ID.
    const person = await openPerson(profile, { storeId: `${ann.userId}${index}` });
    const signIn = refuseForeignKey({ ...person, keys: key.keys });
    await (isRefused ? assert.rejects(signIn, /does not belong/) : signIn);
    person.close();
  }

  // The last case left the anchors listing `withAnchor`. Silent again, they cannot vouch for the
  // recovered key, so acceptance can come only from the staged key.
  setAnchorFetcher(async () => silent);
  const person = await openPerson(ann);
  const { secretKey } = recovered.keys;
  const signInAfterRecovery = (anchors: AnchorRef[]) =>
    refuseForeignKey(
      { ...person, keys: recovered.keys },
      {
        unfinishedRotations: async () => [],
        keepRotations: async () => {},
        completeRewrap: async () => {},
        getStagedKey: async () => ({ secretKey, issuedAt: new Date().toISOString(), anchors }),
      },
    );
  await signInAfterRecovery([anchorAt('ann')]);
  // The same staged secret without anchors does not count as a recovery, so the check goes on to
  // the silent anchors and refuses.
  await assert.rejects(signInAfterRecovery([]), /does not belong/);
  person.close();
});

test('a store counts as used once a person has made anything in it', async (t) => {
  t.after(() => setAnchorFetcher(undefined));
  setAnchorFetcher(async () => ({ outcome: 'abstain' }));
  const variable = {
    persistentVarId: '',
    name: 'hers',
    scope: 'user',
    value: { value: 1 },
  } as const;
  const news = {
    notificationId: newid(),
    level: 'loud',
    requestedLevel: 'loud',
    title: 'Seen',
    groupId: newid(),
    createdAt: new Date(),
  } as const;
  const core = { ...packageRow({ packageId: orvelCorePackageId }), signature: '' };
  const file = (name: string) => {
    const chunkHashes = [hashValue(name)];
    return { fileId: newid(), name, fileHash: fileHashOf(chunkHashes), fileSize: 1, chunkHashes };
  };
  // The query skips the file whose name ends in `.bundle.js`, but not `letter.txt`. Variables are
  // looked up by scope, so `user` counts as use and `groupUser` does not. Notifications are left
  // out by table, dated or not.
  const cases: [(personal: DataContext) => Promise<unknown>, isStoreUnused: boolean][] = [
    [(personal) => Packages(personal).save(core, UNASKED), true],
    [(personal) => Files(personal).saveFileRecord(file(`${newid()}-uis.bundle.js`)), true],
    [(personal) => Files(personal).saveFileRecord(file('letter.txt')), false],
    [(personal) => Packages(personal).save({ ...packageRow(), signature: '' }), false],
    [(personal) => PersistentVars(personal).save(variable), false],
    [(personal) => PersistentVars(personal).save({ ...variable, scope: 'groupUser' }), true],
    [(personal) => Notifications(personal).save(news), true],
    [(personal) => noteUserTrustLevel(newid(), TrustLevel.NewUser, personal), false],
  ];
  for (const [make, isStoreUnused] of cases) {
    const person = await openPerson('Ann');
    await make(person.personal);
    const { keys } = newIdentity('Ann', person.userId);
    // Given an object, `rejects` compares just the property named in it, so this pins the flag and
    // not the message.
    await assert.rejects(refuseForeignKey({ ...person, keys }), { isStoreUnused });
    person.close();
  }
});
