/*
 * Builds the write check for tables whose metadata names a signedBy field, and keeps it registered
 * under the table's full name. The lookup reuses a built check until the table's rules change,
 * then replaces it. The check itself throws at the first rule that a row breaks: plain field
 * comparisons first, then the stored form, then the derived id, and last the signer and their role
 * in the group.
 */
import { canonicalJSONString } from '../crypto/canonical-json';
import { signedPackageRowForStorage } from '../data/signing/signed-row-form';
import { type RowIdentity, signedRowIdFor } from '../data/signing/signed-row-id';
import {
  getTableWriteCheck,
  registerTableWriteCheck,
  writeNotAuthorized,
} from '../data/write-check';
import { packageScopedTableId } from '../orm/schema/definition-rules';
import { hasOtherVersions } from '../orm/sql/statements';
import type { ITableMetaData, Row, TableWriteCheck } from '../orm/types';
import { GroupMemberRole } from '../system/levels';
import { deepEqual } from '../util/deep-equal';
import { failureToText } from '../util/errors';
import { getFullTableName } from '../util/full-table-name';
import { hasIdForm } from '../util/ids';
import { signerBehind } from './counted-signer';

/**
 * Holds the metadata behind each check built here. A registered check without an entry was
 * registered by other code.
 */
const metaDataByBuiltCheck = new WeakMap<TableWriteCheck, ITableMetaData>();

/** The check in force for a table. That of an owner-signed one follows its definition. */
export function tableWriteCheckFor(metaData: ITableMetaData): TableWriteCheck | undefined {
  const tableName = getFullTableName(metaData);
  const registered = getTableWriteCheck(tableName);
  const builtFor = registered && metaDataByBuiltCheck.get(registered);
  // A check registered elsewhere wins, even where the metadata names a signedBy.
  if (registered && !builtFor) return registered;
  if (!metaData.signedBy) return undefined;
  // The built check has captured its metadata, so after a change of fields or version it would go
  // on comparing rows with the old ones.
  if (builtFor && hasSameRules(builtFor, metaData)) return registered;

  const check = signedTableWriteCheck(metaData);
  metaDataByBuiltCheck.set(check, metaData);
  registerTableWriteCheck(tableName, check);
  return check;
}

/** Accepts a row only as its owner signed it for this group and table, under an id of their own. */
export function signedTableWriteCheck(metaData: ITableMetaData): TableWriteCheck {
  const { name, packageId = '', primaryKeyName, signedBy, signedKey } = metaData;
  const tableName = getFullTableName(metaData);
  if (!signedBy) throw new Error(`Table ${tableName} isn't a signed table`);
  const tableId = packageScopedTableId(packageId, name);
  const refusal = (reason: string) => writeNotAuthorized(tableName, reason);
  // A row's owner may have signed it with the fields of another version, but always with this key.
  const mayHaveOtherFields = hasOtherVersions(metaData);
  // With signedKey ['day'] and fields day and note, a table with other versions keeps only day
  // here. Without a signedKey it keeps none.
  const fields = metaData.fields.filter(
    (field) => !mayHaveOtherFields || signedKey?.includes(field.name),
  );

  // Serves synchronous work only: the rejection of a promise would pass by this catch.
  function orRefuse<Result>(reason: string, compute: () => Result): Result {
    try {
      return compute();
    } catch (error) {
      throw refusal(`${reason}: ${failureToText(error)}`);
    }
  }

  return async (stored, incoming, options) => {
    const { dataContext, recordId } = options;
    // Outside a group nothing is checked, deletions included.
    if (!dataContext.groupId) return;
    if (!incoming) throw refusal("rows in a signed table aren't deleted");
    const owner = incoming[signedBy];
    if (typeof owner !== 'string' || !hasIdForm(owner))
      throw refusal(`"${signedBy}" must name the row's owner`);
    if (incoming[primaryKeyName] !== recordId) throw refusal("the row's id isn't the record's");
    if (stored && stored[signedBy] !== owner) {
      throw refusal('the row on record belongs to another member');
    }
    // Missing, fractional and text values fail here, so the comparison of times below works on
    // exact numbers.
    if (!Number.isSafeInteger(incoming.signedAt)) throw refusal('the row has no signing time');
    if (incoming.signedContextId !== dataContext.groupId || incoming.signedTableId !== tableId) {
      throw refusal('signature is for another context or table');
    }
    // A row of the same time passes: the change ids decide then, as between any two changes.
    if (Number(incoming.signedAt) < Number(stored?.signedAt ?? 0)) {
      // With 200 on record, 199 is refused and 200 passes. With no row on record the floor is 0.
      throw refusal('signed before the row on record');
    }

    const form = orRefuse("the row doesn't fit the table", () =>
      signedPackageRowForStorage({ ...metaData, fields }, incoming, undefined, stored),
    );
    // The form then covers the key fields but not the others, which are taken from the row itself
    // and so compare equal.
    const expected = mayHaveOtherFields ? { ...incoming, ...form } : form;
    if (canonicalJSONString(expected) !== canonicalJSONString(incoming)) {
      throw refusal('the signed row differs from its stored form');
    }
    const id = orRefuse("the row's id can't be checked", () =>
      derivedIdOf({ name, signedBy, signedKey }, incoming),
    );
    if (id !== recordId) throw refusal("the row's id isn't derived from its owner and key");

    const vouching = { ...options, ownerId: String(owner) };
    // The only asynchronous step comes last, so a row that fails the rules above costs no lookup.
    const { signer, signerRole } = await signerBehind(tableName, incoming, vouching);
    if (signer !== owner) throw refusal(`signed by ${signer}, not by its owner ${owner}`);
    if (signerRole < GroupMemberRole.Writer) throw refusal(`${owner} isn't a Writer in the group`);
  };
}

function derivedIdOf(identity: RowIdentity, row: Row): string {
  // The key fields already determine the id, so a seed beside them is an error, which the caller
  // turns into a refusal.
  if (identity.signedKey && row.signedIdSeed !== undefined) {
    throw new Error('a row with key fields has no id seed');
  }
  return signedRowIdFor(identity, row, row.signedIdSeed);
}

function hasSameRules(a: ITableMetaData, b: ITableMetaData): boolean {
  // A change in any of these makes the next lookup build a new check. Other changes in the
  // metadata leave the registered one in force.
  const members = ['primaryKeyName', 'signedBy', 'signedKey', 'fields', 'versionNumber'] as const;
  return members.every((member) => deepEqual(a[member], b[member]));
}
