import { DERIVED_ROW_ID_PREFIX } from '../../sdk/data/derived-row-id';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { isFileReferenceField } from '../../sdk/orm/schema/fields';
import { type Field, FieldType } from '../../sdk/orm/types';
import { ID_LENGTH } from '../../sdk/util/id-digits';
import { isPlainObject } from '../../sdk/util/plain-object';

const DERIVED_ID = new RegExp(`${DERIVED_ROW_ID_PREFIX}[0-9a-z]{21}`, 'gi');
const { id, string, object, any } = FieldType;
const TYPES_WITH_TEXT: ReadonlySet<FieldType> = new Set([id, string, object, any]);

/** The fields of a table that may name a file: a package may keep an id wherever a text fits, as in Markdown. */
export function referenceFields(tableName: string, fields: readonly Field[]): Field[] {
  const isOfPackage = isPackageTableName(tableName) || tableName === PersistentVars.metaData.name;
  return fields.filter((field) => declaresReferences(field) || (isOfPackage && mayHoldText(field)));
}

export function isPackageTableName(tableName: string): boolean {
  return /_[0-9a-z]{25}$/i.test(tableName);
}

/** May hold ids that are no file's. */
export function referencedFileIds(fields: readonly Field[], row: unknown): string[] {
  if (!isPlainObject(row)) return [];
  const ids = declaredFileIds(fields, row);
  for (const field of fields) {
    if (mayHoldText(field)) for (const id of derivedIdsIn(row[field.name])) ids.push(id);
  }
  return ids;
}

function declaresReferences(field: Field): boolean {
  return isFileReferenceField(field) || (field.fields?.some(declaresReferences) ?? false);
}

function mayHoldText({ type }: Field): boolean {
  return TYPES_WITH_TEXT.has(type);
}

function declaredFileIds(fields: readonly Field[], row: unknown): string[] {
  if (!isPlainObject(row)) return [];
  return fields.filter(declaresReferences).flatMap((field) => {
    const values = [row[field.name]].flat();
    if (isFileReferenceField(field)) return values.filter((value) => typeof value === 'string');
    return values.flatMap((value) => declaredFileIds(field.fields ?? [], value));
  });
}

/** Finds the derived ids anywhere in a value. No other id is a user's file that could be collected. */
export function derivedIdsIn(root: unknown): string[] {
  if (typeof root === 'string') return derivedIdsInText(root); // most are: every row written is searched
  const ids: string[] = [];
  // A stored value may contain itself, or share one part many times over.
  const seen = new Set<unknown>();
  const search = (value: unknown) => {
    if (typeof value === 'string') {
      for (const id of derivedIdsInText(value)) ids.push(id);
      return;
    }
    if (!(Array.isArray(value) || isPlainObject(value)) || seen.has(value)) return;
    seen.add(value);
    if (Array.isArray(value)) for (const element of value) search(element);
    else {
      for (const name of Object.keys(value)) {
        search(name);
        search(value[name]);
      }
    }
  };
  search(root);
  return ids;
}

function derivedIdsInText(text: string): string[] {
  return (text.length >= ID_LENGTH && text.match(DERIVED_ID)) || [];
}
