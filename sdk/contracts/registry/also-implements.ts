/*
 * Checks a definition's claims to stand in for other contract versions. Each entry is unrolled
 * into single versions, each version is resolved through the lookup that the caller passes in, and
 * the definition is compared with what was found. The generators produce versions and errors one
 * at a time, which lets a long range be abandoned midway.
 */
import { contractKey } from '../contract-key';
import type {
  AlsoImplements,
  ContractDefinition,
  ContractValidationError,
  ContractValidationResult,
} from '../types';
import { validateProviderSatisfiesContract } from './satisfies-contract';
import { contractError, validationResult } from './validation-result';

export type DefinitionLookup = (
  contractId: string,
  version: number,
) => ContractDefinition | undefined;

// A package chooses its ranges: one that runs to 2^53 would otherwise hang the process.
const MAX_UNKNOWN_VERSIONS_REPORTED = 1000;

/** Whether the definition satisfies every other version that it claims to. */
export function validateAlsoImplements(
  definition: ContractDefinition,
  entries: readonly AlsoImplements[],
  lookup: DefinitionLookup,
): ContractValidationResult {
  return validationResult(entries.flatMap((entry) => [...entryErrors(definition, entry, lookup)]));
}

function* entryErrors(
  definition: ContractDefinition,
  entry: AlsoImplements,
  lookup: DefinitionLookup,
): Iterable<ContractValidationError> {
  const { contractId } = entry;
  let unknownVersions = 0;
  for (const version of namedVersions(entry)) {
    const claimed = lookup(contractId, version);
    if (!claimed) {
      yield contractError(
        contractKey(contractId, version),
        `alsoImplements references contract ${contractId} v${version}, but that contract was not found`,
      );
      // The count is per entry, and versions that were found don't add to it. A range from 1 to
      // 5000 with nothing registered reports versions 1 to 1000 and stops.
      if (++unknownVersions === MAX_UNKNOWN_VERSIONS_REPORTED) return;
      continue;
    }
    for (const error of validateProviderSatisfiesContract(definition, claimed).errors) {
      yield { ...error, message: `[alsoImplements ${contractId} v${version}] ${error.message}` };
    }
  }
}

export function* namedVersions({ version }: AlsoImplements): Iterable<number> {
  const { from, to } = typeof version === 'number' ? { from: version, to: version } : version;
  // Both ends are included: from 2 to 4 names 2, 3 and 4, while a from above its to names nothing.
  for (let named = from; named <= to; named++) yield named;
}

/** The definition that the entry carries, when both name exactly this version. */
export function carriedDefinition(
  entry: AlsoImplements,
  version: number,
): ContractDefinition | undefined {
  const { definition } = entry;
  // A range is an object and never equals a number, so even one from 2 to 2 carries no definition.
  const isOfThatVersion =
    entry.version === version &&
    definition?.version === version &&
    definition.contractId === entry.contractId;
  return isOfThatVersion ? definition : undefined;
}
