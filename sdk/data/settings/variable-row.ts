import type { DataContext } from '../../context/data-context';
import { repeatAfterOutage } from '../../events/outages';
import { escapeFilterText } from '../../orm/query/filter-operands';
import type { DataChangedEvent } from '../../orm/types';
import { UNASKED } from '../../orm/unasked';
import { copyValue } from '../../util/copy-value';
import { deepEqual } from '../../util/deep-equal';
import { errorMessage } from '../../util/errors';
import { isDeterministicPvarId } from '../../util/ids';
import { isWriteRefusal } from '../write-check';
import { type PersistentVarScope, persistentVarStorageName } from './names';
import { type PersistentVarRow, PersistentVars } from './persistent-vars-table';

export interface VariableDeclaration {
  readonly name: string;
  readonly scope: PersistentVarScope;
  readonly defaultValue?: unknown;
  /** When absent, the stored row says. */
  readonly isSecret?: boolean;
}

/** What a variable knows of its row while one data context is the one that it is about. */
export class VariableRow {
  readonly store: DataContext;
  readonly storedName: string;
  readonly #variable: VariableDeclaration;
  #isSecret?: boolean;
  /** Our own copy: callers change values in place, which must still count as a difference. */
  #saved?: PersistentVarRow;

  constructor(variable: VariableDeclaration, about: DataContext) {
    this.store = variable.scope === 'group' ? about : about.userContext.userDataContext;
    this.storedName = persistentVarStorageName(variable.name, variable.scope, about.dataContextId);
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
    let row = await table.findOne({ name: escapeFilterText(this.storedName) });
    if (row) this.#isSecret = this.#variable.isSecret ?? row.isSecret;
    if (row && row.scope !== this.#variable.scope) row = await this.#resetToOurScope(row);
    if (row && !isDeterministicPvarId(row.persistentVarId))
      row = await storedIfAllowed(row, table.migrateLegacyId(row));
    this.#saved = copyValue(row);
  }

  /** A default never creates a row. */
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
    if (!this.#saved) await this.read();
    if (this.#saved) await PersistentVars(this.store).delete(this.#saved.persistentVarId);
    this.#saved = undefined;
  }

  /** Answers whether the event was about our row. */
  apply({ op, dataObject }: DataChangedEvent<PersistentVarRow>): boolean {
    if (this.#saved && this.#saved.persistentVarId !== dataObject.persistentVarId) return false;
    this.#saved = op === 'delete' ? undefined : copyValue(dataObject);
    return true;
  }

  async #save(value: unknown): Promise<void> {
    const replaced = this.#saved?.value;
    let isRepeated = false;
    await repeatAfterOutage(async () => {
      if (isRepeated) {
        await this.read();
        // Ours was stored after all, or somebody else's is newer.
        if (!deepEqual(this.#saved?.value, replaced)) return;
      }
      isRepeated = true;
      const table = PersistentVars(this.store);
      this.#saved = copyValue(await table.save(this.#rowWith(value), { weakInsert: true }));
    });
  }

  #rowWith(value: unknown): PersistentVarRow {
    return {
      persistentVarId: '',
      name: this.storedName,
      scope: this.#variable.scope,
      ...this.#saved,
      value: { value },
      // Even when the row was stored plain: a declared secret is never written in the clear.
      isSecret: this.#variable.isSecret || (this.#saved ? this.#saved.isSecret : this.#isSecret),
    };
  }

  #resetToOurScope(row: PersistentVarRow): Promise<PersistentVarRow> {
    const { scope, defaultValue } = this.#variable;
    console.warn(
      `${this.storedName}: resetting the persistent var to its default under scope ${scope} (it was stored as ${row.scope}).  If this is unexpected there could be two different persistent variables using the same name`,
    );
    const reset = { ...row, scope, isSecret: this.#isSecret, value: { value: defaultValue } };
    // Another device may have reset it long ago, and its user have set it since.
    return storedIfAllowed(reset, PersistentVars(this.store).save(reset, UNASKED));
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

/** A group's Reader may not bring a row up to date, but can go on with it. */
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
