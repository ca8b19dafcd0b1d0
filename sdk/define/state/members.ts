import type { ContractVersion } from '../../contracts/types';

/** Declarations are known by their `kind`, since the build tool reads those of another copy. */
export function hasKind(value: unknown, kind: string): boolean {
  return typeof value === 'object' && value !== null && 'kind' in value && value.kind === kind;
}

/** The contracts that list each member, in their order. */
export function contractsByMember<Contract extends ContractVersion, Member>(
  contracts: readonly Contract[],
  membersOf: (contract: Contract) => readonly Member[],
): Map<Member, ContractVersion[]> {
  const found = new Map<Member, ContractVersion[]>();
  for (const contract of contracts) {
    const { contractId, version } = contract;
    for (const member of membersOf(contract)) {
      found.set(member, [...(found.get(member) ?? []), { contractId, version }]);
    }
  }
  return found;
}
