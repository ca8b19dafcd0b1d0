/*
 * Checks the pure rules that decide whether one package version may follow another, by number,
 * range and tag, and how a version is hashed. Most tests walk a table of inputs with the expected
 * answer; no store is opened.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packageVersionRow } from '../../../test/support/package-rows';
import { hashValue } from '../../crypto/hashes';
import {
  computePackageVersionHash,
  doesTagMatch,
  isNewerVersion,
  isVersionInRange,
  releasedVersionWithNumber,
} from './version-rules';

test('versions are ordered by three numbers, and a part that is no number has no order', () => {
  // The first differing part decides: "1.0.0-rc" is older than "1.1.0" because the minor settles
  // it before the patch is reached. In "2.0.0-rc" the patch becomes NaN, which differs from 0 but
  // is neither larger nor smaller, so both directions are false. Missing parts count as 0, and a
  // fourth is ignored.
  const cases = [
    ['1.9.9', '1.10.0', true],
    ['1.0.0-rc', '1.1.0', true],
    ['1.2', '1.2.0', false],
    ['2.0.0', '2.0.0-rc', false],
    ['1.0.0', '1.0.0.5', false],
  ] as const;
  for (const [first, second, isNewer] of cases) {
    assert.deepEqual(
      [isNewerVersion(first, second), isNewerVersion(second, first)],
      [isNewer, false],
    );
  }
});

test('a range compares only the parts that it holds fixed', () => {
  // Unlike the ordering, a range does not fill in missing parts: "1" against "1.0" compares
  // undefined with 0 and fails, while "1" against "1" passes. "x" becomes NaN, which never equals
  // itself. "latest" accepts even the older 0.1.0, as direction is left to isNewerVersion.
  const cases = [
    ['1.2.0', '1.2.0', 'pinned', false],
    ['1.2.0', '0.1.0', 'latest', true],
    ['1.2.0', '1.2.9', 'patch', true],
    ['1.2.0', '1.3.0', 'patch', false],
    ['1', '1', 'patch', true],
    ['1', '1.0', 'patch', false],
    ['1.2.0', '1.3.0', 'minor', true],
    ['x.2.0', 'x.2.0', 'minor', false],
  ] as const;
  for (const [base, candidate, range, isInRange] of cases) {
    assert.equal(isVersionInRange(base, candidate, range), isInRange, `${base} ${candidate}`);
  }
});

test('a missing tag is "stable", and "dev" matches only when asked for exactly', () => {
  // The arguments are current tag, candidate tag, followed tags and exact tag. A followed list
  // replaces the current tag, so beta does not follow beta under "stable", and an exact tag
  // overrides even "*".
  const cases: [Parameters<typeof doesTagMatch>, boolean][] = [
    [[], true],
    [['', 'stable'], true],
    [['stable', 'beta'], false],
    [['stable', 'beta', 'stable, beta'], true],
    [['beta', 'beta', 'stable'], false],
    [['dev', 'dev', '*'], false],
    [['stable', 'dev', undefined, 'dev'], true],
    [['stable', 'stable', '*', 'beta'], false],
  ];
  for (const [tags, matches] of cases) assert.equal(doesTagMatch(...tags), matches, `${tags}`);
});

test('only another row that is tagged as released takes a number', () => {
  const own = packageVersionRow({ versionTag: 'stable' });
  const sibling = (versionTag?: string) =>
    packageVersionRow({ packageId: own.packageId, versionTag });
  // Each row fails one condition: the first is the version itself, the next two lack a release
  // tag, and the last belongs to another package.
  const others = [own, sibling(), sibling('dev'), packageVersionRow({ versionTag: 'stable' })];
  assert.equal(releasedVersionWithNumber(others, own), undefined);
  assert.equal(releasedVersionWithNumber([...others, sibling('beta')], own)?.versionTag, 'beta');
});

test('the version hash leaves out the tag, and keeps the place of a missing bundle', () => {
  // Joining writes undefined as nothing but keeps its colon, so a build with only a UI bundle
  // can't hash like one with only a routes bundle: "1.0:p::u" against "1.0:p:u:".
  assert.equal(computePackageVersionHash('1.0', 'dev', 'p', undefined, 'u'), hashValue('1.0:p::u'));
});
