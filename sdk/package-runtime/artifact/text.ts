/*
 * Converts between an artifact and its text form. Reading checks for the magic line, parses what
 * follows and then validates the result; writing validates first, so an invalid artifact throws
 * before any text is made.
 */
import { errorMessage } from '../../util/errors';
import type { ArtifactValidationOptions, IsolatedPackageArtifact } from './types';
import { assertIsolatedPackageArtifact } from './validate';
import { ISOLATED_PACKAGE_MAGIC } from './vocabulary';

// An artifact's text is the magic line, and then its JSON on one line.
const MAGIC_LINE = new RegExp(`^\\s*${ISOLATED_PACKAGE_MAGIC}(\\r?\\n|$)`);

export function parseIsolatedPackageArtifact(
  text: string,
  options?: ArtifactValidationOptions,
): IsolatedPackageArtifact {
  const artifact = readIsolatedPackageEnvelope(text);
  assertIsolatedPackageArtifact(artifact, options);
  return artifact;
}

export function serializeIsolatedPackageArtifact(artifact: IsolatedPackageArtifact): string {
  assertIsolatedPackageArtifact(artifact);
  return `${ISOLATED_PACKAGE_MAGIC}\n${JSON.stringify(artifact)}\n`;
}

export function looksLikeIsolatedPackageArtifact(value: unknown): boolean {
  return typeof value === 'string' && MAGIC_LINE.test(value);
}

/** The JSON value after the magic line, not validated. */
export function readIsolatedPackageEnvelope(text: string): unknown {
  if (!looksLikeIsolatedPackageArtifact(text)) {
    throw new Error('Bundle is not an isolated package artifact');
  }
  // The search starts at the magic text because blank lines may precede it: in a text that begins
  // with a newline, a search from 0 would cut at that one.
  const lineEnd = text.indexOf('\n', text.indexOf(ISOLATED_PACKAGE_MAGIC));
  // A text that ends right after the magic passes the pattern through its $ branch and is caught
  // here.
  if (lineEnd < 0) throw new Error('Isolated package artifact is missing its JSON envelope');
  try {
    return JSON.parse(text.slice(lineEnd + 1).trim());
  } catch (error) {
    throw new Error(`Isolated package artifact JSON is invalid: ${errorMessage(error)}`);
  }
}
