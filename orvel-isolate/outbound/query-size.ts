import { roughCharsOf } from '../../worker/codec/write';
import type { IsolateLimits } from '../limits';

const QUERY_OPERATIONS = ['list', 'count', 'findOne'];

/** Refuses a package's table call whose filter and options are too large. Rows may be larger. */
export function assertQueryFits(operation: string, args: unknown, limits: IsolateLimits): void {
  if (!QUERY_OPERATIONS.includes(operation)) return;
  if (roughCharsOf(args) > limits.maxQueryChars) {
    throw new Error('The query is too large: ask for fewer values at a time');
  }
  if (countSearchedWords(args) > limits.maxSearchedWords) {
    throw new Error(`A query may search for at most ${limits.maxSearchedWords} words`);
  }
}

function countSearchedWords(args: unknown): number {
  const [filter, options] = Array.isArray(args) ? args : [];
  const { textSearch } = Object(options);
  return countMatchedWords(filter) + (textSearch ? wordCountOf(textSearch) : 0);
}

function countMatchedWords(part: unknown): number {
  if (typeof part !== 'object' || part === null) return 0;
  return Object.entries(part).reduce(
    (count, [name, value]) =>
      count + (name === '$matchWords' ? wordCountOf(value) : countMatchedWords(value)),
    0,
  );
}

/** Counts the empty words between two blanks too, since a search looks for them. */
function wordCountOf(text: unknown): number {
  return String(text).split(/\s/).length;
}
