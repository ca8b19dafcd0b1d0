/*
 * Describes a notes table with fixed ids, so that separate processes which build it independently
 * mean the same table. The `Note` type mirrors the default fields.
 */
import { type Field, FieldType, type ITableMetaData } from '../../sdk/orm/types';

export type Note = { noteId: string; title: string; stars?: number; createdAt?: Date };

/** A small package table, the same in every process. */
export function notesMetaData(
  changes: Partial<ITableMetaData> = {},
  moreFields: Field[] = [],
): ITableMetaData {
  // `changes` is spread last and replaces whole properties: giving `fields` there drops both the
  // default fields and `moreFields`.
  return {
    name: 'Notes',
    tableId: '000tbl00notes000000000001',
    packageId: '000package000000000000001',
    primaryKeyName: 'noteId',
    fields: [
      { name: 'noteId', type: FieldType.id },
      { name: 'title', type: FieldType.string },
      { name: 'stars', type: FieldType.number, optional: true },
      { name: 'createdAt', type: FieldType.Date, optional: true },
      ...moreFields,
    ],
    ...changes,
  };
}

/**
 * The table name and package id from above, joined by an underscore. Overrides passed to
 * `notesMetaData` do not alter it.
 */
export const NOTES = 'Notes_000package000000000000001';
