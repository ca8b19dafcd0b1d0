import { roughCharsOf } from '../../worker/codec/write';
import type { IsolateLimits } from '../limits';

const QUERY_OPERATIONS = ['list', 'count', 'findOne'];

/** Refuses a package's table call whose filter and options are too large. Rows may be larger. */
export function assertQueryFits(operation: string, args: unknown, limits: IsolateLimits): void {
  if (QUERY_OPERATIONS.includes(operation) && roughCharsOf(args) > limits.maxQueryChars) {
    throw new Error('The query is too large: ask for fewer values at a time');
  }
}
