/*
 * Converts a declared contract and its tables, tools, observables and events into manifest
 * entries. Zod schemas become field lists on the way, through the conversions for rows, tool
 * inputs, payloads and observable values. Observables and events that are already plain
 * declarations pass through unchanged. Conversion errors are caught and thrown again with the
 * declaration's name in front, since the field code knows only the path within a schema. Optional
 * parts may be undefined here; buildPackageManifest removes them with its JSON round trip.
 */
import type { ContractEvent } from '../../contracts/types';
import type { ContractDeclaration } from '../../define/declare/contract';
import type { AnyPackageTable } from '../../define/declare/table';
import type { PackageTool } from '../../define/declare/tool';
import { isPackageEvent, type PackageEvent } from '../../define/state/events';
import { isPackageObservable, type PackageObservable } from '../../define/state/observables';
import { errorMessage } from '../../util/errors';
import type {
  IsolatedObservableDeclaration,
  IsolatedPackageTable,
  IsolatedProvidedContract,
  IsolatedToolDeclaration,
} from '../artifact/types';
import { fitsValueType } from '../artifact/validate-members';
import { irFields, payloadFields, valueDeclaration } from './fields';
import { schemaValueType } from './value-type';

/** A contract's entry in a manifest, and those of its tables. Empty lists are left out. */
export function contractManifest(declaration: ContractDeclaration): {
  contract: IsolatedProvidedContract;
  tables: IsolatedPackageTable[];
} {
  const { contractId, version, name, description } = declaration;
  const { tables = [], tools = [], observables = [], events = [], exposes = [] } = declaration;
  // Tables appear in the contract by name only, and their full entries are returned beside it.
  // Tools is the one list that stays when empty.
  const contract = {
    contractId,
    version,
    name,
    description,
    tables: unlessEmpty(tables.map(({ definition }) => ({ name: definition.name }))),
    tools: tools.map(toolEntry),
    observables: unlessEmpty(observables.map(observableEntry)),
    events: unlessEmpty(events.map(eventEntry)),
    exposes: unlessEmpty(exposes.map(({ contractId, version }) => ({ contractId, version }))),
  };
  // The type is that of a validated entry: validation writes the lists that are left out here.
  return { contract: contract as IsolatedProvidedContract, tables: tables.map(tableEntry) };
}

export function tableEntry({ definition }: AnyPackageTable): IsolatedPackageTable {
  const { name, description, primaryKeyName, schema, versionNumber, signedBy, signedKey } =
    definition;
  // Index fields given as plain names stay text; objects are cut down to name and order. A unique
  // of false is left out.
  const indexes = (definition.indexes ?? []).map(({ fields, unique }) => ({
    fields: fields.map((field) =>
      typeof field === 'string' ? field : { name: field.name, order: field.order },
    ),
    ...(unique && { unique: true }),
  }));
  return {
    name,
    description,
    primaryKeyName,
    fields: labelled(`Table ${name}`, () => irFields(schema)),
    versionNumber,
    ...(definition.localOnly && { localOnly: true }),
    signedBy,
    signedKey: signedKey && [...signedKey],
    indexes: unlessEmpty(indexes),
  };
}

/**
 * Returns a copy, so changing a manifest list leaves the declaration's list alone.
 */
export function unlessEmpty<Element>(list: readonly Element[]): Element[] | undefined {
  return list.length > 0 ? [...list] : undefined;
}

function toolEntry({ definition }: PackageTool): IsolatedToolDeclaration {
  const { name, inputSchema, outputSchema, inputFields = [], outputFields = [] } = definition;
  // A schema wins over field lists written by hand. Inputs are converted in input mode, where {
  // count: z.number().default(1) } gives an optional field; outputs are not, so there the same
  // field stays required.
  return {
    name,
    usageDescription: definition.usageDescription,
    suggestedAccessLevel: definition.accessLevel,
    authorityPropagation: definition.authorityPropagation,
    private: definition.private,
    remoteAccessLevel: definition.remoteAccessLevel,
    timeoutMs: definition.timeoutMs,
    inputFields: inputSchema
      ? labelled(`Tool ${name} input`, () => irFields(inputSchema, true))
      : inputFields,
    outputFields: outputSchema
      ? labelled(`Tool ${name} output`, () => irFields(outputSchema))
      : outputFields,
  };
}

function observableEntry(
  observable: PackageObservable | IsolatedObservableDeclaration,
): IsolatedObservableDeclaration {
  if (!isPackageObservable(observable)) return observable;
  const { definition, persistentVar } = observable;
  const { name, description, schema, source, writable = false } = definition;
  // Only possible with a schema; a variable declared with a bare valueType is not compared with
  // its default here.
  if (persistentVar && schema && !schema.safeParse(persistentVar.defaultValue).success) {
    throw new Error(
      `Observable ${name}: variable "${persistentVar.name}"'s defaultValue doesn't match the schema`,
    );
  }
  // The assertion relies on an observable without a schema carrying a valueType.
  const valueType = schema ? schemaValueType(name, schema) : definition.valueType!;
  // The source is called to read its starting value. Undefined is tested as null, so observable()
  // with an object schema is refused, while the same start under valueType "any" would pass.
  // Observables kept in a persistent variable skip this test.
  if (source && !persistentVar && !fitsValueType(source() ?? null, valueType)) {
    throw new Error(
      `Observable ${name}'s source starts as ${describeKind(source())}, which doesn't match its valueType ${valueType}; the worker publishes it at start, so give the source a matching initial value or widen the schema`,
    );
  }
  const value = schema && labelled(`Observable ${name} value`, () => valueDeclaration(schema));
  return { name, description, valueType, value, writable, persistentVar };
}

/**
 * Null and lists are named apart because typeof calls both "object".
 */
function describeKind(value: unknown): string {
  if (value === null || value === undefined) return String(value);
  return `a ${Array.isArray(value) ? 'array' : typeof value}`;
}

function eventEntry(event: PackageEvent | ContractEvent): ContractEvent {
  if (!isPackageEvent(event)) return event;
  const { name, description, payloadSchema } = event.definition;
  // Without a schema the declared payload fields are used, or an empty list when there are none.
  const fields = payloadSchema
    ? labelled(`Event ${name} payload`, () => payloadFields(payloadSchema))
    : (event.definition.payloadFields ?? []);
  return { name, description, payloadFields: fields };
}

function labelled<Result>(label: string, convert: () => Result): Result {
  try {
    return convert();
  } catch (error) {
    // Gives texts such as: Tool add input: Field "meta.note" uses .nullable(). Only the message of
    // the first error is kept.
    throw new Error(`${label}: ${errorMessage(error)}`);
  }
}
