/*
 * Writes the TypeScript source of a contract declaration from a described contract. Each part
 * becomes a nested call whose arguments are either Code, which goes in as it stands, or plain
 * values, which are written as literals. Fields become zod expressions, wrapped in
 * `generatedField` where the expression alone does not tell the whole shape. The imports are
 * chosen last, from the finished text.
 */
import type { DescribedContract } from '../../sdk/contracts/system/contract-catalog';
import type { ContractObservable } from '../../sdk/contracts/types';
import type { Field, FieldType } from '../../sdk/orm/types';

/** Source text, as opposed to a value that is still to be written as a literal. */
class Code {
  constructor(readonly text: string) {}
}

const IMPORTS = [
  'declareObservable',
  'declareTool',
  'defineContract',
  'defineEvent',
  'defineTable',
  'generatedField',
  'z',
  'zodPeerId',
];

const SCHEMAS: Record<FieldType, string> = {
  id: 'zodPeerId',
  string: 'z.string()',
  number: 'z.number()',
  boolean: 'z.boolean()',
  Date: 'z.date()',
  object: 'z.object({}).passthrough()',
  blob: 'z.any()',
  any: 'z.any()',
};

/** A module whose declaration builds to the very definition that was described. */
export function declarationSource(
  exportName: string,
  { definition, tools = [], tables = [] }: DescribedContract,
): string {
  const { contractId, version, name, description } = definition;
  const declaration = call('defineContract', {
    contractId,
    version,
    name,
    description,
    tables: definition.tables.map(({ name, description, primaryKeyName, fields }) => {
      // The definition itself is not read for these two. Where the answer lists no such table they
      // stay undefined, and `literal` leaves them out.
      const { versionNumber, localOnly } = tables.find((table) => table.name === name) ?? {};
      const schema = objectSchema(fields);
      return call('defineTable', {
        name,
        description,
        primaryKeyName,
        versionNumber,
        localOnly,
        schema,
      });
    }),
    tools: definition.tools.map(({ name, usageDescription, remoteAccessLevel, ...fields }) => {
      const { accessLevel, authorityPropagation } = tools.find((tool) => tool.name === name) ?? {};
      return call('declareTool', {
        name,
        usageDescription,
        accessLevel,
        authorityPropagation,
        remoteAccessLevel,
        inputSchema: objectSchema(fields.inputFields),
        outputSchema: objectSchema(fields.outputFields),
      });
    }),
    observables: definition.observables.map(observableCode),
    events: (definition.events ?? []).map(({ name, description, payloadFields }) =>
      call('defineEvent', { name, description, payloadSchema: objectSchema(payloadFields) }),
    ),
  }).text;
  // `\b` keeps `z` from being found inside a longer word. A name that occurs only in a description
  // is imported too, which does not change the contract.
  const imports = IMPORTS.filter((imported) => new RegExp(`\\b${imported}\\b`).test(declaration));
  return `// Written by \`orvel-package contract add\`. Hand it to \`pkg.consumes\` or to \`implementContract\`.
import { ${imports.join(', ')} } from '@orvel-app/orvel-sdk/define';

export const ${exportName} = ${declaration};
`;
}

function observableCode({
  name,
  description,
  valueType,
  value,
  writable,
}: ContractObservable): Code {
  if (!value) return call('declareObservable', { name, description, valueType, writable });
  // An observable's schema must be JSON throughout, whatever its declaration says.
  const typed = new Code(plainSchema(value).replaceAll(SCHEMAS.Date, SCHEMAS.any));
  // The value's shape goes along as a literal, so a Date that was written as `z.any()` above is
  // still recorded as a Date.
  const schema = call('generatedField', typed, value, valueType);
  return call('declareObservable', { name, description, schema, writable });
}

function objectSchema(fields: readonly Field[]): Code {
  const members = fields.map(({ name, ...shape }) => [name, fieldSchema(shape)]);
  return call('z.object', Object.fromEntries(members));
}

/** The code of a field's schema. Fixes the declaration where the builder would derive another one from that. */
function fieldSchema(shape: Omit<Field, 'name'>): Code {
  const { type, subType, defaultValue, enumValues, fields } = shape;
  // False where the zod text loses something: `any` and `blob` are both written as `z.any()`, a
  // subtype and a default value do not appear in it, and enum values are written for strings only.
  // An empty list of fields gives `z.object({}).passthrough()`, the same text as an object without
  // a list.
  const isDerivable =
    SCHEMAS[type] !== SCHEMAS.any &&
    subType === undefined &&
    defaultValue === undefined &&
    (enumValues === undefined || type === 'string') &&
    fields?.length !== 0;
  const schema = new Code(plainSchema(shape));
  return isDerivable ? schema : call('generatedField', schema, shape);
}

function plainSchema(shape: Omit<Field, 'name'>): string {
  const { type, fields, enumValues, isArray, optional, defaultValue, description } = shape;
  // Each step wraps the one before, so the order counts: an optional list of strings becomes
  // `z.string().array().optional()`, where the list may be missing but not its items.
  let schema = SCHEMAS[type];
  if (fields) schema = `${objectSchema(fields).text}.passthrough()`;
  if (enumValues && type === 'string') schema = `z.enum(${JSON.stringify(enumValues)})`;
  if (isArray) schema += '.array()';
  // A default makes the field optional here; the value itself travels in the shape given to
  // `generatedField`.
  if (optional || defaultValue !== undefined) schema += '.optional()';
  if (description !== undefined) schema += `.describe(${literal(description)})`;
  return schema;
}

function call(callee: string, ...args: unknown[]): Code {
  return new Code(`${callee}(${args.map(literal).join(', ')})`);
}

function literal(value: unknown): string {
  // Must come before the object case, which would write Code as an object with a `text` member.
  if (value instanceof Code) return value.text;
  if (Array.isArray(value)) return `[${indented(value.map(literal))}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return `{${indented(members.map(([key, member]) => `${keyLiteral(key)}: ${literal(member)}`))}}`;
}

function keyLiteral(key: string): string {
  // Other keys are written as computed ones. That matters for `__proto__`, which would set the
  // prototype as a plain or quoted key, but is an ordinary member as `["__proto__"]`.
  return /^[a-z]\w*$/i.test(key) ? key : `[${JSON.stringify(key)}]`;
}

function indented(entries: readonly string[]): string {
  if (entries.length === 0) return '';
  // Entries that span lines move in by two spaces at each level of nesting: `a: 1` and `b: 2`
  // become two indented lines, each with its comma. Strings are not affected, as JSON escapes
  // their line breaks.
  return `${entries.map((entry) => `\n${entry},`.replaceAll('\n', '\n  ')).join('')}\n`;
}
