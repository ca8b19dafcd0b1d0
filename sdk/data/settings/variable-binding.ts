import { getUserContext } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { type Observable, type ObservableSubscription, observable } from '../../events/observable';
import { onReconnect } from '../../events/outages';
import type { SaveOptions } from '../../orm/types';
import { copyValue } from '../../util/copy-value';
import { deepEqual } from '../../util/deep-equal';
import type { PersistentVarScope } from './names';
import { trackVariableWrite } from './pending-writes';
import { watchVariableRow } from './row-watchers';
import { type VariableDeclaration, VariableRow } from './variable-row';

export interface PersistentVar<Value = unknown> extends Observable<Value> {
  /** The load; afterwards, the end of the writes so far. Await it before setting a value. */
  loadingPromise: Promise<PersistentVar<Value>>;
  /** Tries a failed load again, and fails if that does. `loadingPromise` completes all the same. */
  ensureLoaded(): Promise<void>;
  /** Deletes the row and goes back to the default. */
  delete(): Promise<void>;
}

export interface PersistentVarOptions<Value = unknown> {
  defaultValue?: Value;
  /** A value already read from the store. Given, even as absent, it saves the first read. */
  dbValue?: Value;
  /** Stored encrypted. Once loaded or saved, the variable holds the encrypted text. */
  isSecret?: boolean;
  /** Who decides on new values: by default the user, with `UNASKED` the program by itself. Only the host heeds it. */
  decidedBy?: Readonly<SaveOptions>;
  userContext?: UserContext;
  /** When absent, the group scopes follow the active group. */
  dataContext?: DataContext;
}

/** Keeps an observable and its row in step: loads it, writes its changes in turn, follows events. */
export class VariableBinding {
  readonly variable: PersistentVar;
  readonly #declaration: VariableDeclaration;
  readonly #onScopeLost: () => void;
  #row?: VariableRow;
  #stopWatching?: () => void;
  #activeGroupSubscription?: ObservableSubscription;
  #loadFailure?: { error: unknown };
  /** The write that holds the newest value for a row; earlier ones have nothing left to do. */
  readonly #newestWritesByRow = new Map<VariableRow, object>();
  /** The stored value being handed to the observable, which must not be written back. */
  #showing?: { value: unknown };

  constructor(
    name: string,
    scope: PersistentVarScope,
    options: PersistentVarOptions,
    onScopeLost: () => void,
  ) {
    const { defaultValue, isSecret, decidedBy } = options;
    this.#declaration = { name, scope, defaultValue: copyValue(defaultValue), isSecret, decidedBy };
    this.#onScopeLost = onScopeLost;
    this.variable = Object.assign(
      observable('dbValue' in options ? options.dbValue : defaultValue),
      {
        loadingPromise: this.#load(options).then(() => this.variable),
        ensureLoaded: () => this.#ensureLoaded(options),
        delete: () => this.#delete(),
      },
    );
    onReconnect(() => this.#readAgain(options));
  }

  async #load(options: PersistentVarOptions): Promise<void> {
    try {
      const { dataContext } = options;
      const userContext = await (options.userContext ??
        dataContext?.userContext ??
        getUserContext());
      const row = this.#bind(dataContext ?? userContext.defaultDataContext());
      if (!dataContext && this.#declaration.scope.startsWith('group')) {
        this.#activeGroupSubscription ??= userContext.defaultDataContext.subscribe((active) =>
          this.#switchTo(active),
        );
      }
      if (!('dbValue' in options)) {
        await row.read();
        this.#show(row);
      }
      this.variable.subscribe((value) => this.#write(value));
      this.#loadFailure = undefined;
    } catch (error) {
      this.#loadFailure = { error };
      this.#logLoadFailure(error);
    }
  }

  async #ensureLoaded(options: PersistentVarOptions): Promise<void> {
    // A failure here is that of an earlier write, whose own caller has been told.
    await this.variable.loadingPromise.catch(() => {});
    if (!this.#loadFailure) return;
    this.#append(async () => {
      if (this.#loadFailure) await this.#load(options); // unless another caller's try has worked
    });
    await this.variable.loadingPromise;
    if (this.#loadFailure) throw this.#loadFailure.error;
  }

  #bind(about: DataContext): VariableRow {
    const row = new VariableRow(this.#declaration, about);
    this.#row = row;
    this.#stopWatching?.();
    this.#stopWatching = watchVariableRow(row.store, row.names, (event) => {
      if (!row.apply(event)) return;
      if (event.dataObject.scope !== this.#declaration.scope) this.#onScopeLost();
      this.#showUnlessGone(row);
    });
    return row;
  }

  #readAgain(options: PersistentVarOptions): void {
    this.#append(async () => {
      const row = this.#row;
      if (!row || this.#loadFailure) await this.#load(options);
      else await this.#refresh(row, () => this.#showUnlessGone(row));
    });
  }

  /** Writes that are under way still go to the group for which their values were set. */
  #switchTo(active: DataContext): void {
    const row = this.#bind(active);
    this.#append(() => this.#refresh(row, () => this.#show(row)));
  }

  async #refresh(row: VariableRow, show: () => void): Promise<void> {
    try {
      await row.read();
      show();
    } catch (error) {
      this.#logLoadFailure(error);
    }
  }

  #write(value: unknown): void {
    const row = this.#row;
    if (!row || (this.#showing && Object.is(this.#showing.value, value))) return;
    const write = {};
    this.#newestWritesByRow.set(row, write);
    const isNewest = () => this.#newestWritesByRow.get(row) === write;
    this.#append(async () => {
      if (!isNewest()) return;
      try {
        await row.write(value);
      } finally {
        if (isNewest()) this.#newestWritesByRow.delete(row);
      }
      this.#showUnlessGone(row);
    });
  }

  async #delete(): Promise<void> {
    const rowWhenAsked = this.#row;
    this.#append(async () => {
      const row = rowWhenAsked ?? this.#row;
      if (!row) return;
      // biome-ignore lint/plugin: not a table
      await row.delete();
      this.#showUnlessGone(row);
    });
    await this.variable.loadingPromise;
  }

  /** A failure reaches whoever waits for that step; the next step runs all the same. */
  #append(step: () => Promise<void>): void {
    const end = this.variable.loadingPromise.then(step, step).then(() => this.variable);
    trackVariableWrite(end);
    this.variable.loadingPromise = end;
  }

  /** Shows the row's value. If the row has gone, a variable without a default keeps the value that it has. */
  #showUnlessGone(row: VariableRow): void {
    if (row.isSaved || this.#declaration.defaultValue !== undefined) this.#show(row);
  }

  #show(row: VariableRow): void {
    // The echo of an earlier write must not take the place of a value that is still to be written.
    if (row !== this.#row || this.#newestWritesByRow.has(row)) return;
    if (deepEqual(this.variable(), row.value)) return;
    this.#showing = { value: copyValue(row.value) };
    try {
      this.variable(this.#showing.value);
    } finally {
      this.#showing = undefined;
    }
  }

  #logLoadFailure(error: unknown): void {
    const { name } = this.#declaration;
    console.error(`an unexpected occurred while loading a persistent var: ${name}`, error);
  }
}
