/*
 * Compares the contracts a package provides now with the record of versions that its stable
 * releases froze, and extends that record. Freezing runs the check first and adds entries only
 * when no frozen shape differs. The caller gets the check back either way, can turn its changes
 * into messages, and has to save the returned record itself.
 */
import { isFilledText } from '../../util/text';
import { keyOfContract } from '../contract-key';
import type { ContractDefinition } from '../types';
import { contractShapeChanges, jsonForm, withoutDevTag } from './shape-changes';

export const FROZEN_CONTRACTS_FILE = 'frozen-contracts.json';

const ABOUT =
  "Contract versions this package's stable releases froze. A frozen version's shape can't change (descriptions and tool policy can); declare a new version instead. Written by `orvel-package contract freeze`.";

export interface FrozenContract extends Omit<ContractDefinition, 'devTag'> {
  /** The package version whose stable release froze it. */
  frozenBy: string;
}

/** What keeps a stable shape fixed across releases; a registry remembers for one run only. */
export interface FrozenContracts {
  about: string;
  contracts: FrozenContract[];
}

export interface FrozenContractsCheck {
  changed: { contract: FrozenContract; changes: string[] }[];
  /**
   * Frozen versions that the package no longer provides. They are reported but don't stop a
   * freeze, and their entries stay in the record.
   */
  notProvided: FrozenContract[];
}

export interface FreezeResult {
  frozen: FrozenContracts;
  added: FrozenContract[];
  check: FrozenContractsCheck;
}

/** Adds the versions that are not frozen yet. Nothing is added while a frozen shape differs. */
export function freezeContracts(
  existing: FrozenContracts | undefined,
  provided: readonly ContractDefinition[],
  packageVersion: string,
): FreezeResult {
  if (!isFilledText(packageVersion)) {
    throw new Error('The package has no version to freeze its contracts as');
  }
  const frozen = existing ?? { about: ABOUT, contracts: [] };
  const check = checkFrozenContracts(frozen, provided);
  if (check.changed.length > 0) return { frozen, added: [], check };

  const frozenKeys = new Set(frozen.contracts.map(keyOfContract));
  // A version frozen before keeps its old entry, frozenBy included, even when its description has
  // changed since.
  const added = provided
    .filter((definition) => !frozenKeys.has(keyOfContract(definition)))
    .map((definition) => ({ ...jsonForm(withoutDevTag(definition)), frozenBy: packageVersion }));
  // Keys compare as text, so the order doesn't follow the provided list, and `id@10` comes before
  // `id@2`.
  const contracts = [...frozen.contracts, ...added].sort((first, second) =>
    keyOfContract(first) < keyOfContract(second) ? -1 : 1,
  );
  return { frozen: { about: ABOUT, contracts }, added, check };
}

export function checkFrozenContracts(
  frozen: FrozenContracts,
  provided: readonly ContractDefinition[],
): FrozenContractsCheck {
  const definitionsByKey = new Map<string, ContractDefinition>();
  for (const definition of provided) {
    const key = keyOfContract(definition);
    // Without this, the later of two definitions would hide the earlier one from the comparison.
    if (definitionsByKey.has(key)) throw new Error(`Duplicate provided contract ${key}`);
    definitionsByKey.set(key, definition);
  }

  const check: FrozenContractsCheck = { changed: [], notProvided: [] };
  for (const contract of frozen.contracts) {
    const definition = definitionsByKey.get(keyOfContract(contract));
    // Undefined means that the version isn't provided, an empty list that its shape is unchanged.
    // The two must stay apart, as only the first is reported.
    const changes = definition && contractShapeChanges(contract, jsonForm(definition));
    if (!changes) check.notProvided.push(contract);
    else if (changes.length > 0) check.changed.push({ contract, changes });
  }
  return check;
}

export function describeFrozenContractChanges({ changed }: FrozenContractsCheck): string[] {
  return changed.map(
    ({ contract, changes }) =>
      `${contract.name} (${keyOfContract(contract)}), frozen by ${contract.frozenBy}: ${changes.join('; ')}. Declare a new version instead.`,
  );
}
