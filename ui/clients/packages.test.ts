/*
 * Saves six versions of one package out of order and checks which of them count as updates to the
 * stable 1.2.3 of 2024.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { newid } from '../../sdk/util/ids';
import { packageVersionRow } from '../../test/support/package-rows';
import { openPerson } from '../../test/support/people';
import { checkVersionStatus, isGroupAdmin } from './package-versions';

await openPerson('Ada', { isSingleton: true });

test('newer versions are found among the followed tags, whatever their order', async () => {
  const packageId = newid();
  const save = (version: string, versionTag: string, year = 2024) =>
    PackageVersions().signAndSave(
      packageVersionRow({ packageId, version, versionTag, createdAt: `${year}-01-01` }),
    );
  // As text, 1.10.0 would sort below 1.3.0; the parts must be compared as numbers.
  await save('1.10.0', 'beta');
  const { packageVersionId } = await save('1.2.3', 'stable');
  await save('1.2.3', 'stable', 2025);
  await save('1.3.0', 'beta', 2026);
  await save('0.9.9', 'stable', 2026);
  await save('2.0.0', 'dev');

  // Without followTags the 2025 build of 1.2.3 counts, as a patch. '*' takes in beta but not the
  // dev 2.0.0, and 'nightly' finds nothing, not even that stable build.
  for (const [followTags, expected] of [
    [undefined, ['patch', '1.2.3', '2025-01-01']],
    ['*', ['minor', '1.10.0', '2024-01-01']],
    ['nightly', [undefined, undefined, undefined]],
  ] as const) {
    const { newerLevel, newestPv } = (await checkVersionStatus(
      packageId,
      packageVersionId,
      followTags,
    ))!;
    assert.deepEqual([newerLevel, newestPv?.version, newestPv?.createdAt], expected);
  }
  assert.equal(await checkVersionStatus(packageId, newid()), undefined);
  assert.equal(await isGroupAdmin(), true);
});
