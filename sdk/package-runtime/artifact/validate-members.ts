/*
 * Checks the members of a provided contract and writes their normal forms back into it. Each kind
 * of member goes through one shared generator, which reads the entry, checks its name and counts
 * it, after which the loop that consumes it applies the rules of that kind. Table references are
 * compared with the names of the package's tables, and observables may be tied to persistent
 * variables whose defaults must suit the declared type.
 */
import { PERSISTENT_VAR_SCOPES } from '../../data/settings/names';
import { hasIdForm } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import {
  addOnce,
  check,
  checkOptional,
  defaultedEntriesAt,
  isIntegerIn,
  isOneOf,
  nameOf,
  objectAt,
  requiredText,
  type Unchecked,
} from './checks';
import { validateFields, validateNamelessField } from './validate-fields';
import { ISOLATED_TOOL_TIMEOUT_MAX_MS } from './vocabulary';

const TOOL_KEYS = [
  'name',
  'usageDescription',
  'inputFields',
  'outputFields',
  'suggestedAccessLevel',
  'authorityPropagation',
  'private',
  'remoteAccessLevel',
  'timeoutMs',
];
const OBSERVABLE_KEYS = ['name', 'description', 'valueType', 'value', 'writable', 'persistentVar'];
const EVENT_KEYS = ['name', 'description', 'payloadFields'];
const OBSERVABLE_TYPES = ['id', 'string', 'number', 'boolean', 'object', 'any'] as const;

/** The tools, tables, observables and events of one provided contract, in this order. */
export function validateContractMembers(
  contract: Unchecked,
  contractPath: string,
  tableNames: ReadonlySet<string>,
  strict: boolean,
): void {
  // Shared by the four loops below. It is complete only after the last of them, which is why the
  // check for an empty contract comes at the end.
  let memberCount = 0;
  // Lazy, so that a member has passed all its rules before the next one is looked at.
  function* members(kind: string, read: (value: unknown, path: string) => Unchecked) {
    const names = new Set<string>();
    // The list's key is the kind with an "s" added, so "tool" reads contract.tools. An absent list
    // is replaced by an empty one in the contract.
    for (const [value, path] of defaultedEntriesAt(contract, `${kind}s`, contractPath)) {
      const member = read(value, path);
      const name = nameOf(member, path);
      addOnce(names, name, `${contractPath} declares duplicate ${kind} "${name}"`);
      memberCount++;
      yield { member, name, path };
    }
  }
  const withKeys = (keys: string[]) => (value: unknown, path: string) =>
    objectAt(value, path, keys);

  // Has to precede the loop, which would otherwise fill in an absent tools list. An empty list is
  // fine as long as the contract has a member of another kind.
  check(Array.isArray(contract.tools), `${contractPath}.tools must be an array`);
  for (const { member, path } of members('tool', withKeys(TOOL_KEYS))) {
    validateTool(member, path, strict);
  }
  for (const { name, path } of members('table', tableReferenceAt)) {
    check(tableNames.has(name), `${path} references undeclared package table "${name}"`);
  }
  // Holds keys made of scope and name, so one name may be used under two scopes. The set belongs
  // to a single call, so the rule covers one contract and not the whole package.
  const variableKeys = new Set<string>();
  for (const { member, path } of members('observable', withKeys(OBSERVABLE_KEYS))) {
    validateObservable(member, path, strict, (key) => {
      const repeated = `${contractPath} exposes persistent variable "${key}" more than once`;
      addOnce(variableKeys, key, repeated);
    });
  }
  for (const { member, path } of members('event', withKeys(EVENT_KEYS))) {
    requiredText(member, 'description', path);
    member.payloadFields = validateFields(member.payloadFields, `${path}.payloadFields`, strict);
  }
  check(memberCount > 0, `${contractPath} must declare at least one contract member`);
}

