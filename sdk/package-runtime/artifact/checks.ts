import { hasIdForm } from '../../util/ids';
import { isFilledText } from '../../util/text';

/** A piece of a manifest whose members have not been checked yet. */
export type Unchecked = Record<string, unknown>;

export function check(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

export function isObject(value: unknown): value is Unchecked {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isOneOf<const Option>(value: unknown, options: readonly Option[]): value is Option {
  return options.some((option) => option === value);
}

export function isIntegerIn(value: unknown, least: number, most = Infinity): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;
}

/** Answers the value if it is an object. With `allowedKeys`, any other key is refused. */
export function objectAt(value: unknown, path: string, allowedKeys?: readonly string[]): Unchecked {
  check(isObject(value), `${path} must be an object`);
  if (allowedKeys) checkKeys(value, path, allowedKeys);
  return value;
}

export function checkKeys(object: Unchecked, path: string, allowedKeys: readonly string[]): void {
  const key = Object.keys(object).find((own) => !allowedKeys.includes(own));
  check(key === undefined, `${path}.${key} is not supported by isolated package artifacts`);
}

/** Lists the elements of a list with their paths. An absent list has none. */
export function entriesAt(list: unknown, path: string): [value: unknown, path: string][] {
  if (list === undefined) return [];
  check(Array.isArray(list), `${path} must be an array`);
  return Array.from(list, (value, position) => [value, `${path}[${position}]`]);
}

/** Lists the elements under a key with their paths, and writes an absent list as an empty one. */
export function defaultedEntriesAt(owner: Unchecked, key: string, ownerPath: string) {
  if (owner[key] === undefined) owner[key] = [];
  return entriesAt(owner[key], `${ownerPath}.${key}`);
}

/** Checks an id by its form alone: the time in it may be ahead of a clock that runs behind. */
export function idAt(value: unknown, path: string): string {
  if (typeof value === 'string' && hasIdForm(value)) return value;
  throw new Error(`${path} must be a valid 25-character peer id, got "${value}"`);
}

export function positiveIntegerAt(value: unknown, path: string): number {
  if (isIntegerIn(value, 1)) return value;
  throw new Error(`${path} must be a positive integer, got ${value}`);
}

export function nameOf(object: Unchecked, path: string): string {
  check(isFilledText(object.name), `${path}.name is required`);
  return object.name;
}

export function requiredText(object: Unchecked, key: string, path: string): string {
  const text = object[key];
  check(typeof text === 'string', `${path}.${key} is required`);
  return text;
}

export function checkOptional(
  object: Unchecked,
  key: string,
  type: 'string' | 'boolean',
  path: string,
): void {
  const value = object[key];
  check(value === undefined || typeof value === type, `${path}.${key} must be a ${type}`);
}

export function addOnce(seen: Set<string>, key: string, repeatMessage: string): void {
  check(!seen.has(key), repeatMessage);
  seen.add(key);
}
