/*
 * Turns counts, sizes, retention, file states and collection results into the words that the files
 * screens show. The functions keep no state, but their numbers and times follow the locale of the
 * machine. The texts on retention and collections are built from formatCount and formatBytes.
 */
import type {
  FileCollectionResult,
  FileState,
  ListedFile,
} from '../../../sdk/contracts/system/file-storage-shape';
import { FILE_RETENTION_MS } from '../../../sdk/data/files/limits';

export const FILE_STATE_LABELS: Record<FileState, string> = {
  referenced: 'In use',
  waiting: 'Waiting to free',
  expired: 'Ready to free',
  kept: 'Kept',
  never: 'Never freed',
  unindexed: 'References not ready',
  disabled: 'Group disabled',
};

const BYTE_UNITS = ['B', 'KiB', 'MiB', 'GiB', 'TiB'];
const DAY_MS = 86_400_000;

/**
 * The plural just adds an s, so the unit has to be a noun that allows it. Zero reads as "0 files".
 */
export function formatCount(count: number, unit: string): string {
  return `${count.toLocaleString()} ${unit}${count === 1 ? '' : 's'}`;
}

export function formatBytes(bytes: number): string {
  // The power is the index of the largest unit that the size fills. 1536 fills 1024 but not 1024
  // ** 2, so the power is 1 and the text is 1.5 KiB in an English locale. For 0 the search finds
  // nothing and gives -1, which is raised to 0 for bytes.
  const power = Math.max(
    0,
    BYTE_UNITS.findLastIndex((_unit, index) => bytes >= 1024 ** index),
  );
  const amount = (bytes / 1024 ** power).toLocaleString(undefined, { maximumFractionDigits: 1 });
  return `${amount} ${BYTE_UNITS[power]}`;
}

export function describeRetention(retentionMs: number | 'never', isDefault?: boolean): string {
  if (retentionMs === 'never') return "Never: files here aren't freed";
  // The flag alone isn't enough: a period that differs from the constant is never called the
  // default.
  const suffix = isDefault && retentionMs === FILE_RETENTION_MS ? ' (the default)' : '';
  return formatCount(retentionMs / DAY_MS, 'day') + suffix;
}

export function describeFileState({
  state,
  expiresAt,
  retainedReason,
}: Pick<ListedFile, 'state' | 'expiresAt' | 'retainedReason'>): string {
  switch (state) {
    case 'expired':
      return 'Can be freed at the next collection on this device';
    case 'waiting':
      return expiresAt === undefined
        ? `Waiting on this device: ${retainedReason || "retention hasn't started yet"}`
        : `Can be freed on this device from ${new Date(expiresAt).toLocaleString()}`;
    case 'unindexed':
      return FILE_STATE_LABELS.unindexed + (retainedReason ? `: ${retainedReason}` : '');
    default:
      return FILE_STATE_LABELS[state];
  }
}

export function describeCollectionRun(
  run: Pick<
    FileCollectionResult,
    'state' | 'reason' | 'dryRun' | 'bytesFreed' | 'chunksFreed' | 'problems'
  >,
): string {
  const problems = run.problems.length > 0 ? ` (${run.problems.join('; ')})` : '';
  // A skipped run gives no amount, while a stopped one still reports below what it freed.
  if (run.state === 'skipped') return `skipped: ${run.reason || 'not ready'}${problems}`;
  const amount = `${formatBytes(run.bytesFreed)} in ${formatCount(run.chunksFreed, 'chunk')}`;
  const stop = run.state === 'stopped' ? `; stopped: ${run.reason || 'interrupted'}` : '';
  return `${run.dryRun ? 'preview: would free' : 'freed'} ${amount}${stop}${problems}`;
}
