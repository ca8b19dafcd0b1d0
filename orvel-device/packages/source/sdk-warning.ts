/**
 * Compares two semantic versions and words a warning when the first is the higher. Each is parsed
 * into three numbers and a list of pre-release identifiers, compared from left to right; a text
 * that does not parse yields no warning. Build metadata after a + is matched but not captured, so
 * it has no influence on the order.
 */
const NUMBER = '(0|[1-9]\\d*)';
const IDENTIFIER = '(?:0|[1-9]\\d*|\\d*[a-zA-Z-][0-9a-zA-Z-]*)';
const SEMANTIC_VERSION = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${IDENTIFIER}(?:\\.${IDENTIFIER})*))?(?:\\+[0-9a-zA-Z-]+(?:\\.[0-9a-zA-Z-]+)*)?$`,
);

/** Warns of a package that was built with a newer library than the application has. */
export function packageSdkVersionWarning(packageSdk: string, appSdk: string): string | undefined {
  const [built, running] = [parseVersion(packageSdk), parseVersion(appSdk)];
  if (!built || !running) return undefined;
  // The first non-zero result decides: 1.3.0 beats 1.3.0-beta in the middle term, as a release has
  // no pre-release identifiers.
  const order =
    compareLists(built.numbers, running.numbers) ||
    Number(built.preRelease.length === 0) - Number(running.preRelease.length === 0) ||
    compareLists(built.preRelease, running.preRelease);
  if (order <= 0) return undefined;
  return `Built with @orvel-app/orvel-sdk ${packageSdk}, newer than this Orvel (${appSdk}); update Orvel, or pin the SDK to ${appSdk} in package.json`;
}

function parseVersion(version: string) {
  const match = SEMANTIC_VERSION.exec(version);
  return match && { numbers: match.slice(1, 4), preRelease: match[4]?.split('.') ?? [] };
}

function compareLists(first: string[], second: string[]): number {
  for (const [index, identifier] of first.entries()) {
    const other = second[index];
    if (other !== undefined && identifier !== other) return isAbove(identifier, other) ? 1 : -1;
  }
  // Reached when the shorter list begins the longer one, so beta.1 outranks beta.
  return first.length - second.length;
}

/** Numbers rank by value, and below every text. */
function isAbove(first: string, second: string): boolean {
  const [isFirstNumber, isSecondNumber] = [/^\d+$/.test(first), /^\d+$/.test(second)];
  if (isFirstNumber !== isSecondNumber) return isSecondNumber;
  // BigInt keeps digits that a Number would round off.
  return isFirstNumber ? BigInt(first) > BigInt(second) : first > second;
}
