import { FAR_MS } from '../../sdk/data/changes/change-tracking-table';
import { type Change, timeToIdPrefix } from './change';
import { HELD } from './change-log';
import { DEFINITIONS_TABLE } from './table-kinds';
import type { TrackedStore } from './tracked-store';

export type FarChange = Pick<Change, 'changeId' | 'tableName' | 'recordId' | 'createdAt'> & {
  readonly appliedAt: number;
  /** 0 or 1 */
  readonly isActive: number;
};

const FAR_COLUMNS =
  'SELECT changeId, tableName, recordId, createdAt, appliedAt, supersededAt IS NULL AS isActive FROM ChangeTrackingV2';
const FAR_CHANGES = `
  ${FAR_COLUMNS} WHERE createdAt > ? AND tableName != '${DEFINITIONS_TABLE}' AND supersededAt IS NOT ${HELD}
  UNION ALL ${FAR_COLUMNS} WHERE changeId >= ? AND supersededAt IS NOT ${HELD}`;

/**
 * The changes dated far ahead of now. While a device whose clock agrees is connected, that means
 * they were written under a wrong clock; nobody would take them, and they would overrule all else.
 */
export function findFarChanges(store: TrackedStore): FarChange[] {
  return store.db.allSync<FarChange>(FAR_CHANGES, boundsOf(store));
}

export function hasFarChanges(store: TrackedStore): boolean {
  return store.db.getSync(FAR_CHANGES, boundsOf(store)) !== undefined;
}

function boundsOf({ now }: TrackedStore): [time: number, idPrefix: string] {
  const bound = now() + FAR_MS;
  return [bound, timeToIdPrefix(bound + 1)];
}
