/*
 * Follows a package's signing key through the author's personal store: made by
 * ensurePackageSigningKey, decrypted by loadPackageSigningKey, and used to sign a version whose
 * signature is then verified. A second part covers replacing the core package's pinned key. One
 * author is shared by the whole file. The steps of the first test depend on their order, as each
 * works on the variable that the previous one left.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { captureConsole } from '../../../test/support/console';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import { openPerson, withSecretsOf } from '../../../test/support/people';
import { newKeys } from '../../crypto/keys';
import { orvelCorePackageId } from '../../system/ids';
import { newid } from '../../util/ids';
import { getPersistentVar, PersistentVars } from '../settings/persistent-vars-table';
import { verifyPackageAuthorSignature } from './author';
import { trySignPackageAuthorVersion } from './author-signing';
import { repinOrvelCoreIfRevoked } from './core-repin';
import { Packages } from './packages';
import {
  ensurePackageSigningKey,
  loadPackageSigningKey,
  type PackageSigningKeyOptions,
} from './signing-key';

const author = await openPerson('Author', { isSingleton: true });
after(author.close);
const userKey = () => author.keys.secretKey;

test("a package's key is made once, stored encrypted, and never replaced", async () => {
  const packageId = newid();
  const ensure = (options?: Partial<PackageSigningKeyOptions>) =>
    withSecretsOf(author, () =>
      ensurePackageSigningKey({
        personalContext: author.personal,
        packageId,
        packageName: 'List',
        ...options,
      }),
    );
  const variable = async () =>
    (await getPersistentVar(`packageSigningKey_${packageId}`, author.personal))!;
  const publicKey = await ensure();
  const secretKey = await loadPackageSigningKey(packageId, userKey);
  const keyLine = `orvel-package-signing-key:v1:${packageId}:${publicKey}`;
  assert.equal((await variable()).description, `Signing key for package "List"\n${keyLine}`);
  assert.ok(secretKey && !JSON.stringify(await variable()).includes(secretKey));
  // The stored secret is encrypted and no key is pinned, so this answer comes from the key line in
  // the description.
  assert.equal(await ensure(), publicKey);
  // The pinned key and the one in the key line now differ, which leaves two established keys and
  // makes the call throw before anything is written.
  await assert.rejects(
    ensure({ existingPublishPublicKey: newKeys().publicKey }),
    /Refusing to rotate/,
  );

  // Two key lines count as none, even when they are equal, and the CRLF break is split like a
  // plain one. With no resolver to read the encrypted secret, the next call knows no public key,
  // and it must throw rather than make a new one over the existing secret.
  await PersistentVars(author.personal).save({
    ...(await variable()),
    description: `${keyLine}\r\n${keyLine}`,
  });
  await assert.rejects(ensure(), /no recoverable publishPublicKey/);
  // The resolver recovers the key from the stored secret, and the description is repaired on the
  // way: withKeyLine drops both old lines and appends a single one.
  assert.equal(await ensure({ resolveSigningPublicKey: async () => publicKey }), publicKey);
  assert.equal((await variable()).description, keyLine);

  const version = packageVersionRow({ packageId });
  const packageAuthorSignature = await trySignPackageAuthorVersion(version, userKey);
  assert.ok(verifyPackageAuthorSignature({ ...version, packageAuthorSignature }, publicKey).valid);
  // Another user's key can't decrypt the secret. loadPackageSigningKey turns that failure into
  // undefined, so the version stays unsigned and nothing is thrown.
  assert.equal(await trySignPackageAuthorVersion(version, () => newKeys().secretKey), undefined);
});

test('only a withdrawn key of the core package is replaced', async (t) => {
  captureConsole(t);
  // Each later case changes one input of the first, and that change alone is enough to keep the
  // pinned key.
  for (const [packageId, pinned, currentPublicKey, expected] of [
    [orvelCorePackageId, 'withdrawn', 'current', 'current'],
    [orvelCorePackageId, 'unrelated', 'current', 'unrelated'],
    [orvelCorePackageId, 'withdrawn', '', 'withdrawn'],
    [newid(), 'withdrawn', 'current', 'withdrawn'],
  ] as const) {
    const packages = Packages(author.personal);
    // The core cases share one row, so each round first writes its own pinned key over the
    // previous outcome.
    const row = await packages.signAndSave(packageRow({ packageId, publishPublicKey: pinned }));
    await repinOrvelCoreIfRevoked(author.personal, row, {
      currentPublicKey,
      revokedPublicKeys: ['withdrawn'],
    });
    assert.equal((await packages.get(packageId))?.publishPublicKey, expected);
  }
});
