/*
 * Puts a check of the user's role in front of both writes that the save button offers, and opens
 * stored rows as editable documents. The button's handlers first await `assertMayWrite` and touch
 * the document only if it does not throw.
 */
import { getUserContext } from '../../../sdk/context/current';
import { getUserRole } from '../../../sdk/data/authority/authority';
import { writeNotAuthorized } from '../../../sdk/data/write-check';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import type { Table } from '../../../sdk/orm/table/table';
import type { Row } from '../../../sdk/orm/types';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { SaveButton } from '../../components/save-button';

export function RecordSaveButton<T extends Row>({ doc }: { doc: EditableDoc<T> }) {
  async function save(): Promise<void> {
    await assertMayWrite(doc.table);
    await doc.save();
  }
  async function remove(): Promise<void> {
    await assertMayWrite(doc.table);
    await doc.delete();
  }
  return <SaveButton doc={doc} onClick={save} onDelete={remove} />;
}

/** A document over the stored row, if there is one. */
export async function openDoc<T extends Row>(
  table: Table<T>,
  id: string,
): Promise<EditableDoc<T> | undefined> {
  const row = await table.get(id);
  // The row came from the table, so saving must treat it as existing. A missing row passes through
  // as it is.
  return row && Object.assign(table.initDoc(row), { isNew: false });
}

/** Fails for a Reader, whose change would look saved here, though no other device would ever take it. */
export async function assertMayWrite<T extends Row>({
  groupId,
  tableName,
}: Table<T>): Promise<void> {
  // A table without a group has no group role to look up, so the write may go ahead.
  if (!groupId) return;
  const userContext = await getUserContext();
  const role = await getUserRole(groupId, userContext.userId, userContext);
  // Roles are compared by rank: Writer itself passes, whatever lies below it is refused.
  if (role < GroupMemberRole.Writer)
    throw writeNotAuthorized(tableName, 'you cannot change anything in this group');
}
