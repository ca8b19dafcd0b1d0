import type { PersistentVarScope } from '../../data/settings/names';
import { type Observable, observable } from '../../events/observable';
import { deepEqual } from '../../util/deep-equal';
import { isFilledText } from '../../util/text';
import type { GuestContext } from '../guest-interface';
import { packageContext } from '../package-context';
import { snapshotPackageValue } from '../snapshot-package-value';

/**
 * A setting that the host keeps for the package. A call without an argument reads it, a call with
 * one writes it.
 *
 * @example
 * const showsDone = userVar('showsDone', { defaultValue: false });
 * showsDone(!showsDone());
 */
export interface PackageVar<Value> extends Observable<Value> {
  /** Resolves when the loads and saves that are pending now are done. Never fails. */
  readonly loadingPromise: Promise<PackageVar<Value>>;
  /** Goes back to the default. */
  delete(): Promise<void>;
}

export interface PackageVarBinding {
  readonly scope: PersistentVarScope;
  readonly name: string;
  readonly defaultValue: unknown;
}

interface PackageVarMaker {
  <Value>(name: string, options: { defaultValue: Value }): PackageVar<Value>;
  <Value>(name: string, options?: { defaultValue?: Value }): PackageVar<Value | undefined>;
}

const storesByKey = new Map<string, VariableStore>();
const storesByVariable = new Map<unknown, VariableStore>();

/** One value on this device, whatever the group. */
export const deviceVar = makerOf('device');
/** One value on all of the user's devices, whatever the group. */
export const userVar = makerOf('user');
/** One value for everybody in the group. */
export const groupVar = makerOf('group');
/** One value for each group on this device. */
export const groupDeviceVar = makerOf('groupDevice');
/** One value for each group on all of the user's devices. */
export const groupUserVar = makerOf('groupUser');

/** The value as the host has it now. Unlike a call of the variable, it fails when the read does. */
export async function readPackageVar<Value>(variable: PackageVar<Value>): Promise<Value> {
  return (await storeOf(variable, 'readPackageVar').read()) as Value;
}

/** Answers once the value is stored. Unlike a call of the variable, it fails when the save does. */
export async function writePackageVar<Value>(
  variable: PackageVar<Value>,
  value: Value,
): Promise<Value> {
  return (await storeOf(variable, 'writePackageVar').write(value)) as Value;
}

/** Answers when every variable declared so far has done its first read. */
export async function bindPackageVars(host: GuestContext): Promise<void> {
  await Promise.all([...storesByKey.values()].map((store) => store.bind(host)));
}

export function packageVarBinding(value: unknown): PackageVarBinding | undefined {
  return storesByVariable.get(value)?.binding;
}

function makerOf(scope: PersistentVarScope): PackageVarMaker {
  return <Value>(name: string, options?: { defaultValue?: Value }) => {
    if (!isFilledText(name)) throw new Error('A package variable needs a name');
    const store =
      storesByKey.get(`${scope}:${name}`) ?? declare(scope, name, options?.defaultValue);
    return store.variable as PackageVar<Value>;
  };
}

function declare(scope: PersistentVarScope, name: string, defaultValue: unknown): VariableStore {
  const store = new VariableStore(Object.freeze({ scope, name, defaultValue }));
  storesByKey.set(`${scope}:${name}`, store);
  storesByVariable.set(store.variable, store);
  const host = packageContext();
  if (host) void store.bind(host);
  return store;
}

function storeOf(variable: unknown, caller: string): VariableStore {
  const store = storesByVariable.get(variable);
  if (!store) throw new Error(`${caller} takes a package variable`);
  return store;
}

/** Keeps one variable's value in memory and the host's copy of it in step. */
class VariableStore {
  readonly binding: PackageVarBinding;
  readonly variable: PackageVar<unknown>;
  #host: GuestContext | undefined;
  /** The end of the loads and saves, which run in turn. Never fails. */
  #idle: Promise<unknown> = Promise.resolve();
  #lastSave: Promise<void> | undefined;
  #pendingSaveCount = 0;
  #readCount = 0;
  /** The value being taken over without a save. A subscriber may answer it with another one. */
  #taken: { value: unknown } | undefined;

  constructor(binding: PackageVarBinding) {
    this.binding = binding;
    const value = Object.assign(observable(binding.defaultValue), { delete: () => this.#delete() });
    this.variable = Object.defineProperty(value, 'loadingPromise', {
      get: () => this.#idle.then(() => this.variable),
    }) as PackageVar<unknown>;
    value.subscribe((next) => {
      if (!this.#taken || !Object.is(this.#taken.value, next)) void this.#save(next);
    });
  }

  bind(host: GuestContext): Promise<unknown> {
    this.#host = host;
    const { scope, name } = this.binding;
    this.#idle = this.#idle
      .then(() => host.watchOwnedPersistentVar(scope, name, () => this.#refresh()))
      .catch((error) => console.error(`Watching package variable "${name}" failed`, error))
      .then(() => this.#refresh());
    return this.#idle;
  }

  async read(): Promise<unknown> {
    await this.#idle;
    return this.#load();
  }

  async write(value: unknown): Promise<unknown> {
    const copy = snapshotPackageValue(value);
    const earlierSave = this.#lastSave;
    this.variable(value);
    await (this.#lastSave === earlierSave ? this.#save(value) : this.#lastSave);
    return copy;
  }

  async #delete(): Promise<void> {
    await this.#idle;
    const saving = this.#save(null);
    this.#take(this.binding.defaultValue);
    await saving;
  }

  #save(value: unknown): Promise<void> | undefined {
    const host = this.#host;
    if (!host) return undefined;
    const { scope, name } = this.binding;
    const earlier = this.#idle;
    const send = async () => {
      const copy = snapshotPackageValue(value);
      await earlier;
      await host.setOwnedPersistentVar(scope, name, copy);
    };
    this.#pendingSaveCount++;
    this.#readCount++; // a read under way began before this value
    this.#lastSave = send();
    this.#idle = this.#lastSave
      .catch((error) => console.error(`Saving package variable "${name}" failed`, error))
      .then(() => earlier)
      .then(() => (--this.#pendingSaveCount === 0 ? this.#refresh() : undefined));
    return this.#lastSave;
  }

  async #refresh(): Promise<void> {
    try {
      await this.#load();
    } catch (error) {
      console.error(`Reading package variable "${this.binding.name}" failed`, error);
    }
  }

  async #load(): Promise<unknown> {
    if (!this.#host) return this.variable();
    const { scope, name, defaultValue } = this.binding;
    const readNumber = ++this.#readCount;
    const stored = (await this.#host.getOwnedPersistentVar(scope, name)) ?? defaultValue;
    const isCurrent = readNumber === this.#readCount && this.#pendingSaveCount === 0;
    if (isCurrent && !deepEqual(stored, this.variable())) this.#take(stored);
    return stored;
  }

  #take(value: unknown): void {
    this.#taken = { value };
    try {
      this.variable(value);
    } finally {
      this.#taken = undefined;
    }
  }
}
