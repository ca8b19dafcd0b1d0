import type { z } from 'zod';
import type { AuthorityPropagation } from '../../contracts/types';
import type { Field } from '../../orm/types';
import { isFilledText } from '../../util/text';
import type { GuestContext } from '../guest-interface';
import { parseDeclared } from '../schema/parse-declared';
import { isObjectSchema } from '../schema/wrappers';
import { snapshotPackageValue } from '../snapshot-package-value';

export interface ToolPolicy {
  /** The role in the group that a caller needs, such as `AccessLevel.Writer`. Absent, only Self. */
  accessLevel?: number;
  /** Whether the calls that the tool makes are capped by its own level, as is the default. */
  authorityPropagation?: AuthorityPropagation;
  /** Kept out of the contract's definition. */
  private?: boolean;
  /** The role that a caller on another user's device needs. Absent, they may not call. */
  remoteAccessLevel?: number;
  /** The deadline of one call: 30,000 unless given, 120,000 at most. */
  timeoutMs?: number;
}

export interface ToolDeclaration<
  Name extends string = string,
  Input extends z.AnyZodObject = z.AnyZodObject,
  Output extends z.AnyZodObject = z.AnyZodObject,
> extends ToolPolicy {
  name: Name;
  /** What the tool does, for the people and agents who look for one. */
  usageDescription: string;
  /** Either both schemas, or both lists of fields. */
  inputSchema?: Input;
  outputSchema?: Output;
  inputFields?: Field[];
  outputFields?: Field[];
}

export type ToolHandler<Input extends z.AnyZodObject, Output extends z.AnyZodObject> = (
  input: z.output<Input>,
  ctx: GuestContext,
) => z.input<Output> | Promise<z.input<Output>>;

export interface PackageTool<
  Name extends string = string,
  Input extends z.AnyZodObject = z.AnyZodObject,
  Output extends z.AnyZodObject = z.AnyZodObject,
> {
  readonly kind: 'tool';
  readonly definition: Readonly<ToolDeclaration<Name, Input, Output>>;
  /** Checks the input, runs the handler and checks its result. A declared tool has none. */
  run?(input: unknown, ctx: GuestContext): Promise<unknown>;
}

/**
 * Something that screens, other packages and agents can run. List it in a contract's `tools`.
 *
 * @example
 * const addItem = defineTool({
 *   name: 'add-item',
 *   usageDescription: 'Adds an item to the list.',
 *   accessLevel: AccessLevel.Writer,
 *   inputSchema: z.object({ title: z.string().min(1) }),
 *   outputSchema: z.object({ itemId: zodPeerId }),
 *   handler: ({ title }, ctx) => Items(ctx).save({ itemId: newid(), title }),
 * });
 */
export function defineTool<
  const Name extends string,
  Input extends z.AnyZodObject,
  Output extends z.AnyZodObject,
>({
  handler,
  ...declaration
}: ToolDeclaration<Name, Input, Output> & {
  handler: NoInfer<ToolHandler<Input, Output>>;
}): PackageTool<Name, Input, Output> {
  checkDeclaration(declaration, 'defineTool');
  const { name, inputSchema, outputSchema } = declaration;
  if (typeof handler !== 'function') throw new Error(`Tool ${name} needs a handler`);

  async function run(given: unknown, ctx: GuestContext): Promise<unknown> {
    const input = await parse(inputSchema, given, `Tool argument validation failed for ${name}`);
    const result = await handler(input, ctx);
    return snapshotPackageValue(
      await parse(outputSchema, result, `Invalid result of tool ${name}`),
    );
  }

  return Object.freeze({ kind: 'tool', definition: Object.freeze(declaration), run });
}

/** A tool of a contract's declaration. `implementContract` gives it a handler. */
export function declareTool<
  const Name extends string,
  Input extends z.AnyZodObject,
  Output extends z.AnyZodObject,
>(declaration: ToolDeclaration<Name, Input, Output>): PackageTool<Name, Input, Output> {
  checkDeclaration(declaration, 'declareTool');
  return Object.freeze({ kind: 'tool', definition: Object.freeze({ ...declaration }) });
}

function checkDeclaration(declaration: ToolDeclaration, maker: string): void {
  const { name, usageDescription, inputSchema, outputSchema, inputFields, outputFields } =
    declaration;
  if (!isFilledText(name)) throw new Error(`${maker} requires a name`);
  if (typeof usageDescription !== 'string')
    throw new Error(`Tool ${name} needs a usageDescription`);
  const isComplete =
    inputSchema || outputSchema
      ? isObjectSchema(inputSchema) && isObjectSchema(outputSchema)
      : Array.isArray(inputFields) && Array.isArray(outputFields);
  if (!isComplete) {
    throw new Error(`Tool ${name} needs an inputSchema and an outputSchema, each a z.object({…})`);
  }
}

/** Parses by the schema, if there is one. The host has checked the value against the declared fields. */
function parse(schema: z.AnyZodObject | undefined, value: unknown, refusal: string) {
  return schema ? parseDeclared(schema, value ?? {}, refusal) : (value ?? {});
}
