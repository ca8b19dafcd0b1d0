/*
 * Compares two contract definitions and gathers the ways in which the implementation falls short
 * of the contract. Members are paired by name within their kind; tables, tools and events then
 * pass their field lists to one shared comparison, together with the way the values travel. That
 * direction decides whether a difference in optionality matters: a provider may ask for less than
 * the contract allows and give more than it promises, not the reverse. Errors are yielded one by
 * one and spread into a single array, so a mismatch does not hide those after it.
 */
import { isFileReferenceField } from '../../orm/schema/fields';
import type { Field } from '../../orm/types';
import type {
  ContractDefinition,
  ContractEvent,
  ContractMemberKind,
  ContractObservable,
  ContractTable,
  ContractTool,
  ContractValidationError,
  ContractValidationResult,
} from '../types';
import { validationResult } from './validation-result';

type Errors = Iterable<ContractValidationError>;

/** Which way values travel. Those of a table travel both ways. */
type Direction = 'input' | 'output' | 'both';

/** Whether the implementation offers all that the contract requires. It may offer more. */
export function validateProviderSatisfiesContract(
  implementation: ContractDefinition,
  contract: ContractDefinition,
): ContractValidationResult {
  return validationResult([
    ...memberErrors('table', contract.tables, implementation.tables, tableErrors),
    ...memberErrors('tool', contract.tools, implementation.tools, toolErrors),
    ...memberErrors(
      'observable',
      contract.observables,
      implementation.observables,
      observableErrors,
    ),
    ...memberErrors('event', contract.events ?? [], implementation.events ?? [], eventErrors),
  ]);
}

/**
 * Walks the contract's members, so whatever the implementation has beyond them raises no error. If
 * a name is offered twice, the first one is compared, since `find` stops there.
 */
function* memberErrors<Member extends { name: string }>(
  kind: ContractMemberKind,
  requiredMembers: readonly Member[],
  offeredMembers: readonly Member[],
  compare: (required: Member, offered: Member) => Errors,
): Errors {
  const label = kind.charAt(0).toUpperCase() + kind.slice(1);
  for (const required of requiredMembers) {
    const { name } = required;
    const offered = offeredMembers.find((member) => member.name === name);
    if (offered) {
      yield* compare(required, offered);
    } else {
      const message = `${label} '${name}' required by contract but not provided by implementation`;
      yield { kind, name, message };
    }
  }
}

function* tableErrors(required: ContractTable, offered: ContractTable): Errors {
  const { name } = required;
  if (required.primaryKeyName !== offered.primaryKeyName) {
    const message = `Table '${name}': primary key mismatch — contract expects '${required.primaryKeyName}', implementation has '${offered.primaryKeyName}'`;
    yield { kind: 'table', name, message };
  }
  // Rows are written and read through the same fields, so with 'both' the optional flag has to
  // agree: an optional `note` fails if the implementation requires it, and a required one fails if
  // the implementation makes it optional.
  yield* fieldErrors(name, required.fields, offered.fields, 'both', {
    missing: (field) => `Required field '${field}' missing from implementation table '${name}'`,
    incompatible: (field) => `Field '${field}' in table '${name}'`,
    extra: (field) => `Implementation table '${name}' has extra required field '${field}'`,
  });
}

function* toolErrors(required: ContractTool, offered: ContractTool): Errors {
  const { name } = required;
  const texts = (side: 'input' | 'output'): FieldTexts => ({
    missing: (field) => `Required ${side} field '${field}' missing from tool '${name}'`,
    incompatible: (field) => `Field '${field}' in tool '${name}' ${side}`,
  });
  yield* fieldErrors(`${name}.input`, required.inputFields, offered.inputFields, 'input', {
    ...texts('input'),
    extra: (field) => `Implementation tool '${name}' has extra required input field '${field}'`,
  });
  // No `extra` text is passed, so a tool may return required fields that the contract does not
  // name.
  yield* fieldErrors(
    `${name}.output`,
    required.outputFields,
    offered.outputFields,
    'output',
    texts('output'),
  );
}

