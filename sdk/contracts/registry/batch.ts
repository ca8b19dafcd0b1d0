/*
 * Decides whether a provider's registrations may be committed together. The checks run in a fixed
 * order, each yielding a list of errors, and the first list that isn't empty ends the run, so
 * later steps can rely on what earlier ones established. Definitions gathered from the batch take
 * precedence over registered ones in the shared lookup, which lets contracts of one batch refer to
 * each other in either order.
 */
import { contractKey, keyOfContract } from '../contract-key';
import type {
  AlsoImplements,
  ContractDefinition,
  ContractRegistration,
  ContractValidationError,
} from '../types';
import {
  carriedDefinition,
  type DefinitionLookup,
  validateAlsoImplements,
} from './also-implements';
import { validateImmutability } from './shape-changes';
import { contractError } from './validation-result';

type Errors = ContractValidationError[];

/** The errors of the first check that a provider's batch fails; none when it may be committed. */
export function batchErrors(
  providerPackageId: string,
  registrations: readonly ContractRegistration[],
  lookupRegistered: DefinitionLookup,
): Errors {
  // Returning from the loop also closes the generator, so nothing after the failing yield runs: a
  // duplicate, for instance, never overwrites the first definition in the map.
  for (const errors of runChecks(providerPackageId, registrations, lookupRegistered)) {
    if (errors.length > 0) return errors;
  }
  return [];
}

function* runChecks(
  providerPackageId: string,
  registrations: readonly ContractRegistration[],
  lookupRegistered: DefinitionLookup,
): Iterable<Errors> {
  const batchDefinitionsByKey = new Map<string, ContractDefinition>();
  const lookup: DefinitionLookup = (contractId, version) =>
    batchDefinitionsByKey.get(contractKey(contractId, version)) ??
    lookupRegistered(contractId, version);

  for (const { definition } of registrations) {
    const key = keyOfContract(definition);
    if (batchDefinitionsByKey.has(key)) {
      const message = `Provider ${providerPackageId} registered contract ${key} more than once`;
      yield [contractError(key, message)];
    }
    // Looked up before this definition joins the map. As a duplicate has already ended the run,
    // what is found here can only be the registered one.
    const known = lookup(definition.contractId, definition.version);
    if (known) yield validateImmutability(known, definition).errors;
    batchDefinitionsByKey.set(key, definition);
  }

  // Copied before carried definitions join the map; otherwise a contract that is merely carried
  // would count as provided and could be exposed.
  const providedKeys = new Set(batchDefinitionsByKey.keys());
  for (const registration of registrations) {
    yield exposureErrors(providerPackageId, registration, providedKeys);
  }

  for (const entry of registrations.flatMap(({ alsoImplements = [] }) => alsoImplements)) {
    const carried = entry.definition;
    if (!carried) continue;
    // An entry for version 3 that carries version 2 fails here, and so does an entry that names a
    // range.
    if (!carriedDefinition(entry, carried.version)) yield [miscarriedError(entry)];
    const known = lookup(carried.contractId, carried.version);
    if (known) yield validateImmutability(known, carried).errors;
    else batchDefinitionsByKey.set(keyOfContract(carried), carried);
  }

  // Comes last because a claim may point to a definition that another registration provides or
  // carries.
  for (const { definition, alsoImplements = [] } of registrations) {
    yield validateAlsoImplements(definition, alsoImplements, lookup).errors;
  }
}

function exposureErrors(
  providerPackageId: string,
  { definition, exposes = [] }: ContractRegistration,
  providedKeys: ReadonlySet<string>,
): Errors {
  const ownKey = keyOfContract(definition);
  const refusal = (reason: string) => [contractError(ownKey, `Contract ${ownKey} ${reason}`)];
  const seenKeys = new Set<string>();
  // Only the first problem is reported. If A isn't provided, exposing A twice is refused as not
  // provided, before the repetition is seen.
  for (const key of exposes.map(keyOfContract)) {
    if (key === ownKey) return refusal("can't expose itself");
    if (seenKeys.has(key)) return refusal(`exposes ${key} twice`);
    if (!providedKeys.has(key)) {
      return refusal(`exposes ${key}, which provider ${providerPackageId} doesn't provide`);
    }
    seenKeys.add(key);
  }
  return [];
}

function miscarriedError({ contractId, version }: AlsoImplements): ContractValidationError {
  const named = typeof version === 'number' ? version : `${version.from}-${version.to}`;
  return contractError(
    `${contractId}@${named}`,
    `alsoImplements carries a definition that isn't ${contractId} v${named}`,
  );
}
