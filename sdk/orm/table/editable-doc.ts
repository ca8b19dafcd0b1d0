import { type Observable, observable } from '../../events/observable';
import { copyValue } from '../../util/copy-value';
import { deepEqual } from '../../util/deep-equal';
import { platform } from '../../util/platform';
import { camelCaseToSpaces, joinNames } from '../../util/text';
import { fieldValue } from '../field-value';
import { FieldType, type Row, type SaveOptions } from '../types';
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

/** The value of a field, as an editor is given it. */
export interface RestatableValue<Value = unknown> extends Observable<Value> {
  /** Replaces the value by the same in another spelling, which does not count as an edit. */
  restate(value: Value): void;
}

/** Writes a document where the table's own `save` is not the way. Answers the row that is stored. */
export type DocWriter<T extends Row = Row> = (
  row: T,
  edits: Partial<T>,
  options?: SaveOptions,
) => Promise<T>;

/**
 * Edits a copy of a row, for days if need be. A save puts only the edited fields on the row as it is by then. Where
 * others have changed one of those too, or deleted the row, the first save fails and says so, and the next one goes
 * ahead.
 */
export function initDoc<T extends Row>(
  record: Partial<T>,
  table: Table<T>,
  write?: DocWriter<T>,
): EditableDoc<T>;
export function initDoc(
  record: Row,
  table: Table,
  write: DocWriter = (row, _edits, options) => table.save(row, options),
): EditableDoc {
  const fieldNames = table.metaData.fields.map(({ name }) => name);
  const changeCount = observable(0);
  let isRestating = false;
  const valuesByName = new Map<string, RestatableValue>();
  for (const name of new Set([...fieldNames, ...Object.keys(record)])) {
    const value = observable(fieldValue(record, name));
    value.subscribe((changed) => {
      record[name] = changed;
      if (!isRestating) changeCount(changeCount() + 1);
    });
    const restateField = (restated: unknown) => restate(name, restated);
    valuesByName.set(name, Object.assign(value, { restate: restateField }));
  }

  /** The row as it was last read. */
  let known = copyEach(currentRow());
  /** The row as it was on show: a screen may fill in defaults, and editors write in their own form. */
  let unedited = copyEach(known);
  /** What the last save sent. It may be stored even if that save failed, as its answer can be lost. */
  let lastEdits: Row = {};
  let isRestoring = false;
  let lastSave: Promise<unknown> = Promise.resolve();
  changeCount.subscribe((count) => {
    if (count === 0) unedited = copyEach(currentRow());
  });

  function currentRow(): Row {
    const fields = fieldNames.map((name) => [name, valuesByName.get(name)!()]);
    return { ...record, ...Object.fromEntries(fields) };
  }

  function restate(name: string, value: unknown): void {
    const isEdited = !deepEqual(valuesByName.get(name)!(), unedited[name]);
    isRestating = true;
    try {
      take(name, value);
    } finally {
      isRestating = false;
    }
    if (!isEdited) unedited[name] = copyValue(value);
  }

  function take(name: string, value: unknown): void {
    record[name] = value;
    if (valuesByName.has(name)) valuesByName.get(name)!(value);
    else if (!(name in doc)) doc[name] = value;
  }

  /** Leaves alone what no longer equals `sent`: it was typed while the save was running. */
  function takeStored(stored: Row, sent?: Row): EditableDoc {
    const typedNames = new Set<string>();
    for (const name of new Set([...fieldNames, ...Object.keys(stored)])) {
      const current = valuesByName.get(name)?.();
      if (sent && !deepEqual(current, sent[name])) typedNames.add(name);
      else if (stored[name] !== undefined) take(name, stored[name]);
      else if (sent && sent[name] === undefined) continue;
      else take(name, known[name] === undefined ? unedited[name] : undefined);
    }
    doc.isNew = false;
    isRestoring = false;
    lastEdits = {};
    known = copyEach(stored);
    unedited = copyEach(currentRow());
    for (const name of typedNames) unedited[name] = known[name];
    changeCount(typedNames.size);
    return doc;
  }

  async function saveEdits(sent: Row): Promise<EditableDoc> {
    const id = table.getRecordId(sent);
    const isSameRow = id === table.getRecordId(known); // else a copy under another id
    const present = id && isSameRow ? await table.get(id) : undefined;
    const edits = Object.fromEntries(
      Object.entries(sent).filter(([name, value]) => !deepEqual(value, unedited[name])),
    );
    if (present) refuseUnseenChanges(present, edits);
    else if (isSameRow) refuseUnseenDelete();

    // A record that was made up for an id, not read and edited, is meant as a whole.
    const isWhole = !present || (doc.isNew && Object.keys(edits).length === 0);
    const row = validate(isWhole ? sent : { ...present, ...edits });
    const options: SaveOptions = {
      ...(isRestoring && { restoreIfDeleted: true }),
      ...(!isWhole && { editedFields: Object.keys(edits) }),
    };
    lastEdits = edits;
    return takeStored(await write(row, edits, options), sent);
  }

  /** Throws if others have changed the edited fields meanwhile. Having told of that, it lets the next save pass. */
  function refuseUnseenChanges(present: Row, edits: Row): void {
    const overtaken = Object.keys(edits).filter((name) => {
      const seen = [undefined, known[name], unedited[name], edits[name], lastEdits[name]];
      return !seen.some((value) => deepEqual(value, present[name]));
    });
    for (const name of Object.keys(edits)) known[name] = copyValue(present[name]);
    if (overtaken.length === 0) return;
    const names = joinNames(overtaken.map(camelCaseToSpaces));
    throw new Error(
      `${names} ${overtaken.length > 1 ? 'were' : 'was'} changed elsewhere meanwhile. Save again to replace that, or discard your changes to see it.`,
    );
  }

  function refuseUnseenDelete(): void {
    if (doc.isNew) return;
    doc.isNew = true;
    isRestoring = true;
    throw new Error('This was deleted elsewhere meanwhile. Save again to bring it back.');
  }

  function validate(row: Row): Row {
    doc.validationError(null);
    const { error } = table.schema.safeParse(row);
    if (!error) return row;
    doc.validationError(error);
    throw error;
  }

  const doc: EditableDoc = {
    isNew: true,
    table,
    q: changeCount,
    qs: Object.fromEntries(valuesByName),
    validationError: observable<unknown>(null),

    async load(idOrRecord) {
      if (idOrRecord && typeof idOrRecord === 'object') {
        for (const [name, value] of Object.entries(idOrRecord)) {
          if (value !== undefined) take(name, value);
        }
        return doc;
      }
      const id = idOrRecord || doc.primaryKey();
      if (!id) return doc;
      const stored = await table.get(id);
      if (!stored) throw new Error(`Could not find doc for ${table.tableName}:${id}`);
      return takeStored(stored);
    },

    toJS: () => copyValue(currentRow()),

    validate: () => validate(doc.toJS()),

    // Saves in turn, each time the values at the call: the caller may clear the form at once.
    async save() {
      const sent = doc.toJS();
      const saving = lastSave.then(() => saveEdits(sent));
      lastSave = saving.catch(() => {});
      return saving;
    },

    async delete() {
      await table.delete(doc.primaryKey());
      changeCount(0);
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

/** Callers also change values in place. By field, since a long text then costs nothing. */
function copyEach(row: Row): Row {
  return Object.fromEntries(Object.entries(row).map(([name, value]) => [name, copyValue(value)]));
}

if (platform.window) Object.assign(platform.window, { initDoc });
