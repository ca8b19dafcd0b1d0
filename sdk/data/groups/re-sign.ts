import type { DataContext } from '../../context/data-context';
import { addSignatureToObject, signedByKey as signingKeyOf } from '../../crypto/signatures';
import { validateTableDefinitionRecord } from '../../orm/schema/definition-rules';
import type { TableDefinitionRecord } from '../../orm/table/definitions';
import type { Table } from '../../orm/table/table';
import type { DataFilter, Row, SaveOptions } from '../../orm/types';
import { UNASKED } from '../../orm/unasked';
import { errorMessage } from '../../util/errors';
import { nextTurn } from '../../util/timers';
import { followerOf } from '../authority/followers';
import { authorityTables } from '../authority/tables';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import { SignedPackageTable } from '../signing/signed-package-table';
import { type SignedRow, stampSignAndSave } from '../signing/signed-save';
import { TableDefinitions } from '../table-definitions';
import { ENDS_OWN_ROLE, endsOwnRole } from './approvals';
import { type GroupMember, GroupMembers } from './members';
import { isForSignersKey } from './membership';

export interface ResignReport {
  /** How many rows were signed again, by table name. */
  resigned: Record<string, number>;
  /** The rows that could not be signed, with the reason. An entry without a record id stands for a whole table. */
  refused: { table: string; recordId?: string; error: string }[];
}

export interface ResignOptions {
  /** Limits it to the rows that this key signed. */
  signedByKey?: string;
  /** The key to sign with, when it is not yet the one that the host's signers use. */
  secretKey?: string;
  /** The signatures of rows that stay as they are. */
  except?: ReadonlySet<string>;
  exceptMembers?: boolean;
}

type AuthorityTable<T extends SignedRow> = Table<T> & {
  signAndSave(row: NoInfer<T>, options?: SaveOptions): Promise<T>;
};

/** The store answers without ever leaving the event loop, so a long run must pause by itself. Each row waits for the disk. */
const ROWS_BETWEEN_PAUSES = 10;

/** Signs again the rows that say who may do what in a group. A refused row does not stop the rest. */
export async function resignGroupAuthority(
  groupContext: DataContext,
  { exceptMembers, secretKey, ...wanted }: ResignOptions = {},
): Promise<ResignReport> {
  const { groupId } = groupContext;
  if (!groupId) throw new Error('resignGroupAuthority needs a group context');
  const report: ResignReport = { resigned: {}, refused: [] };
  const options = { ...UNASKED, saveAsSnapshot: true, restoreIfDeleted: true };

  async function resignTable<T extends SignedRow>(
    table: AuthorityTable<T>,
    filter: DataFilter,
    signByHost = (row: T): Promise<T> => table.signAndSave(row, options),
  ): Promise<void> {
    report.resigned[table.tableName] = 0;
    await resignEach(table, await table.list(filter), wanted, report, async (row) =>
      secretKey
        ? stampSignAndSave(table, (it) => addSignatureToObject(it, secretKey), row, options, row)
        : signByHost(row),
    );
  }

  await resignTable(authorityTables(groupContext).groups, { groupId });
  const members = GroupMembers(groupContext);
  const repeat = async (member: GroupMember) => {
    const isOwn = member.userId === groupContext.userContext.userId;
    if (!isOwn && isForSignersKey(member)) throw new Error('This role is for the key of its giver');
    if (await endsOwnRole(groupContext, member)) throw new Error(ENDS_OWN_ROLE);
    const { keys } = await followerOf(groupContext).current();
    return members.repeat({ ...member, publicKey: keys.get(member.userId) ?? member.publicKey });
  };
  if (!exceptMembers) await resignTable(members, { groupId }, repeat);
  await resignTable(Packages(groupContext), {});
  await resignTable(PackageVersions(groupContext), {});
  return report;
}

/** Signs the user's own rows in every owner-signed table again, after their key changed. */
export async function resignSignedPackageRows(
  groupContext: DataContext,
  { secretKey, ...wanted }: ResignOptions & { secretKey: string },
): Promise<ResignReport> {
  if (!groupContext.groupId) throw new Error('resignSignedPackageRows needs a group context');
  const report: ResignReport = { resigned: {}, refused: [] };
  for (const definition of await TableDefinitions(groupContext).list()) {
    if (definition.deleted || !definition.metaData.signedBy) continue;
    try {
      const table = await signedTableOf(groupContext, definition);
      const ownRows = await table.list({ [table.ownerField]: groupContext.userContext.userId });
      const resign = (row: Row) => SignedPackageTable.resign(table, row, secretKey);
      const keyOf = (row: Row) => table.signingKeyOf(row);
      await resignEach(table, ownRows, wanted, report, resign, keyOf);
    } catch (error) {
      report.refused.push({ table: definition.name, error: errorMessage(error) });
    }
  }
  return report;
}

async function signedTableOf(
  { tableContainer }: DataContext,
  definition: TableDefinitionRecord,
): Promise<SignedPackageTable> {
  validateTableDefinitionRecord(definition);
  let table: Table | null;
  try {
    table = tableContainer.getTableByName(definition.name);
  } catch {
    table = await tableContainer.getFallbackTable(definition.name);
  }
  if (table instanceof SignedPackageTable) return table;
  throw new Error('not a signed table on this device');
}

async function resignEach<T extends Row>(
  table: Table<T>,
  listed: readonly T[],
  { signedByKey, except }: Pick<ResignOptions, 'signedByKey' | 'except'>,
  report: ResignReport,
  resign: (row: T) => Promise<unknown>,
  keyOf: (row: T) => string | undefined | Promise<string | undefined> = signingKeyOf,
): Promise<void> {
  const { tableName } = table;
  for (const [index, recordId] of listed.map((row) => table.getRecordId(row)).entries()) {
    if (index > 0 && index % ROWS_BETWEEN_PAUSES === 0) await nextTurn();
    try {
      // Read again: a fresh signature on the listed copy would undo a removal that came meanwhile.
      const row = await table.get(recordId);
      if (!row || (signedByKey && (await keyOf(row)) !== signedByKey)) continue;
      if (except?.has(String(row.signature))) continue;
      await resign(row);
      report.resigned[tableName] = (report.resigned[tableName] ?? 0) + 1;
    } catch (error) {
      report.refused.push({ table: tableName, recordId, error: errorMessage(error) });
    }
  }
}
