import type { ITableMetaData, Row } from '../../orm/types';
import { deterministicPeerId } from '../../util/ids';
import { isIdValue } from '../derived-row-id';

export const MAX_SIGNED_ID_SEED_LENGTH = 64;

const SIGNED_ROW_ID_PREFIX = '000s';

/** What the ids of a table's rows are derived from. `name` is the declared one, without a package. */
export type RowIdentity = Pick<ITableMetaData, 'name' | 'signedKey'> & { signedBy: string };

/** The owner is part of the id, so no member can take the id of another member's row. */
export function signedRowId(
  tableName: string,
  ownerUserId: string,
  seedOrKeyValues: string | readonly (string | number | boolean)[],
): string {
  const key = JSON.stringify(['signed-row/1', tableName, ownerUserId, seedOrKeyValues]);
  return deterministicPeerId(SIGNED_ROW_ID_PREFIX, key);
}

export function isSignedRowId(value: unknown): boolean {
  return typeof value === 'string' && value.length === 25 && value.startsWith(SIGNED_ROW_ID_PREFIX);
}

export function signedRowIdFor(
  { name, signedBy, signedKey }: RowIdentity,
  row: Row,
  seed?: unknown,
): string {
  const owner = row[signedBy];
  if (typeof owner !== 'string' || !owner) {
    throw new Error(`Table ${name}: "${signedBy}" must name the row's owner`);
  }
  if (signedKey) {
    const keyValues = signedKey.map((field) => {
      const value = row[field];
      if (isIdValue(value)) return value;
      throw new Error(`Table ${name}: key field "${field}" must have a value`);
    });
    return signedRowId(name, owner, keyValues);
  }
  if (typeof seed !== 'string' || !seed || seed.length > MAX_SIGNED_ID_SEED_LENGTH) {
    throw new Error(`Table ${name}: the row has no id seed`);
  }
  return signedRowId(name, owner, seed);
}
