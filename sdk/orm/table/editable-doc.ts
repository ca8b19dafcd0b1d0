import { type Observable, observable } from '../../events/observable';
import { copyValue } from '../../util/copy-value';
import { platform } from '../../util/platform';
import { fieldValue } from '../field-value';
import { validatingStoredRow } from '../schema/id-schema';
import { FieldType, type Row } from '../types';
import type { Table } from './table';

export interface DocMembers<T extends Row> {
  isNew: boolean;
  readonly table: Table<T>;
  /** Counts the changes since the last load or save. */
  readonly q: Observable<number>;
  readonly qs: { readonly [Name in keyof T]-?: Observable<T[Name]> };
  readonly validationError: Observable<unknown>;
  /** Takes the members of a record, or of the stored row with the id (by default, its own). */
  load(idOrRecord?: string | Partial<T>): Promise<EditableDoc<T>>;
  toJS(): T;
  validate(): T;
  save(): Promise<EditableDoc<T>>;
  delete(): Promise<EditableDoc<T>>;
  displayValue(): string;
  primaryKey(): string;
  hasChanges(): boolean;
}

/** A row being edited: each member is a property backed by an observable. */
export type EditableDoc<T extends Row = Row> = T & DocMembers<T>;

export function initDoc<T extends Row>(record: Partial<T>, table: Table<T>): EditableDoc<T>;
export function initDoc(record: Row, table: Table): EditableDoc {
  const fieldNames = table.metaData.fields.map(({ name }) => name);
  const changeCount = observable(0);
  const valuesByName = new Map<string, Observable<unknown>>();
  for (const name of new Set([...fieldNames, ...Object.keys(record)])) {
    const value = observable(fieldValue(record, name));
    value.subscribe((changed) => {
      record[name] = changed;
      changeCount(changeCount() + 1);
    });
    valuesByName.set(name, value);
  }

  function take(loaded: Row): void {
    for (const [name, value] of Object.entries(loaded)) {
      if (value === undefined) continue;
      record[name] = value;
      if (valuesByName.has(name)) valuesByName.get(name)!(value);
      else if (!(name in doc)) doc[name] = value;
    }
  }

  function takeStored(stored: Row): EditableDoc {
    take(stored);
    doc.isNew = false;
    changeCount(0);
    return doc;
  }

  const doc: EditableDoc = {
    isNew: true,
    table,
    q: changeCount,
    qs: Object.fromEntries(valuesByName),
    validationError: observable<unknown>(null),

    async load(idOrRecord) {
      if (idOrRecord && typeof idOrRecord === 'object') {
        take(idOrRecord);
        return doc;
      }
      const id = idOrRecord || doc.primaryKey();
      if (!id) return doc;
      const stored = await table.get(id);
      if (!stored) throw new Error(`Could not find doc for ${table.tableName}:${id}`);
      return takeStored(stored);
    },

    toJS() {
      const fields = fieldNames.map((name) => [name, valuesByName.get(name)!()]);
      return copyValue({ ...record, ...Object.fromEntries(fields) });
    },

    validate() {
      const copy = doc.toJS();
      doc.validationError(null);
      const { error } = validatingStoredRow(() => table.schema.safeParse(copy));
      if (!error) return copy;
      doc.validationError(error);
      throw error;
    },

    async save() {
      return takeStored(await table.save(doc.validate()));
    },

    async delete() {
      changeCount(0);
      await table.delete(doc.primaryKey());
      return doc;
    },

    displayValue: () =>
      table.metaData.fields.find(({ type }) => type === FieldType.string)?.name ??
      'display value not configured',
    primaryKey: () =>
      table.getRecordId({ [table.primaryKeyName]: doc.qs[table.primaryKeyName]!() }),
    hasChanges: () => doc.isNew || changeCount() !== 0,
  };

  for (const [name, value] of valuesByName) {
    // A member named like one of the document's own, such as "table", is reached through `qs`.
    if (Object.hasOwn(doc, name)) continue;
    Object.defineProperty(doc, name, {
      enumerable: true,
      get: () => value(),
      set: (changed) => value(changed),
    });
  }
  return doc;
}

if (platform.window) Object.assign(platform.window, { initDoc });
