import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import type { Table } from '../../../sdk/orm/table/table';
import type { Row } from '../../../sdk/orm/types';

/** A document over the stored row, if there is one. */
export async function openDoc<T extends Row>(
  table: Table<T>,
  id: string,
): Promise<EditableDoc<T> | undefined> {
  const row = await table.get(id);
  return row && Object.assign(table.initDoc(row), { isNew: false });
}
