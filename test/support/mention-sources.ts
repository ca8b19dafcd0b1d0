import type { DataContext } from '../../sdk/context/data-context';
import { setChunkStore } from '../../sdk/data/files/chunk-registry';
import { MemoryChunkStore } from '../../sdk/data/files/memory-chunk-store';
import type { MentionSource } from '../../sdk/mentions/sources';
import type { Table } from '../../sdk/orm/table/table';
import { setIsolatedPackageRuntimeFactory } from '../../sdk/package-runtime/runtime';
import { deterministicTableId, newid } from '../../sdk/util/ids';
import { loaderOf } from './providers';
import { ScriptedRuntime } from './scripted-runtime';
import { storePackage } from './stored-packages';

export type Task = { taskId: string; title: string; state?: string; notes?: string };

setChunkStore(new MemoryChunkStore());
setIsolatedPackageRuntimeFactory((options) => new ScriptedRuntime(options));

const TASKS = {
  name: 'Tasks',
  primaryKeyName: 'taskId',
  fields: [
    { name: 'taskId', type: 'id' as const },
    { name: 'title', type: 'string' as const },
    { name: 'state', type: 'string' as const, optional: true },
    { name: 'notes', type: 'string' as const, optional: true },
  ],
};

const mentions: MentionSource = {
  kind: 'task',
  trigger: '#',
  label: 'To-do',
  iconClassName: 'bi bi-check2-square vw-100',
  titleField: 'title',
  statusField: 'state',
  doneValues: ['done'],
  previewField: 'notes',
  route: 'app?task={id}',
};

/** Loads a new package whose tasks can be mentioned into the store, and answers their table. */
export async function installTasks(store: DataContext): Promise<Table<Task>> {
  const packageId = newid();
  const tableId = deterministicTableId(`Tasks_${packageId}`);
  const { row } = await storePackage(store, { packageId, tables: [{ ...TASKS, mentions }] });
  const table = store.tableContainer.getTable<Task>({ ...TASKS, packageId, tableId });
  await loaderOf(store).loadPackage(row);
  return table;
}
