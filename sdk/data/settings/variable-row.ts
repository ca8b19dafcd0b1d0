import type { DataContext } from '../../context/data-context';
import { repeatAfterOutage } from '../../events/outages';
import { escapeFilterText } from '../../orm/query/filter-operands';
import type { DataChangedEvent, SaveOptions } from '../../orm/types';
import { ASKED } from '../../orm/unasked';
import { copyValue } from '../../util/copy-value';
import { deepEqual } from '../../util/deep-equal';
import { errorMessage } from '../../util/errors';
import { isDeterministicPvarId } from '../../util/ids';
import { isWriteRefusal } from '../write-check';
import { isDeviceScope, type PersistentVarScope, persistentVarStorageNames } from './names';
import { type PersistentVarRow, PersistentVars } from './persistent-vars-table';

export interface VariableDeclaration {
  readonly name: string;
  readonly scope: PersistentVarScope;
  readonly defaultValue?: unknown;
  /** When absent, the stored row says. */
  readonly isSecret?: boolean;
  /** Who sets it: `ASKED` unless something else is given. */
  readonly decidedBy?: Readonly<SaveOptions>;
}

/** What a variable knows of its row while one data context is the one that it is about. */
export class VariableRow {
  readonly store: DataContext;
  readonly names: readonly [usual: string, ofScope: string];
  readonly #variable: VariableDeclaration;
  #freeName: string;
  #isSecret?: boolean;
  /** Our own copy: callers change values in place, which must still count as a difference. */
  #saved?: PersistentVarRow;

  constructor(variable: VariableDeclaration, about: DataContext) {
    this.store = variable.scope === 'group' ? about : about.userContext.userDataContext;
    this.names = persistentVarStorageNames(variable.name, variable.scope, about.dataContextId);
    [this.#freeName] = this.names;
    this.#variable = variable;
    this.#isSecret = variable.isSecret;
  }

  get isSaved(): boolean {
    return this.#saved !== undefined;
  }

  get value(): unknown {
    return this.#saved ? this.#saved.value.value : this.#variable.defaultValue;
  }

  async read(): Promise<void> {
    const table = PersistentVars(this.store);
    let row = await this.#find();
    if (row) this.#isSecret = this.#variable.isSecret ?? row.isSecret;
    if (row && !isDeterministicPvarId(row.persistentVarId))
      row = await storedIfAllowed(row, table.migrateLegacyId(row));
    this.#saved = copyValue(row);
  }

  /** Saves a new value. The default never creates a row. */
  async write(value: unknown): Promise<void> {
    if (!this.#saved) await this.read();
    if (deepEqual(value, this.value)) return;
    try {
      await this.#save(value);
    } catch (error) {
      await this.#recoverFromFailedSave(this.#rowWith(value), error);
    }
  }

  async delete(): Promise<void> {
    // Deletes every row of the variable: behind the first, an earlier one would come into view.
    for (await this.read(); this.#saved; await this.read())
      await PersistentVars(this.store).delete(this.#saved.persistentVarId, ASKED);
  }

  /** Answers whether the event was about our row. */
  apply({ op, dataObject }: DataChangedEvent<PersistentVarRow>): boolean {
    const saved = this.#saved;
    const isKnown = saved?.persistentVarId === dataObject.persistentVarId;
    const isOurs = op !== 'delete' && dataObject.scope === this.#variable.scope;
    if (!isKnown && !(isOurs && (!saved || isLater(dataObject, saved)))) return false;
    this.#saved = op === 'delete' ? undefined : copyValue(dataObject);
    return true;
  }

  async #save(value: unknown): Promise<void> {
    const { decidedBy = ASKED } = this.#variable;
    const replaced = this.#saved?.value;
    let isRepeated = false;
    await repeatAfterOutage(async () => {
      if (isRepeated) {
        await this.read();
        // The row has changed: ours was stored after all, or somebody else's is newer.
        if (!deepEqual(this.#saved?.value, replaced)) return;
      }
      isRepeated = true;
      const table = PersistentVars(this.store);
      this.#saved = copyValue(
        await table.save(this.#rowWith(value), { ...decidedBy, weakInsert: true }),
      );
    });
  }

  #rowWith(value: unknown): PersistentVarRow {
    return {
      persistentVarId: '',
      name: this.#freeName,
      scope: this.#variable.scope,
      ...this.#saved,
      value: { value },
      // A declared secret is never written in the clear, even when the row was stored plain.
      isSecret: this.#variable.isSecret || (this.#saved ? this.#saved.isSecret : this.#isSecret),
    };
  }

  /** Finds the variable's own row. One of another scope may be another variable's, or somebody's choice. */
  async #find(): Promise<PersistentVarRow | undefined> {
    const table = PersistentVars(this.store);
    const [usual, ofScope] = this.names;
    const rows = await table.list({ name: { $in: this.names.map(escapeFilterText) } });
    const isOurs = ({ scope }: PersistentVarRow) => scope === this.#variable.scope;
    const other = rows.find((row) => row.name === usual && !isOurs(row));
    this.#freeName = other ? ofScope : usual;
    const [first, second] = rows.filter(isOurs);
    const ours = first && second && isLater(second, first) ? second : first;
    if (ours || !other || !isDeviceScope(other.scope) || isDeviceScope(this.#variable.scope))
      return ours;
    await table.moveBehindShared(other);
    return this.#find();
  }

  async #recoverFromFailedSave(row: PersistentVarRow, error: unknown): Promise<void> {
    const { name } = this.#variable;
    if (errorMessage(error).includes('UNIQUE constraint failed')) {
      console.warn(
        `Detected UNIQUE constraint failed error when saving persistent var, reloading and retrying: ${name}`,
      );
      return this.read();
    }
    const details = row.isSecret ? { name } : { name, value: row.value.value, row };
    console.error('Error saving persistent var', details, error);
    throw error;
  }
}

/** Two devices that were apart may each have made a row for one variable. All must show the same, also of one moment. */
function isLater(row: PersistentVarRow, other: PersistentVarRow): boolean {
  const [time, otherTime] = [row.modifiedAt ?? 0, other.modifiedAt ?? 0];
  return time > otherTime || (time === otherTime && row.name > other.name);
}

/** Answers the row as stored, or as it was if this user may not write it: a group's Reader goes on with that. */
async function storedIfAllowed(
  row: PersistentVarRow,
  storing: Promise<PersistentVarRow>,
): Promise<PersistentVarRow> {
  try {
    return await storing;
  } catch (error) {
    if (isWriteRefusal(error)) return row;
    throw error;
  }
}
