/*
 * Pins down the texts and colours of the network screens: number formats, graph lines, error texts
 * and the troubleshooter's report. The cases sit mostly at the bounds, where a changed comparison
 * or rounding would show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NetworkCheckResult } from '../../../shared/network-checks';
import { errorRateTone, formatRate, formatTraffic, latencyTone } from './formats';
import { linePieces, withOpacity, zoneColor } from './graphs/samples';
import { detailedError, shortError } from './recovery/entry-texts';
import { headlineOf, reportOf, verdictOf } from './troubleshooter/check-report';

test('numbers change their unit and their colour at the bounds', () => {
  // Units step by 1024: 1023 stays in bytes and 1536 / 1024 gives 1.5 KB. A missing number reads
  // as zero.
  assert.deepEqual([undefined, 1023, 1536, 2 ** 20, 2 ** 30].map(formatTraffic), [
    '0 B',
    '1023 B',
    '1.5 KB',
    '1.0 MB',
    '1.00 GB',
  ]);
  assert.deepEqual([undefined, 0.05, 0.1].map(formatRate), ['0 KB/s', '51.2 KB/s', '0.10 MB/s']);
  const tones = ['success', 'warning', 'danger'];
  // The unrounded value is compared: 199.6 is still a success, while 200 itself is a warning.
  assert.deepEqual([199.6, 200, 600].map(latencyTone), tones);
  assert.deepEqual([0.049, 0.05, 0.2].map(errorRateTone), tones);
});

test('a line has no gaps where its colour changes, and each step has the colour of its end', () => {
  const zones = [
    { maxValue: 60, color: 'calm' },
    { maxValue: 80, color: 'busy' },
  ];
  const samples = [50, 60, 99, 59].map((value, time) => ({ time, value }));
  const pieces = linePieces(samples, (value) => zoneColor(value, zones, 'base'));
  // Each piece begins with the last sample of the piece before it, which closes the gap. A zone's
  // maximum lies outside it, so 60 is already busy, and 99, above both zones, keeps the colour of
  // the last.
  assert.deepEqual(
    pieces.map(({ color, samples }) => `${color} ${samples.map(({ value }) => value)}`),
    ['calm 50', 'busy 50,60,99', 'calm 99,59'],
  );
  // Only the rgb form takes the opacity; the hex form of the same colour yields a fixed blue.
  assert.deepEqual(
    ['rgb(1 2 3)', '#010203'].map((color) => withOpacity(color, 0.3)),
    ['rgba(1, 2, 3, 0.3)', 'rgba(13, 110, 253, 0.3)'],
  );
});

test('an error is cut to its first line, and the JSON at its end is laid out', () => {
  // Exactly 80 characters stay whole, while 81 become 77 and an ellipsis.
  assert.deepEqual([`${'x'.repeat(80)}\nmore`, 'x'.repeat(81)].map(shortError), [
    'x'.repeat(80),
    `${'x'.repeat(77)}…`,
  ]);
  // JSON that does not parse leaves the message as it was.
  assert.deepEqual(['Bad row: [{"a":1}]', 'Bad row: {"a":', 'plain'].map(detailedError), [
    'Bad row:\n[\n  {\n    "a": 1\n  }\n]',
    'Bad row: {"a":',
    'plain',
  ]);
});

test('checks are judged by the gravest, and reported in the order of their layers', () => {
  const check = { id: 'id', label: 'L', detail: 'D', layer: 'Peer State' } as const;
  // A skip weighs less than a pass, yet skips alone still get the headline of success.
  const cases: [NetworkCheckResult['status'][], verdict: string, headline: string][] = [
    [['skip'], 'skip', 'All checks passed.'],
    [['skip', 'pass'], 'pass', 'All checks passed.'],
    [['pass', 'warn'], 'warn', '1 warning found.'],
    [['warn', 'fail', 'warn'], 'fail', '1 issue found, 2 warnings.'],
    [['fail', 'fail'], 'fail', '2 issues found.'],
  ];
  for (const [statuses, ...expected] of cases) {
    const checks = statuses.map((status) => ({ ...check, status }));
    assert.deepEqual([verdictOf(checks), headlineOf(checks)], expected);
  }
  // The checks are passed with Peer State first, so the expected text shows that the layer order
  // wins over the input order.
  assert.equal(
    reportOf([
      { ...check, status: 'warn', suggestion: 'S' },
      { ...check, status: 'pass', layer: 'Local System' },
    ]),
    `Connection Troubleshooter Report
================================

[Local System]
  PASS    L: D

[Peer State]
  WARN    L: D
         Suggestion: S

Summary: 0 issue(s), 1 warning(s), 0 skipped.`,
  );
});
