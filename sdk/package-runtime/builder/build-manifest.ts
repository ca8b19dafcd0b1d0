/*
 * Builds the manifest in two passes. The first turns contracts, consumed references and tables
 * into entries. The second resolves alsoImplements, which has to wait because it compares against
 * the finished provides and tables lists. A target comes either from the frozen contracts, by
 * number, or from a declaration, and the provided contract must satisfy it. A JSON round trip at
 * the end gives the caller a plain copy.
 */
import { contractKey, keyOfContract } from '../../contracts/contract-key';
import type { FrozenContracts } from '../../contracts/registry/frozen-contracts';
import { validateProviderSatisfiesContract } from '../../contracts/registry/satisfies-contract';
import type { AlsoImplements, ContractDefinition } from '../../contracts/types';
import type { ContractDeclaration } from '../../define/declare/contract';
import type { PackageDefinition } from '../../define/declare/package';
import type { AnyPackageTable } from '../../define/declare/table';
import { validateMentionSource } from '../../mentions/sources';
import { isolatedContractToDefinition } from '../artifact/definition';
import type {
  IsolatedPackageManifest,
  IsolatedPackageTable,
  IsolatedProvidedContract,
} from '../artifact/types';
import { ISOLATED_GUEST_API_VERSION } from '../artifact/vocabulary';
import { contractManifest, tableEntry, unlessEmpty } from './contract-manifest';

export interface ManifestOptions {
  /** The package's frozen versions, which `alsoImplements` may name by number. */
  frozen?: Pick<FrozenContracts, 'contracts'>;
}

/** Turns a package's declaration into plain JSON, which a host reads without running its code. */
export function buildPackageManifest(
  definition: PackageDefinition,
  options: ManifestOptions = {},
): IsolatedPackageManifest {
  // The optional chaining lets null and undefined end in the same message as an object of the
  // wrong kind.
  if (definition?.kind !== 'package') {
    throw new Error('buildPackageManifest takes the result of definePackage(...)');
  }
  const manifest: IsolatedPackageManifest = {
    packageId: definition.packageId,
    version: definition.version,
    guestApi: ISOLATED_GUEST_API_VERSION,
    executionMode: definition.executionMode,
    provides: definition.provides.map((contract) => contractManifest(contract).contract),
    consumes: definition.consumes.map(
      ({ ref, optional, providerPackageIds, fallbackToDefaultProvider }) => ({
        contractId: ref.contractId,
        version: ref.version,
        ...(optional && { optional: true }),
        providerPackageIds,
        fallbackToDefaultProvider,
      }),
    ),
    tables: unlessEmpty(definition.tables.map(ownTableEntry)),
    network: definition.network,
    appNavs: unlessEmpty(definition.appNavs),
  };
  // Provides was mapped one to one from the definition, so the same index finds the declaration
  // behind each entry.
  manifest.provides.forEach((contract, index) => {
    const entries = definition.provides[index]?.alsoImplements ?? [];
    if (entries.length === 0) return;
    contract.alsoImplements = entries.map((entry) =>
      resolveAlsoImplements(entry, contract, manifest, options),
    );
  });
  // The round trip drops keys whose value is undefined, such as an absent network or an empty
  // appNavs, and cuts the ties to the definition's own objects.
  return JSON.parse(JSON.stringify(manifest));
}

/**
 * Mentions are checked against the converted fields, not the schema, and added only to the
 * package's own table entry; the contracts list tables by name.
 */
function ownTableEntry(table: AnyPackageTable): IsolatedPackageTable {
  const entry = tableEntry(table);
  const { name, mentions } = table.definition;
  if (mentions === undefined) return entry;
  return {
    ...entry,
    mentions: validateMentionSource(mentions, entry.fields, `Table ${name}.mentions`),
  };
}

function resolveAlsoImplements(
  entry: number | { declaration: ContractDeclaration },
  contract: IsolatedProvidedContract,
  manifest: IsolatedPackageManifest,
  options: ManifestOptions,
): AlsoImplements {
  const label = `Contract ${contract.name} (${keyOfContract(contract)})`;
  const target =
    typeof entry === 'number'
      ? frozenDefinition(contract.contractId, entry, options, label)
      : declaredDefinition(entry.declaration);
  const key = keyOfContract(target);
  // A version has one source within a package. If version 2 of a contract is provided, naming
  // version 2 of the same contractId here is refused.
  if (manifest.provides.some((provided) => keyOfContract(provided) === key)) {
    throw new Error(
      `${label} also implements ${key}, which the package provides with pkg.provides`,
    );
  }
  // The contract entry holds only table names, so the package's full table entries are needed to
  // rebuild a definition that can be compared.
  const provided = isolatedContractToDefinition(contract, manifest.tables);
  const { valid, errors } = validateProviderSatisfiesContract(provided, target);
  if (!valid) {
    const reasons = errors.map(({ message }) => message).join('; ');
    throw new Error(
      `${label} doesn't satisfy ${target.name} (${key}), which it also implements: ${reasons}`,
    );
  }
  // The definition travels along, so a reader of the manifest has the implemented contract at hand
  // without looking it up.
  return { contractId: target.contractId, version: target.version, definition: target };
}

function frozenDefinition(
  contractId: string,
  version: number,
  { frozen }: ManifestOptions,
  label: string,
): ContractDefinition {
  // A number refers to a version of the same contractId. Without the frozen option nothing is
  // found, and the error below follows.
  const key = contractKey(contractId, version);
  const found = frozen?.contracts.find((contract) => keyOfContract(contract) === key);
  if (!found) {
    throw new Error(
      `${label} also implements v${version}, which frozen-contracts.json doesn't record. Run orvel-package contract freeze for the stable release that provided v${version}, or provide v${version} with pkg.provides.`,
    );
  }
  // FrozenBy belongs to the record of the freeze and is left out of the definition that goes into
  // the manifest.
  const { frozenBy: _frozenBy, ...definition } = found;
  return definition;
}

/**
 * Uses the tables of the declaration itself, since the target's tables need not be among those of
 * the package.
 */
function declaredDefinition(declaration: ContractDeclaration): ContractDefinition {
  const { contract, tables } = contractManifest(declaration);
  return isolatedContractToDefinition(contract, tables);
}
