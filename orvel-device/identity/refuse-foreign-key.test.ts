import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Packages } from '../../sdk/data/packages/packages';
import { type AnchorOutcome, setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { orvelCorePackageId } from '../../sdk/system/ids';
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
    const person = await openPerson(profile, { storeId: `${ann.userId}${index}` });
    const signIn = refuseForeignKey({ ...person, keys: key.keys });
    await (isRefused ? assert.rejects(signIn, /does not belong/) : signIn);
    person.close();
  }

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
  await assert.rejects(signInAfterRecovery([]), /does not belong/);
  for (const packageId of [orvelCorePackageId, newid()]) {
    await Packages(person.personal).save({ ...packageRow({ packageId }), signature: '' });
    const isStoreUnused = packageId === orvelCorePackageId; // every account gets that one by itself
    await assert.rejects(signInAfterRecovery([]), { isStoreUnused });
  }
  person.close();
});
