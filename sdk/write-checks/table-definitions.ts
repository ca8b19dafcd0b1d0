/*
 * Guards writes to the table of table definitions, so that a signed table stays signed by the same
 * field, under the same name, key and primary key. An incoming definition is compared with the one
 * on record and with all definitions whose name differs at most in case, including rows retained
 * from the same batch. The first broken rule throws a refusal.
 */
import { TableDefinitions } from '../data/table-definitions';
import { writeNotAuthorized } from '../data/write-check';
import { validateTableDefinitionRecord } from '../orm/schema/definition-rules';
import type { TableDefinitionRecord } from '../orm/table/definitions';
import type { ITableMetaData, TableWriteCheck, TableWriteCheckOptions } from '../orm/types';
import { deepEqual } from '../util/deep-equal';
import { failureToText } from '../util/errors';

const refusal = (reason: string) => writeNotAuthorized('TableDefinitions', reason);

const NEVER_DELETED = "a signed table's definition can't be deleted";

/** Definitions carry no signature, so none may weaken the rules of a table whose rows do. */
export const checkTableDefinition: TableWriteCheck<TableDefinitionRecord> = async (
  stored,
  incoming,
  options,
) => {
  // A deletion comes either as no row at all or as a row marked deleted, and both count.
  if (isSigned(stored) && (!incoming || incoming.deleted)) throw refusal(NEVER_DELETED);
  if (!incoming) return;
  if (isSigned(stored) && stored?.name !== incoming.name) {
    throw refusal("a signed table's identity can't change");
  }
  try {
    // Must precede the signing rules, which read the incoming metaData without testing that it
    // exists.
    validateTableDefinitionRecord(incoming);
  } catch (error) {
    throw refusal(failureToText(error));
  }

  // SQLite ignores case in table names, so all of these would be one table.
  const namesakes = await definitionsNamedLike(incoming.name, options);
  // For an incoming "Notes", a definition named "notes" is an alias, while another "Notes" is an
  // earlier version.
  const aliases = namesakes.filter(({ name }) => name !== incoming.name);
  if (aliases.some((alias) => isSigned(alias) || isSigned(incoming))) {
    throw refusal("a signed table can't have a case alias");
  }
  // An unsigned table may be renamed, and its stored row then isn't among the namesakes. Adding it
  // keeps a rename from bringing in a signedBy.
  const earlier = stored ? [stored, ...namesakes] : namesakes;
  checkSigningIsKept(earlier, incoming.metaData);
  // The first test looked at the stored row. This one stops a signed definition that arrives
  // already marked deleted.
  if (isSigned(incoming) && incoming.deleted) throw refusal(NEVER_DELETED);
  if (aliases.length > 0) throw refusal("a table can't have a case alias");
};

async function definitionsNamedLike(
  name: string,
  { dataContext, retainedRows = [] }: TableWriteCheckOptions<TableDefinitionRecord>,
): Promise<TableDefinitionRecord[]> {
  const similar = await TableDefinitions(dataContext).list({ name: { $matchWords: name } });
  // The query may find more than the name itself, so the exact comparison is made here.
  return [...similar, ...retainedRows].filter(
    (row) => String(row.name).toLowerCase() === name.toLowerCase(),
  );
}

function checkSigningIsKept(earlier: TableDefinitionRecord[], incoming: ITableMetaData): void {
  // An absent signedBy counts as a value too: an unsigned earlier version refuses a signed one,
  // and the reverse.
  if (earlier.some(({ metaData }) => metaData?.signedBy !== incoming.signedBy)) {
    throw refusal("a table is signed from its first version or never; signedBy can't change");
  }
  const signed = earlier.filter(isSigned).map(({ metaData }) => metaData);
  if (signed.some(({ signedKey }) => !deepEqual(signedKey, incoming.signedKey))) {
    throw refusal("a signed table's signedKey can't change");
  }
  if (signed.some(({ primaryKeyName }) => primaryKeyName !== incoming.primaryKeyName)) {
    throw refusal("a signed table's primary key can't change");
  }
}

/** A row of the same batch has not been validated yet, and may lack anything. */
function isSigned(definition: TableDefinitionRecord | undefined): boolean {
  return Boolean(definition?.metaData?.signedBy);
}
