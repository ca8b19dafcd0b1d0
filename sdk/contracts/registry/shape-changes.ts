/*
 * Decides whether two contract definitions have the same shape, and describes the differences
 * member by member. Lists are matched by name where names are unique, so their order does not
 * matter, and otherwise by position. `validateImmutability` builds on this to keep stable versions
 * frozen, while dev versions may still change. The comparison recurses through plain values and
 * hands each property's name down as `key`, because a few properties follow rules of their own.
 */
import { deepEqual } from '../../util/deep-equal';
import { isObject } from '../../util/serial-json';
import { contractKey } from '../contract-key';
import type { ContractDefinition, ContractValidationResult } from '../types';
import { contractError, validationResult } from './validation-result';

const MEMBER_LISTS = [
  ['table', 'tables'],
  ['tool', 'tools'],
  ['observable', 'observables'],
  ['event', 'events'],
] as const;

/** Words for people and the remote-call policy may change in a frozen version. */
const NEVER_COMPARED = new Set([
  'description',
  'usageDescription',
  'remoteAccessLevel',
  'requiresWorkflowRun',
]);

/** Detail that a declaration may leave unsaid without contradicting one that says it. */
const COMPARED_WHEN_BOTH_HAVE_IT = new Set(['fields', 'enumValues', 'value']);

/** One text for each member that was removed, changed or added. */
export function contractShapeChanges(
  before: ContractDefinition,
  after: ContractDefinition,
): string[] {
  return MEMBER_LISTS.flatMap(([label, list]) =>
    memberChanges(label, before[list] ?? [], after[list] ?? []),
  );
}

/** Whether `incoming` may be registered under the key that `existing` holds. */
export function validateImmutability(
  existing: ContractDefinition,
  incoming: ContractDefinition,
): ContractValidationResult {
  // A dev version may be replaced by anything, a stable definition included. Past this line
  // `existing` is stable.
  if (isDevContract(existing)) return validationResult([]);
  const label = `${existing.name} v${existing.version}`;
  const refusal = (message: string) =>
    validationResult([contractError(contractKey(existing.contractId, existing.version), message)]);

  if (isDevContract(incoming)) {
    return refusal(
      `Cannot register a dev version for stable contract ${label} — contract is already frozen`,
    );
  }
  const changes = contractShapeChanges(existing, incoming);
  if (changes.length === 0) return validationResult([]);
  return refusal(
    `Stable contract ${label} is frozen and cannot be modified (${changes.join('; ')})`,
  );
}

export function isDevContract(definition: ContractDefinition): boolean {
  return definition.devTag === 'dev';
}

/**
 * Leaves the property out instead of setting it to undefined. The copy is shallow, so member lists
 * are shared with the argument.
 */
export function withoutDevTag({ devTag: _, ...stable }: ContractDefinition): ContractDefinition {
  return stable;
}

function memberChanges(label: string, before: unknown[], after: unknown[]): string[] {
  const beforeByName = keyByName(before);
  const afterByName = keyByName(after);
  // Without unique names a change cannot be pinned to one member, so the whole list gets a single
  // message.
  if (!beforeByName || !afterByName) {
    return isSameList(before, after) ? [] : [`${label} list changed (duplicate member names)`];
  }
  const changes: string[] = [];
  for (const [name, member] of beforeByName) {
    if (!afterByName.has(name)) changes.push(`${label} ${name} was removed`);
    else if (!isSameShape(member, afterByName.get(name))) changes.push(`${label} ${name} changed`);
  }
  for (const name of afterByName.keys()) {
    if (!beforeByName.has(name)) changes.push(`${label} ${name} was added`);
  }
  return changes;
}

/**
 * `key` is the property under which the values were found. It is absent for whole members and list
 * elements.
 */
export function isSameShape(first: unknown, second: unknown, key?: string): boolean {
  // Comes first so that a default is compared as data: a `description` inside a default value
  // counts, though it is skipped elsewhere.
  if (key === 'defaultValue') return deepEqual(jsonForm(first), jsonForm(second));
  if (Array.isArray(first) && Array.isArray(second)) {
    return key === 'enumValues' ? isSameSet(first, second) : isSameList(first, second);
  }
  if (!isObject(first) || !isObject(second)) return first === second;
  // Both sets of keys are merged, so a property that just one side has is compared as well.
  return Object.keys({ ...first, ...second }).every((member) => {
    if (NEVER_COMPARED.has(member)) return true;
    const isUnsaid = first[member] === undefined || second[member] === undefined;
    // Applies when one side lacks the property, not when it is empty: no `enumValues` against
    // ['a'] passes, while [] against ['a'] is a change.
    if (isUnsaid && COMPARED_WHEN_BOTH_HAVE_IT.has(member)) return true;
    return isSameShape(first[member], second[member], member);
  });
}

/**
 * Two sets are equal if their union is no larger than either. For ['a', 'b'] and ['b', 'c', 'a']
 * the union has 3 choices and the first set 2, so they differ. Order and repeats do not matter.
 */
function isSameSet(first: unknown[], second: unknown[]): boolean {
  const { size } = new Set([...first, ...second]);
  return size === new Set(first).size && size === new Set(second).size;
}

function isSameList(first: unknown[], second: unknown[]): boolean {
  if (first.length !== second.length) return false;
  const firstByName = keyByName(first);
  const secondByName = keyByName(second);
  if (!firstByName || !secondByName) {
    return first.every((element, index) => isSameShape(element, second[index]));
  }
  // Looking from one side is enough: lengths are equal and names unique, so an extra name in
  // `second` means that one of `first` finds no partner.
  return [...firstByName].every(([name, element]) => isSameShape(element, secondByName.get(name)));
}

/** Nothing when an element has no name, or two have the same. */
function keyByName(list: unknown[]): Map<string, unknown> | undefined {
  const elementsByName = new Map<string, unknown>();
  for (const element of list) {
    if (!isObject(element) || typeof element.name !== 'string') return undefined;
    elementsByName.set(element.name, element);
  }
  // A repeated name overwrites its entry, which leaves the map smaller than the list.
  return elementsByName.size === list.length ? elementsByName : undefined;
}

/** The value as it reads back from JSON text. */
export function jsonForm<Value>(value: Value): Value {
  // `JSON.stringify` gives undefined for a value such as undefined or a function, which
  // `JSON.parse` would reject, hence the guard below.
  const text: string | undefined = JSON.stringify(value);
  return text && JSON.parse(text);
}
