import { filesTableName } from '../../../sdk/data/files/file-row';
import { MAX_ID } from '../../../sdk/util/ids';
import { applyChanges, type Sender, TABLE_ORDER } from '../apply/apply-changes';
import { isWritersDevice, type SyncContext } from '../context';
import type { RemoteStore } from '../exchange/remote-store';
import { countServedChanges } from './count-changes';
import { Comparison } from './range-comparison';

/** What a device needs to open the user's apps, each table after those that its rows depend on. */
const START_TABLES = [...TABLE_ORDER, filesTableName];

/**
 * Fetches what a new device needs to open the user's apps. Another device's log has the apps in use at its end, since
 * they were changed last. No checkpoint moves: whoever reads the log afterwards finds that these changes are here.
 */
export async function pullStartTables(context: SyncContext, remote: RemoteStore): Promise<void> {
  if (!(await isWritersDevice(context, remote.peer))) return;
  await pullTables(context, remote, START_TABLES, { isWriter: true });
}

/**
 * All of their changes that this store lacks. Answers whether that is all that the other device has: it may have more
 * than can be asked for, or have lost them itself.
 */
export async function pullTables(
  context: SyncContext,
  remote: RemoteStore,
  tableNames: readonly string[],
  { isWriter, maxRequests }: Pick<Sender, 'isWriter'> & { maxRequests?: number },
): Promise<boolean> {
  const theirs = new Comparison(
    (request) => remote.count(request),
    (request) => countServedChanges(context, request),
    MAX_ID,
    maxRequests,
  );
  const idsByTable = await Promise.all(tableNames.map((name) => theirs.idsOf(name)));
  const missingIds = await context.store.log.table.filterToMissingChangeIds(idsByTable.flat());
  const { deviceId, turn, pause } = remote.peer;
  const sender = { deviceId, isWriter, pause };
  for await (const offered of remote.get(missingIds)) {
    if (!isWriter) await turn();
    const changes = await remote.complete(offered, { isSigned: !isWriter });
    if (isWriter && !(await isWritersDevice(context, remote.peer))) return false;
    await context.exclusively(() => applyChanges(context, changes, sender));
  }
  return !theirs.isTruncated && idsByTable.every((ids) => ids.length > 0);
}
