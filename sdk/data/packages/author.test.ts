/*
 * Checks publisher signatures against a payload that is written out by hand and signed with Node's
 * own crypto, so a change to the field names, their order or the defaults fails here even if
 * signer and verifier change together. The signed row is then altered one case at a time, and
 * verified under other keys.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { test } from 'node:test';
import { packageVersionRow } from '../../../test/support/package-rows';
import { newKeys } from '../../crypto/keys';
import { isRevokedPublisherKey, verifyPackageAuthorSignature } from './author';
import type { PackageVersion } from './versions';

test("an author's signature covers the version's identity and bundles, and nothing of its row", () => {
  const pair = generateKeyPairSync('ed25519');
  const publicKey = pair.publicKey.export({ format: 'jwk' }).x!;
  const ids = { packageId: 'P', packageVersionId: 'V', createdBy: 'U', createdAt: 'T' };
  // Keys stand in alphabetical order without spaces, and the absent routes hash and `appNavs` have
  // no key at all. The signature covers exactly these bytes.
  const text = `{"createdAt":"T","createdBy":"U","packageBundleFileHash":"bundle-hash","packageId":"P","packageVersionId":"V","publicKey":"${publicKey}","uiBundleFileHash":"ui","version":"1.0.0","versionTag":""}`;
  const packageAuthorSignature = sign(null, Buffer.from(text), pair.privateKey).toString(
    'base64url',
  );
  const version = packageVersionRow({ ...ids, uiBundleFileHash: 'ui', packageAuthorSignature });

  // `appNavs: []` must fail: an empty array is truthy, so it enters the payload and changes the
  // signed text.
  const cases: [Partial<PackageVersion>, boolean][] = [
    [{ packageVersionHash: 'other', routesBundleFileHash: '', signedAt: 1 }, true],
    [{ versionTag: 'stable' }, false],
    [{ appNavs: [] }, false],
    [{ routesBundleFileHash: 'added' }, false],
    [{ packageAuthorSignature: undefined }, false],
    [{ packageAuthorSignature: '!' }, false],
  ];
  for (const [changes, valid] of cases) {
    const verdict = verifyPackageAuthorSignature({ ...version, ...changes }, publicKey);
    assert.deepEqual(verdict, { valid, publicKey }, JSON.stringify(changes));
  }
  for (const key of [newKeys().publicKey, '', '!']) {
    assert.equal(verifyPackageAuthorSignature(version, key).valid, false);
  }
  assert.ok(isRevokedPublisherKey(publicKey, [publicKey]) && !isRevokedPublisherKey('', ['']));
});
