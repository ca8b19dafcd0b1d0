/*
 * Turns a list of network checks into the words and groupings that the troubleshooter shows and
 * copies. Counting by status underlies the verdict, the headline and the tally, while the report
 * is built from the groups by layer.
 */
import { countOf } from '../../../../sdk/util/text';
import { NETWORK_CHECK_LAYERS, type NetworkCheckResult } from '../../../../shared/network-checks';

export type CheckStatus = NetworkCheckResult['status'];
type Checks = readonly NetworkCheckResult[];

/** The layers that have checks, from this machine outward. */
export function checksByLayer(checks: Checks): [layer: string, checks: Checks][] {
  // The constant sets the order of the groups, whatever the order of the checks; within a group
  // the checks keep theirs.
  return NETWORK_CHECK_LAYERS.map((layer): [string, Checks] => [
    layer,
    checks.filter((check) => check.layer === layer),
  ]).filter(([, ofLayer]) => ofLayer.length > 0);
}

/** The gravest status among them. */
export function verdictOf(checks: Checks): CheckStatus {
  // The first status that occurs wins, so this order is the ranking. An empty list, or one of
  // skips only, gives "skip".
  const gravestFirst = ['fail', 'warn', 'pass'] as const;
  return gravestFirst.find((status) => count(checks, status) > 0) ?? 'skip';
}

export function headlineOf(checks: Checks): string {
  const [issues, warnings] = [count(checks, 'fail'), count(checks, 'warn')];
  // Failures lead and warnings are added only if there are some: one failure and two warnings give
  // "1 issue found, 2 warnings."
  if (issues > 0)
    return `${countOf(issues, 'issue')} found${warnings > 0 ? `, ${countOf(warnings, 'warning')}` : ''}.`;
  return warnings > 0 ? `${countOf(warnings, 'warning')} found.` : 'All checks passed.';
}

export function tallyOf(checks: Checks): string {
  // The order of the keys is the order shown, and zeros are kept, as in "3 passed · 1 failed · 0
  // warnings · 0 skipped".
  const words = { pass: 'passed', fail: 'failed', warn: 'warnings', skip: 'skipped' };
  return Object.entries(words)
    .map(([status, word]) => `${count(checks, status)} ${word}`)
    .join(' · ');
}

/** Plain text, to be pasted wherever the user gets help. */
export function reportOf(checks: Checks): string {
  return [
    'Connection Troubleshooter Report',
    '='.repeat(32),
    ...checksByLayer(checks).flatMap(([layer, ofLayer]) => [
      '',
      `[${layer}]`,
      ...ofLayer.flatMap(linesOf),
    ]),
    '',
    `Summary: ${count(checks, 'fail')} issue(s), ${count(checks, 'warn')} warning(s), ${count(checks, 'skip')} skipped.`,
  ].join('\n');
}

function linesOf({ status, label, detail, suggestion }: NetworkCheckResult): string[] {
  // Two spaces, seven for the status and one more put each label after ten characters, so labels
  // line up.
  const line = `  ${status.toUpperCase().padEnd(7)} ${label}: ${detail}`;
  return suggestion ? [line, `${' '.repeat(9)}Suggestion: ${suggestion}`] : [line];
}

function count(checks: Checks, wanted: string): number {
  return checks.filter(({ status }) => status === wanted).length;
}
