import type { Row } from './types';

/** A record's primary-key value as text; empty when it has none yet. */
export function recordIdOf(idOrRecord: string | Row, primaryKeyName: string): string {
  return String((typeof idOrRecord === 'object' ? idOrRecord[primaryKeyName] : idOrRecord) ?? '');
}