function validateTool(tool: Unchecked, path: string, strict: boolean): void {
  requiredText(tool, 'usageDescription', path);
  // The normalized list replaces the declared one, and an absent list becomes an empty one.
  tool.inputFields = validateFields(tool.inputFields, `${path}.inputFields`, strict);
  tool.outputFields = validateFields(tool.outputFields, `${path}.outputFields`, strict);
  // Having undefined among the options is what makes the setting optional.
  check(
    isOneOf(tool.authorityPropagation, [undefined, 'cap', 'preserve']),
    `${path}.authorityPropagation must be cap or preserve`,
  );
  checkOptional(tool, 'private', 'boolean', path);
  for (const key of ['suggestedAccessLevel', 'remoteAccessLevel']) {
    const level = tool[key];
    // Both ends are allowed, so 0 is a valid level and differs from an absent one.
    check(
      level === undefined || isIntegerIn(level, 0, 100),
      `${path}.${key} must be an integer 0–100`,
    );
  }
  check(
    tool.timeoutMs === undefined || isIntegerIn(tool.timeoutMs, 1, ISOLATED_TOOL_TIMEOUT_MAX_MS),
    `${path}.timeoutMs must be an integer from 1 to ${ISOLATED_TOOL_TIMEOUT_MAX_MS}`,
  );
}

/**
 * Refuses any key but name, so that a contract can't restate or alter a table's declaration. The
 * caller checks the name itself.
 */
function tableReferenceAt(value: unknown, path: string): Unchecked {
  const reference = objectAt(value, path);
  const hasOnlyName = Object.keys(reference).every((key) => key === 'name');
  check(hasOnlyName, `${path} must contain only a package table name`);
  return reference;
}

function validateObservable(
  observable: Unchecked,
  path: string,
  strict: boolean,
  claimVariable: (key: string) => void,
): void {
  const { valueType, value, writable, persistentVar } = observable;
  requiredText(observable, 'description', path);
  check(
    isOneOf(valueType, OBSERVABLE_TYPES),
    `${path}.valueType must be a JSON-compatible FieldType`,
  );
  if (value !== undefined) observable.value = validateNamelessField(value, `${path}.value`, strict);
  check(typeof writable === 'boolean', `${path}.writable must be a boolean`);
  // The remaining rules concern the variable behind the observable, which is optional.
  if (persistentVar === undefined) return;

  const variablePath = `${path}.persistentVar`;
  const variable = objectAt(persistentVar, variablePath, ['scope', 'name', 'defaultValue']);
  const { scope, defaultValue } = variable;
  check(isOneOf(scope, PERSISTENT_VAR_SCOPES), `${variablePath}.scope is invalid`);
  // Goes back to the set in validateContractMembers and throws if an earlier observable of the
  // contract has claimed the same variable.
  claimVariable(`${scope}:${nameOf(variable, variablePath)}`);
  // Only undefined counts as missing. A default of null gets past this line, but then fits no
  // valueType except "any".
  check(defaultValue !== undefined, `${variablePath}.defaultValue is required`);
  // Needed besides the type check below, which accepts everything for "any" and doesn't look
  // inside objects.
  check(isJsonCompatible(defaultValue), `${variablePath}.defaultValue must be JSON-compatible`);
  check(
    fitsValueType(defaultValue, valueType),
    `${variablePath}.defaultValue must match observable valueType ${valueType}`,
  );
}

/**
 * Tests the outer value only. Arrays pass as "object" while null doesn't, and "number" excludes
 * NaN and the infinities.
 */
export function fitsValueType(value: unknown, type: string): boolean {
  switch (type) {
    case 'any':
      return true;
    case 'id':
      return typeof value === 'string' && hasIdForm(value);
    case 'string':
      return typeof value === 'string';
    case 'number':
      return Number.isFinite(value);
    case 'boolean':
      return typeof value === 'boolean';
    case 'object':
      return typeof value === 'object' && value !== null;
    default:
      return false;
  }
}

function isJsonCompatible(value: unknown, ancestors: readonly unknown[] = []): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  // Whatever is neither an array nor a plain object has to be a finite number, so NaN and
  // functions fail.
  if (!Array.isArray(value) && !isPlainObject(value)) return Number.isFinite(value);
  // Only the containers on the way down to this value are compared. An object that contains itself
  // is refused, while one object used under two sibling keys passes, because neither place lies
  // inside the other.
  if (ancestors.includes(value)) return false;
  const trail = [...ancestors, value];
  return Object.values(value).every((member) => isJsonCompatible(member, trail));
}
