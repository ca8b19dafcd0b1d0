import type { DataContext } from '../../sdk/context/data-context';
import type { FileState } from '../../sdk/contracts/system/file-storage-shape';
import {
  type FileRow,
  isCollectableFile,
  isRuntimeBundleFile,
} from '../../sdk/data/files/file-row';
import { fileCollectionDelays } from '../../sdk/data/files/limits';
import { Groups } from '../../sdk/data/groups/groups';
import type { DisuseLog } from './disuse-log';
import type { LocalStore } from './local-stores';
import { type FileUse, readReferences, type StoreReferences } from './references';
import { filePages } from './row-pages';

export type Retention = number | 'never';

export interface SurveyedFile {
  readonly file: FileRow;
  readonly state: FileState;
  readonly use?: FileUse;
  /** Absent until a collection has found the file unused. */
  readonly expiresAt?: number;
}

/** What stands between a store's files and their collection. */
export interface StoreSurvey {
  readonly retentionMs: Retention;
  readonly problems: readonly string[];
  /** All files, in the order of their ids. */
  readonly pages: AsyncIterable<SurveyedFile[]>;
}

export interface SurveyOptions {
  readonly disuse: DisuseLog;
  readonly now: number;
  /** Counts a file that has not been found unused before as unused from now on. */
  readonly startsRetention?: boolean;
}

const DAY_MS = 86_400_000;

export async function surveyStore(
  { storeId, db, dataContext }: LocalStore,
  { disuse, now, startsRetention }: SurveyOptions,
): Promise<StoreSurvey> {
  const delays = fileCollectionDelays();
  const retentionMs = dataContext ? await retentionOf(dataContext) : delays.retentionMs;
  const references = dataContext && (await readReferences(dataContext, db));

  function judge(file: FileRow, unusedSince: number | undefined): SurveyedFile {
    const use = references?.usesByFileId.get(file.fileId);
    const state = reasonToStay(file, references);
    if (state) return { file, use, state };
    // Packages are rebuilt all the time, and their old bundles are nobody's work.
    const keptForMs = isRuntimeBundleFile(file) ? 0 : retentionMs;
    if (keptForMs === 'never') return { file, state: 'never' };
    if (unusedSince === undefined) return { file, state: 'waiting' };
    const expiresAt = unusedSince + keptForMs + delays.graceMs;
    return { file, expiresAt, state: expiresAt <= now ? 'expired' : 'waiting' };
  }

  async function* pages(): AsyncGenerator<SurveyedFile[]> {
    const unnotedSince = startsRetention ? now : undefined;
    for await (const files of filePages(db)) {
      const fileIds = files.map(({ fileId }) => fileId);
      const sinceByFileId = await disuse.unusedSince(storeId, fileIds);
      yield files.map((file) => judge(file, sinceByFileId.get(file.fileId) ?? unnotedSince));
    }
  }

  return { retentionMs, problems: references?.problems ?? [], pages: pages() };
}

function reasonToStay(file: FileRow, references?: StoreReferences): FileState | undefined {
  if (!references) return 'disabled';
  if (references.usesByFileId.has(file.fileId)) return 'referenced';
  if (!isCollectableFile(file)) return 'kept';
  return references.problems.length > 0 ? 'unindexed' : undefined;
}

/** The store's retention. While a group's own row and the personal copy disagree, the longer one holds. */
async function retentionOf(dataContext: DataContext): Promise<Retention> {
  const { groupId, userContext } = dataContext;
  const defaultMs = fileCollectionDelays().retentionMs;
  if (!groupId) return defaultMs;
  const retentionsMs: number[] = [];
  for (const store of [dataContext, userContext.userDataContext]) {
    const group = await Groups(store).get(groupId);
    const days = group?.fileRetention?.days;
    if (days === 'never') return days;
    if (group) retentionsMs.push(days === undefined ? defaultMs : days * DAY_MS);
  }
  return retentionsMs.length > 0 ? Math.max(...retentionsMs) : defaultMs;
}