function* observableErrors(required: ContractObservable, offered: ContractObservable): Errors {
  const { name } = required;
  if (required.valueType !== offered.valueType) {
    const message = `Observable '${name}': type mismatch — contract expects '${required.valueType}', implementation has '${offered.valueType}'`;
    yield { kind: 'observable', name, message };
  }
  // Checked one way: a writable implementation passes where the contract asks for a read-only
  // observable.
  if (required.writable && !offered.writable) {
    const message = `Observable '${name}' must be writable per contract, but implementation is read-only`;
    yield { kind: 'observable', name, message };
  }
}

/**
 * Payloads count as output, as callers receive them. This is a plain function that hands on the
 * generator of `fieldErrors`, which the `yield*` in `memberErrors` then drains.
 */
function eventErrors(required: ContractEvent, offered: ContractEvent): Errors {
  const { name } = required;
  return fieldErrors(`${name}.payload`, required.payloadFields, offered.payloadFields, 'output', {
    missing: (field) =>
      `Required payload field '${field}' missing from implementation event '${name}'`,
    incompatible: (field) => `Payload field '${field}' in event '${name}'`,
  });
}

interface FieldTexts {
  missing(fieldName: string): string;
  incompatible(fieldName: string): string;
  /** Absent where the implementation may add required fields: callers never have to supply them. */
  extra?(fieldName: string): string;
}

function* fieldErrors(
  path: string,
  requiredFields: readonly Field[],
  offeredFields: readonly Field[],
  direction: Direction,
  texts: FieldTexts,
): Errors {
  const error = (field: Field, message: string) =>
    ({ kind: 'field', name: `${path}.${field.name}`, message }) as const;

  for (const required of requiredFields) {
    const offered = offeredFields.find(({ name }) => name === required.name);
    // A missing field gives one error at most: without `offered` no incompatibility is sought, and
    // an optional field may be absent altogether.
    if (!offered && !required.optional) yield error(required, texts.missing(required.name));
    const reason = offered && incompatibility(required, offered, direction);
    if (reason) yield error(required, `${texts.incompatible(required.name)}: ${reason}`);
  }
  if (!texts.extra) return;
  for (const offered of offeredFields) {
    // Callers who know the contract alone cannot supply this field, so it must not be demanded of
    // them. The optional flag decides; a default value does not count here.
    if (offered.optional || requiredFields.some(({ name }) => name === offered.name)) continue;
    yield error(offered, `${texts.extra(offered.name)} not in contract (must be optional)`);
  }
}

/**
 * Gives the first reason found, so a field with another type and another optional flag is reported
 * for its type. Undefined means that no check objected.
 */
function incompatibility(required: Field, offered: Field, direction: Direction) {
  if (required.type !== offered.type) {
    return `type mismatch: contract requires '${required.type}', implementation has '${offered.type}'`;
  }
  if (required.isArray && !offered.isArray) {
    return 'contract requires array, implementation is not an array';
  }
  if (!required.isArray && offered.isArray) {
    return 'contract requires scalar, implementation is an array';
  }
  if (direction !== 'input' && !required.optional && offered.optional) {
    return 'contract requires a required field, implementation marks it optional';
  }
  // Callers may leave out what the contract calls optional, and an implementation that insists
  // would refuse them. With 'output' the same difference passes: more is told than was promised.
  if (direction !== 'output' && required.optional && !offered.optional) {
    return 'contract marks the field optional, implementation requires it';
  }
  // Concerns tables alone, since tools and events pass 'input' or 'output'. A file reference that
  // the contract does not ask for is accepted.
  if (direction === 'both' && isFileReferenceField(required) && !isFileReferenceField(offered)) {
    return 'contract requires a file reference, implementation does not declare one';
  }
  return undefined;
}
