import type { Field } from '../../orm/types';
import type { ContractCall, ContractDefinition } from '../types';
import type { ContractRegistry } from './registry';
import { isSameShape } from './shape-changes';

type MemberAddress = Pick<ContractCall, 'contractId' | 'version' | 'member' | 'name'>;

const GIVEN_BY_CALLERS = ['fields', 'inputFields'] as const;
const FIELD_LISTS = [...GIVEN_BY_CALLERS, 'outputFields', 'payloadFields'] as const;

/** A member of any kind, with the lists of fields that its kind has. */
type Member = { name: string } & { [List in (typeof FIELD_LISTS)[number]]?: Field[] };

/**
 * The version in which a package answers for a member of its contract: the one asked for, while the package provides it.
 * A release can replace that under people who are typing in a screen that knows no other. What they save then goes to a
 * version that takes the same fields. If there is none, the call is left to fail, since part of their text could be lost.
 */
export function findServingVersion(
  registry: ContractRegistry,
  { contractId, version, member, name }: MemberAddress,
  providerPackageId: string,
): number {
  const provided = (each: number) =>
    registry.getProviderDefinition(contractId, each, providerPackageId);
  if (provided(version)) return version;

  const memberOf = (definition?: ContractDefinition): Member | undefined =>
    (definition?.[`${member}s`] ?? []).find((each) => each.name === name);
  const known = memberOf(registry.getDefinition(contractId, version));
  const serving = registry.getProvidedVersions(contractId, providerPackageId).find((each) => {
    const offered = memberOf(provided(each));
    return known && offered && isStillUsable(known, offered);
  });
  return serving ?? version;
}

/** Whether all that a caller knows of the member is as it was. It need not give the fields and choices that have come. */
function isStillUsable(known: Member, offered: Member): boolean {
  const asKnown = { ...offered };
  for (const list of FIELD_LISTS) {
    const isGiven = GIVEN_BY_CALLERS.some((each) => each === list);
    asKnown[list] = offered[list]?.flatMap((field) => {
      const knownField = known[list]?.find(({ name }) => name === field.name);
      if (knownField) return withoutNewChoices(field, knownField);
      return isGiven && !canBeLeftOut(field) ? field : [];
    });
  }
  return isSameShape(known, asKnown);
}

function withoutNewChoices(field: Field, { enumValues: known }: Field): Field {
  const hasAllKnown = known?.every((choice) => field.enumValues?.includes(choice));
  return hasAllKnown ? { ...field, enumValues: known } : field;
}

function canBeLeftOut({ optional, defaultValue }: Field): boolean {
  return optional === true || defaultValue !== undefined;
}
