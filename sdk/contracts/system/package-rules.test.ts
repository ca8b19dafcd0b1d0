/*
 * Pins down which channels a version can move to, when the group version warning appears and which
 * addresses pass the two URL checks. The checks are plain functions of their arguments, so the
 * tests need no store or setup.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isPackageRepositoryUrl,
  isPackageSourceUrl,
  packageGroupVersionWarning,
  packageVersionPromotionTargets,
} from './package-rules';

test('a version is promoted only towards stable', () => {
  // A missing or empty tag counts as dev, while an unknown tag such as beta.2 allows no promotion.
  // The extra index and array that map passes are ignored, because the function takes one
  // parameter.
  assert.deepEqual(
    [undefined, '', 'dev', 'beta', 'stable', 'beta.2'].map(packageVersionPromotionTargets),
    [['beta', 'stable'], ['beta', 'stable'], ['beta', 'stable'], ['stable'], [], []],
  );
});

test('the warning needs both a selected version and its absence here', () => {
  const warning = (groupActivePackageVersionId: string | undefined, groupVersionMissing: boolean) =>
    packageGroupVersionWarning('P', { groupActivePackageVersionId, groupVersionMissing });
  assert.match(
    warning('V', true) ?? '',
    /version V isn't .* activate P <packageVersionId> --group$/,
  );
  assert.equal(warning('V', false), undefined);
  assert.equal(warning(undefined, true), undefined);
});

test('repository addresses are recognised, and only clean ones may be stored', () => {
  const id = 'a'.repeat(25);
  // The two flags are independent: leading spaces are trimmed by the first check but refused by
  // the second, and an orvel address passes only the second. The long address has 20 + 2029 = 2049
  // characters, one over the limit.
  const cases: [text: string, isRepository: boolean, isSource: boolean][] = [
    ['https://example.org/a.git', true, true],
    ['  https://example.org/a.git', true, false],
    ['https://example.org/a\u0000', true, false],
    ['https://example.org\\@evil.test/', true, false],
    ['https://', true, false],
    [`https://example.org/${'a'.repeat(2029)}`, true, false],
    ['git@h:p', true, true],
    ['git@h:', true, false],
    ['git@:p', false, false],
    [`orvel://${id}/${id}`, false, true],
    [`orvel://${id}/${id.slice(1)}`, false, false],
    ['ssh://example.org/a', false, false],
  ];
  for (const [text, ...expected] of cases) {
    assert.deepEqual([isPackageRepositoryUrl(text), isPackageSourceUrl(text)], expected, text);
  }
});
