import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { captureConsole } from '../../../test/support/console';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import { openPerson, withSecretsOf } from '../../../test/support/people';
import { converge, SyncedStore } from '../../../test/support/synced-stores';
import { newKeys } from '../../crypto/keys';
import { orvelCorePackageId } from '../../system/ids';
import { TrustLevel } from '../../system/levels';
import { newid } from '../../util/ids';
import { sleep } from '../../util/timers';
import { getPersistentVar, PersistentVars } from '../settings/persistent-vars-table';
import { setUserTrustLevel } from '../users/trust-levels';
import { verifyPackageAuthorSignature } from './author';
import { trySignPackageAuthorVersion } from './author-signing';
import { repinOrvelCoreIfRevoked } from './core-repin';
import { Packages } from './packages';
import {
  describeSigningKey,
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
  assert.equal(await ensure(), publicKey);
  await assert.rejects(
    ensure({ existingPublishPublicKey: newKeys().publicKey }),
    /Refusing to rotate/,
  );

  await PersistentVars(author.personal).save({
    ...(await variable()),
    description: `${keyLine}\r\n${keyLine}`,
  });
  await assert.rejects(ensure(), /no recoverable publishPublicKey/);
  assert.equal(await ensure({ resolveSigningPublicKey: async () => publicKey }), publicKey);
  assert.equal((await variable()).description, keyLine);

  const version = packageVersionRow({ packageId });
  const packageAuthorSignature = await trySignPackageAuthorVersion(version, userKey);
  assert.ok(verifyPackageAuthorSignature({ ...version, packageAuthorSignature }, publicKey).valid);
  assert.equal(await trySignPackageAuthorVersion(version, () => newKeys().secretKey), undefined);
});

test('of two keys that were made for one package on devices apart the older stands, also once the newer is encrypted anew', async () => {
  const packageId = newid();
  const open = () => SyncedStore.open({ userId: author.userId, groupId: null });
  const [first, second] = [await open(), await open()];
  await setUserTrustLevel(author.userId, TrustLevel.Trusted, first.dataContext);
  await converge(first, second); // so neither is a new device
  const makeKey = async (store: SyncedStore) => {
    const personalContext = store.dataContext;
    const publicKey = await withSecretsOf(author, () =>
      ensurePackageSigningKey({ personalContext, packageId, packageName: 'List' }),
    );
    await sleep(2);
    return { store, publicKey };
  };
  const [older, newer] = [await makeKey(first), await makeKey(second)];
  const keyIn = async ({ dataContext }: SyncedStore) =>
    (await getPersistentVar(`packageSigningKey_${packageId}`, dataContext))!;
  for (const stored of ['anew', 'once more']) {
    const variables = PersistentVars(newer.store.dataContext);
    await variables.replaceEncryptedValue(await keyIn(newer.store), stored);
  }
  await converge(older.store, newer.store);
  for (const { store } of [older, newer]) {
    const standing = describeSigningKey(await keyIn(store));
    assert.deepEqual(standing, { packageId, publicKey: older.publicKey });
  }
});

test('only a withdrawn key of the core package is replaced', async (t) => {
  captureConsole(t);
  for (const [packageId, pinned, currentPublicKey, expected] of [
    [orvelCorePackageId, 'withdrawn', 'current', 'current'],
    [orvelCorePackageId, 'unrelated', 'current', 'unrelated'],
    [orvelCorePackageId, 'withdrawn', '', 'withdrawn'],
    [newid(), 'withdrawn', 'current', 'withdrawn'],
  ] as const) {
    const packages = Packages(author.personal);
    const row = await packages.signAndSave(packageRow({ packageId, publishPublicKey: pinned }));
    await repinOrvelCoreIfRevoked(author.personal, row, {
      currentPublicKey,
      revokedPublicKeys: ['withdrawn'],
    });
    assert.equal((await packages.get(packageId))?.publishPublicKey, expected);
  }
});
