import { useEffect, useMemo, useReducer } from 'react';
import type { Table } from '../../../sdk/orm/table/table';
import type { DataChangedEvent, DataFilter, Row } from '../../../sdk/orm/types';
import { alertingFailure } from '../../base/alerting-failure';
import { ListScreen } from '../../components/lists/list-screen';
import { mainContentPath } from '../../navigation/main-content-path';
import { RecordRow } from './record-row';

/** A row that people name and describe, such as a value type or a variable. */
export interface NamedRow extends Row {
  name: string;
  description?: string;
}

export interface RecordListProps<T extends NamedRow> {
  table: Table<T>;
  /** The list's route. A row's is this, "/" and its id. */
  path: string;
  placeholderName: string;
  iconOf(row: T): string;
  /** Makes a row of the typed name, which Enter then stores and opens. */
  newRow?(name: string): T | Promise<T>;
  /** Narrows the list. Like `isAffectedBy`, it must stay the same between renders. */
  filter?: DataFilter;
  /** Whether a change loads the list again. When absent, every change of the table does. */
  isAffectedBy?(change: DataChangedEvent<T>): boolean;
}

const BY_NAME = ['name'];

/** The rows of a table by name, found by the words of their name or description. */
export function RecordList<T extends NamedRow>(props: RecordListProps<T>) {
  const { table, path, placeholderName, iconOf, newRow, filter, isAffectedBy } = props;
  const [revision, countChange] = useReducer((count: number) => count + 1, 0);
  const getFilter = useMemo(() => (text: string) => ({ ...filter, ...matching(text) }), [filter]);
  const pathOf = (row: T) => `${path}/${table.getRecordId(row)}`;

  useEffect(() => {
    const changes = table.dataChanged.subscribe(
      (change) => void ((isAffectedBy?.(change) ?? true) && countChange()),
      { onReconnect: countChange },
    );
    return () => void changes.unsubscribe();
  }, [table, isAffectedBy]);

  const create =
    newRow &&
    ((text: string) =>
      alertingFailure('Save failed', async () => {
        const row = await table.save(await newRow(text.replace(/\s+/g, '_')));
        mainContentPath(pathOf(row));
      }));

  return (
    <ListScreen
      table={table}
      sortBy={BY_NAME}
      getFilter={getFilter}
      revision={revision}
      placeholderName={placeholderName}
      newRecord={create}
      renderItem={(row) => (
        <RecordRow
          icon={iconOf(row)}
          name={row.name}
          path={pathOf(row)}
          summary={row.description}
        />
      )}
    />
  );
}

function matching(text: string): DataFilter {
  if (!text.trim()) return {};
  return { $or: [{ name: { $matchWords: text } }, { description: { $matchWords: text } }] };
}
