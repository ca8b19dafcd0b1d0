import { dataContextOfTable } from '../../context/current';
import { signedByKey } from '../../crypto/signatures';
import { recordIdOf } from '../../orm/record-id';
import { dataSourceChain } from '../../orm/sources/data-source-chain';
import type { Table } from '../../orm/table/table';
import type { DataSource, Row, TableWriteCheckOptions } from '../../orm/types';
import { UNASKED } from '../../orm/unasked';
import type { HybridLogicalClock } from '../../util/hybrid-logical-clock';
import { KeyedQueue } from '../../util/keyed-queue';
import { versionsOf } from '../groups/versions-source';
import { PersistentVars } from '../settings/persistent-vars-table';

/** The tables whose rows approve what runs in a group. An old copy of such a row must not count again or elsewhere. */
export const packageApprovalTables: ReadonlySet<string> = new Set(['Packages', 'PackageVersions']);

export interface SigningStamp {
  signedAt: number;
  signedContextId?: string;
}

interface WriteClockSource {
  /** Gives a clock whose times lie above every change of the record. */
  getWriteClock(recordId: string): Promise<Pick<HybridLogicalClock, 'tick'>>;
}

// Two raises of one floor must not both read the old value: the lower could be written last.
const floorUpdates = new KeyedQueue<string>();

/** What a row receives just before it is signed: a time later than any before, and now unless another is wanted. */
export async function signingStamp<T extends Row>(
  table: Table<T>,
  row: Partial<T>,
  storedRow?: T,
  wantedTime?: number,
): Promise<SigningStamp> {
  const recordId = recordIdOf(row, table.primaryKeyName);
  const stored = storedRow ?? (await table.get(recordId));
  const isApproval = packageApprovalTables.has(table.tableName);
  const floor =
    isApproval && table.groupId && !stored
      ? await deletedSignedAt(table.tableName, {
          dataContext: await dataContextOfTable(table),
          recordId,
        })
      : timeOrZero(stored?.signedAt);
  const signedAt = Math.max(
    Math.ceil(wantedTime ?? (await currentWriteTime(table.dataSource, recordId))),
    floor + 1,
    isApproval ? (await latestOwnVersionTime(table, stored)) + 1 : 0,
  );
  return isApproval && table.groupId ? { signedAt, signedContextId: table.groupId } : { signedAt };
}

type RecordPlace = Pick<TableWriteCheckOptions, 'dataContext' | 'recordId'>;

/** The latest `signedAt` that this device has seen on a deleted approval row. No older copy may bring that back. */
export function deletedSignedAt(tableName: string, place: RecordPlace): Promise<number> {
  return raiseDeletedSignedAt(tableName, place, undefined);
}

/** Notes when a deleted approval row was signed. Answers the latest such time, see `deletedSignedAt`. */
export async function raiseDeletedSignedAt(
  tableName: string,
  { dataContext, recordId }: RecordPlace,
  deletedRow: { signedAt?: unknown } | undefined,
): Promise<number> {
  if (!dataContext.groupId) return 0;
  const variables = PersistentVars(dataContext.userContext.userDataContext);
  const name = `authorityOrder:${dataContext.groupId}:${tableName}:${recordId}`;
  return floorUpdates.run(name, async () => {
    const stored = await variables.findOne({ name, scope: 'device' });
    const storedFloor = timeOrZero(stored?.value.value);
    const floor = Math.max(storedFloor, timeOrZero(deletedRow?.signedAt));
    if (floor > storedFloor) {
      const persistentVarId = stored?.persistentVarId ?? '';
      await variables.save(
        { persistentVarId, name, scope: 'device', value: { value: floor } },
        UNASKED,
      );
    }
    return floor;
  });
}

/**
 * When the user has signed the row last, valid or not. The next version must be later: of two by one signer, only the
 * later counts.
 */
async function latestOwnVersionTime<T extends Row>(table: Table<T>, stored: T | undefined) {
  const me = await (await dataContextOfTable(table)).userContext.getMe();
  const own = (await versionsOf(table, stored)).filter((row) => signedByKey(row) === me?.publicKey);
  return Math.max(0, ...own.map(({ signedAt }) => timeOrZero(signedAt)));
}

/** Now, and later than every change of the record. */
export async function currentWriteTime<T>(top: DataSource<T>, recordId: string): Promise<number> {
  const clock = await dataSourceChain(top).find(hasWriteClock)?.getWriteClock(recordId);
  return clock ? clock.tick() : Date.now();
}

function hasWriteClock<T>(layer: DataSource<T>): layer is DataSource<T> & WriteClockSource {
  return 'getWriteClock' in layer;
}

function timeOrZero(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}
