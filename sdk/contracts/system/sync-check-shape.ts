import type { ChangeRecord } from '../../data/changes/change-record';
import type { ChangeCount, CountChangesRequest } from '../../data/changes/count-changes';

export interface SyncCheckContract {
  tools: SyncCheckTools;
  observables: { status: SyncCheckStatus };
}

export interface SyncCheckTools {
  countChanges(
    input: CountChangesRequest,
  ): Promise<{ excludedTableNames: string[]; counts: ChangeCount[] }>;
  getSyncGaps(input?: { dataContextId?: string }): Promise<{ gaps: SyncGapFinding[] }>;
  checkSyncGaps(input?: { dataContextId?: string }): Promise<GapCheckResult>;
  repairSyncGaps(input: { dataContextId: string; deviceId?: string }): Promise<GapRepairResult>;
}

export interface SyncCheckStatus {
  missingChangeCount: number;
  lastFoundAt?: number;
}

/** What one comparison with one device found. */
export interface SyncGap {
  dataContextId: string;
  deviceId: string;
  missingCount: number;
  /** The comparison was cut short, so the count is a lower bound. */
  truncated: boolean;
  checkedAt: number;
  /** The first of them. */
  missing: MissingChange[];
}

export interface SyncGapFinding extends SyncGap {
  dataContextName: string;
  deviceName?: string;
}

export type MissingChange = Pick<
  ChangeRecord,
  'changeId' | 'tableName' | 'recordId' | 'op' | 'path' | 'createdAt'
>;

export interface GapCheckResult {
  /** Comparisons with a device that were completed. */
  compared: number;
  missingCount: number;
  truncated: boolean;
  message: string;
}

export interface GapRepairResult {
  repaired: number;
  remaining: number;
  message: string;
}
