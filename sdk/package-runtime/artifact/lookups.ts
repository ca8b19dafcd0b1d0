/*
 * Answers questions about a manifest's lists by linear search: which entry has a given id and
 * version, which contract answers for a version, and whether a contract has a member of a given
 * name. Member lookups go through findMember, which first finds the contract and then searches the
 * one list that its caller picks. Nothing is cached or changed, and a miss gives undefined or
 * false instead of an error.
 */
import type { ContractVersion } from '../../contracts/types';
import type {
  IsolatedConsumedContract,
  IsolatedPackageTable,
  IsolatedProvidedContract,
} from './types';

type MemberAddress = [
  provides: readonly IsolatedProvidedContract[],
  contractId: string,
  version: number,
  memberName: string,
];

/** The first entry of a manifest's provided or consumed list with this id and version. */
export function findContractEntry<Entry extends ContractVersion>(
  entries: readonly Entry[],
  contractId: string,
  version: number,
): Entry | undefined {
  return entries.find((entry) => entry.contractId === contractId && entry.version === version);
}

/** The provided contract whose code answers a version: itself, or one that also implements it. */
export function findImplementation(
  provides: readonly IsolatedProvidedContract[],
  { contractId, version }: ContractVersion,
): IsolatedProvidedContract | undefined {
  // An exact entry wins over alsoImplements, and among several implementers the last in the list
  // wins. Ranges include both ends: { from: 2, to: 4 } answers versions 2, 3 and 4, but not 5.
  return (
    findContractEntry(provides, contractId, version) ??
    provides.findLast(({ alsoImplements }) =>
      alsoImplements.some(
        ({ contractId: id, version: named }) =>
          id === contractId &&
          (typeof named === 'number'
            ? named === version
            : named.from <= version && version <= named.to),
      ),
    )
  );
}

export function packageDeclaresConsume(
  consumes: readonly ContractVersion[],
  contractId: string,
  version: number,
): boolean {
  return findContractEntry(consumes, contractId, version) !== undefined;
}

/** Whether the package provides the tool, be it a private one. */
export function packageProvidesTool(...address: MemberAddress): boolean {
  return findMember((contract) => contract.tools, address) !== undefined;
}

export function findProvidedContractTable(...address: MemberAddress) {
  return findMember((contract) => contract.tables, address);
}

export function findProvidedContractObservable(...address: MemberAddress) {
  return findMember((contract) => contract.observables, address);
}

export function findProvidedContractEvent(...address: MemberAddress) {
  return findMember((contract) => contract.events, address);
}

export function packageProvidesEvent(...address: MemberAddress): boolean {
  return findProvidedContractEvent(...address) !== undefined;
}

export function findPackageTable(
  tables: readonly IsolatedPackageTable[] | undefined,
  name: string,
): IsolatedPackageTable | undefined {
  // An absent table list counts as an empty one.
  return tables?.find((table) => table.name === name);
}

export function packageProvidesTable(
  tables: readonly IsolatedPackageTable[] | undefined,
  name: string,
): boolean {
  return findPackageTable(tables, name) !== undefined;
}

export function toConsumedContracts(
  consumes: readonly IsolatedConsumedContract[],
): IsolatedConsumedContract[] {
  // Copies just these five properties, so other keys of an entry don't travel along. The keys are
  // present even when undefined, and the providerPackageIds array is shared with the input.
  return consumes.map(
    ({ contractId, version, optional, providerPackageIds, fallbackToDefaultProvider }) => ({
      contractId,
      version,
      optional,
      providerPackageIds,
      fallbackToDefaultProvider,
    }),
  );
}

function findMember<Member extends { name: string }>(
  membersOf: (contract: IsolatedProvidedContract) => readonly Member[] | undefined,
  [provides, contractId, version, memberName]: MemberAddress,
): Member | undefined {
  // Matches the exact version only. For a version answered through alsoImplements, find the
  // contract with findImplementation first and pass that contract's own id and version.
  const contract = findContractEntry(provides, contractId, version);
  return contract && membersOf(contract)?.find(({ name }) => name === memberName);
}
