/*
 * Checks the contracts that a package provides and consumes, throwing at the first broken rule
 * with the path of the value at fault. Provided contracts are first checked one at a time, with
 * their members, and each leaves its key in a shared set; references between contracts are
 * compared with that set afterwards. The manifest objects are also changed in place, since absent
 * lists and normalized fields are written back into them.
 */
import { contractKey } from '../../contracts/contract-key';
import { contractDefinitionSchema } from '../../contracts/registry/definition-schema';
import {
  addOnce,
  check,
  checkKeys,
  checkOptional,
  defaultedEntriesAt,
  entriesAt,
  idAt,
  isObject,
  nameOf,
  objectAt,
  positiveIntegerAt,
  type Unchecked,
} from './checks';
import { validateFields, validateNamelessField } from './validate-fields';
import { validateContractMembers } from './validate-members';

const PROVIDED_KEYS = [
  'contractId',
  'version',
  'name',
  'description',
  'tools',
  'tables',
  'observables',
  'events',
  'alsoImplements',
  'exposes',
];
const CONSUMED_KEYS = [
  'contractId',
  'version',
  'optional',
  'providerPackageIds',
  'fallbackToDefaultProvider',
];

export function validateProvidedContracts(
  provides: unknown[],
  tableNames: ReadonlySet<string>,
  strict: boolean,
): void {
  const providedKeys = new Set<string>();
  const references = entriesAt(provides, 'provides').map(([value, path]) => {
    const contract = objectAt(value, path, PROVIDED_KEYS);
    const key = contractKeyAt(contract, path);
    nameOf(contract, path);
    checkOptional(contract, 'description', 'string', path);
    validateContractMembers(contract, path, tableNames, strict);
    // An absent list is written into the contract as an empty one. findImplementation depends on
    // that, as it searches alsoImplements without testing that it exists.
    const implementedKeys = defaultedEntriesAt(contract, 'alsoImplements', path).map(
      ([entry, entryPath]) => validateAlsoImplements(entry, entryPath, strict),
    );
    const exposedKeys = validateExposes(contract.exposes, `${path}.exposes`, key);
    addOnce(providedKeys, key, `Duplicate provided contract ${key}`);
    return { path, implementedKeys, exposedKeys };
  });
  // This needs a second pass because a contract may refer to one further down the list:
  // provides[0] may expose provides[1], whose key isn't in the set yet while provides[0] is being
  // read.
  for (const { path, implementedKeys, exposedKeys } of references) {
    // Ranges have no key and are passed over, so a range from 1 to 3 may cover a version 2 that
    // the package also provides. findImplementation then prefers the explicit one.
    const doubled = implementedKeys.find((key) => key && providedKeys.has(key));
    check(!doubled, `${path} also implements ${doubled}, which the package provides explicitly`);
    const missing = exposedKeys.find((key) => !providedKeys.has(key));
    check(!missing, `${path} exposes ${missing}, which the package doesn't provide`);
  }
}

export function validateConsumedContracts(consumes: unknown[]): void {
  for (const [value, path] of entriesAt(consumes, 'consumes')) {
    const consumed = objectAt(value, path, CONSUMED_KEYS);
    contractKeyAt(consumed, path);
    checkOptional(consumed, 'optional', 'boolean', path);
    checkOptional(consumed, 'fallbackToDefaultProvider', 'boolean', path);
    for (const [id, idPath] of entriesAt(
      consumed.providerPackageIds,
      `${path}.providerPackageIds`,
    )) {
      idAt(id, idPath);
    }
  }
}

/**
 * Both parts are checked before they are joined, so a key stands for a well-formed id and a
 * version of at least 1.
 */
function contractKeyAt({ contractId, version }: Unchecked, path: string): string {
  return contractKey(
    idAt(contractId, `${path}.contractId`),
    positiveIntegerAt(version, `${path}.version`),
  );
}

/** Answers the key of the implemented version, and nothing for a range. */
function validateAlsoImplements(value: unknown, path: string, strict: boolean): string | undefined {
  const entry = objectAt(value, path, ['contractId', 'version', 'definition']);
  const { version } = entry;
  idAt(entry.contractId, `${path}.contractId`);
  // A definition describes one version, so a definition next to a range is refused here, before
  // the range itself is read.
  if (entry.definition !== undefined) validateDefinition(entry, `${path}.definition`, strict);
  if (typeof version === 'number') return contractKeyAt(entry, path);
  check(isObject(version), `${path}.version must be an integer or inclusive range`);
  checkKeys(version, `${path}.version`, ['from', 'to']);
  const from = positiveIntegerAt(version.from, `${path}.version.from`);
  const to = positiveIntegerAt(version.to, `${path}.version.to`);
  check(from <= to, `${path}.version.from must not exceed .to`);
  return undefined;
}

function validateDefinition(entry: Unchecked, path: string, strict: boolean): void {
  const { contractId, version, definition } = entry;
  check(typeof version === 'number', `${path} needs a single version`);
  // The fields come first: the schema would follow their nesting to any depth.
  if (isObject(definition)) validateDefinitionFields(definition, path, strict);
  const parsed = contractDefinitionSchema.safeParse(definition);
  if (!parsed.success) throw new Error(`${path} is invalid: ${parsed.error.message}`);
  // Compares with the entry's own id and version, so a definition of version 2 can't be attached
  // to an entry that names version 3.
  check(
    parsed.data.contractId === contractId && parsed.data.version === version,
    `${path} must be the declared contract version`,
  );
}

/**
 * Runs the field validators for their errors alone: the normal forms they return are dropped, and
 * the definition isn't rewritten. Lists and members of the wrong shape are passed over, because
 * validateDefinition still gives the whole definition to the schema.
 */
function validateDefinitionFields(definition: Unchecked, path: string, strict: boolean): void {
  const places = [
    ['tables', ['fields'], validateFields],
    ['tools', ['inputFields', 'outputFields'], validateFields],
    ['events', ['payloadFields'], validateFields],
    ['observables', ['value'], validateNamelessField],
  ] as const;
  for (const [listKey, keys, validate] of places) {
    const members = definition[listKey];
    if (!Array.isArray(members)) continue;
    for (const [member, memberPath] of entriesAt(members, `${path}.${listKey}`)) {
      if (!isObject(member)) continue;
      for (const key of keys) {
        if (member[key] !== undefined) validate(member[key], `${memberPath}.${key}`, strict);
      }
    }
  }
}

/**
 * Answers the keys without testing that the package provides them, which the caller can do only
 * once its set of provided keys is complete.
 */
function validateExposes(exposes: unknown, listPath: string, ownKey: string): string[] {
  const keys = new Set<string>();
  for (const [value, path] of entriesAt(exposes, listPath)) {
    const key = contractKeyAt(objectAt(value, path, ['contractId', 'version']), path);
    check(key !== ownKey, `${path}: a contract can't expose itself`);
    addOnce(keys, key, `${path}: ${key} is exposed twice`);
  }
  return [...keys];
}
