import { z } from 'zod';
import { type Field, FieldType, type RowSchema } from '../types';
import { idSchema } from './id-schema';

export { zodFileId, zodPeerId } from './id-schema';
export { schemaToFields, zodEnumValues } from './schema-to-fields';
// Packages must build their schemas with the very library instance that reads them.
export { z };

export const zodAnyObject = z.object({}).passthrough();
export const zodAnyObjectOrArray = z.union([zodAnyObject, z.array(z.unknown())]);

type Mode = 'row' | 'argument' | 'shape';

/** Validates rows. The members of `baseSchema` add their own rules and give the parsed values. */
export function fieldsToSchema(fields: readonly Field[], baseSchema?: RowSchema): RowSchema {
  return baseSchema ? objectSchema(fields, 'row', baseSchema.shape) : keptSchema(fields, 'row');
}

/** Validates the arguments of a tool: enumerations count, and required members must be present. */
export function fieldsToArgumentsSchema(fields: readonly Field[]): RowSchema {
  return keptSchema(fields, 'argument');
}

/** Validates like an argument schema, and the members of nested objects too. */
export function fieldsToShapeSchema(fields: readonly Field[]): RowSchema {
  return keptSchema(fields, 'shape');
}

/** Building a schema costs several times what using it does, and every tool call asks for one. */
const schemasByFields = new WeakMap<readonly Field[], Partial<Record<Mode, RowSchema>>>();

function keptSchema(fields: readonly Field[], mode: Mode): RowSchema {
  const schemasByMode = schemasByFields.get(fields) ?? {};
  schemasByFields.set(fields, schemasByMode);
  schemasByMode[mode] ??= objectSchema(fields, mode);
  return schemasByMode[mode];
}

function objectSchema(fields: readonly Field[], mode: Mode, base: z.ZodRawShape = {}): RowSchema {
  const members = fields.map((field) => {
    const description = field.description ?? '';
    const declared = memberNamed(field.name, memberSchema(field, mode)).describe(description);
    if (!Object.hasOwn(base, field.name)) return [field.name, declared];
    const both = new BothSchemas({ innerType: declared, base: base[field.name]!, description });
    return [field.name, both];
  });
  return z.object(Object.fromEntries(members));
}

/** The library reads what every object inherits as the value of a field such as "constructor". */
function memberNamed(name: string, schema: z.ZodTypeAny): z.ZodTypeAny {
  if (!(name in Object.prototype)) return schema;
  return z.preprocess((value) => (typeof value === 'function' ? undefined : value), schema);
}

function memberSchema(field: Field, mode: Mode): z.ZodTypeAny {
  let schema = valueSchema(field, mode);
  if (field.isArray) schema = z.array(schema);
  if (field.optional) schema = schema.optional();
  if (field.defaultValue !== undefined) return schema.default(field.defaultValue);
  // Every other kind of schema refuses an absent value by itself, with the same message.
  if (mode === 'row' || !(schema instanceof z.ZodAny)) return schema;
  return schema.refine((value) => value !== undefined, 'Required');
}

function valueSchema(field: Field, mode: Mode): z.ZodTypeAny {
  if (mode !== 'row' && field.enumValues?.length) return enumSchema(field.enumValues);
  switch (field.type) {
    case FieldType.id:
      return idSchema('Invalid id', field.subType);
    case FieldType.string:
      return z.string();
    case FieldType.number:
      return z.number();
    case FieldType.boolean:
      return z.boolean();
    case FieldType.Date:
      return z.date();
    case FieldType.object:
      return mode === 'shape' && field.fields
        ? objectSchema(field.fields, mode).passthrough()
        : zodAnyObject;
    default:
      return z.any();
  }
}

function enumSchema(values: NonNullable<Field['enumValues']>): z.ZodTypeAny {
  if (values.every((value) => typeof value === 'string')) {
    return z.enum([values[0]!, ...values.slice(1)]);
  }
  const required = { required_error: 'Required' };
  const [first, second, ...rest] = values.map((value) => z.literal(value, required));
  return second ? z.union([first!, second, ...rest], required) : first!;
}

interface BothSchemasDefinition extends z.ZodTypeDef {
  innerType: z.ZodTypeAny;
  base: z.ZodTypeAny;
}

/** Takes what satisfies both schemas, and gives the result of `base`. An intersection fails after a transform. */
class BothSchemas extends z.ZodType<unknown, BothSchemasDefinition> {
  _parse(input: z.ParseInput): z.ParseReturnType<unknown> {
    const parseBase = (declared: z.SyncParseReturnType) => {
      const result = this._def.base._parse(input);
      return z.isValid(declared) ? result : z.INVALID;
    };
    const declared = this._def.innerType._parse(input);
    return z.isAsync(declared) ? declared.then(parseBase) : parseBase(declared);
  }
}
