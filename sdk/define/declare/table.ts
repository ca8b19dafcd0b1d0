import type { z } from 'zod';
import type { MentionSource } from '../../mentions/sources';
import type { DataChangedEvent, TableIndex } from '../../orm/types';
import { isFilledText } from '../../util/text';
import type { GuestContext, GuestUnsubscribe } from '../guest-interface';
import type { IsolatedSaveOptions } from '../isolated-table-args';
import { type PackageTableMethods, packageTableMethods } from '../package-table-methods';
import { parseDeclared } from '../schema/parse-declared';
import { withUndeclaredMembers } from '../schema/undeclared-members';
import { isObjectSchema } from '../schema/wrappers';

export interface TableDeclaration<
  Name extends string = string,
  Schema extends z.AnyZodObject = z.AnyZodObject,
> {
  name: Name;
  description?: string;
  /** A field of the schema that is a `zodPeerId`. */
  primaryKeyName: string;
  schema: Schema;
  /** Raise it with every change of the schema. Absent, it is 1. */
  versionNumber?: number;
  /** The rows never leave this device. So nothing could bring back a field that the table loses: a reload refuses that. */
  localOnly?: boolean;
  indexes?: TableIndex[];
  /**
   * The field that names the one user who may write the row. The row's id is then derived: it is in what
   * `save` returns, and differs from the one that a new row was given.
   *
   * Where the schema takes `any` or a union, a text that is the JSON of a list or record comes back as that. A row of
   * more than 8 MB, or of some 130,000 names, numbers and texts, reaches others only from the devices of people who
   * may write in the group.
   */
  signedBy?: string;
  /** The fields from which, with that user, a signed row's id is derived: texts, numbers, flags or ids. */
  signedKey?: string[];
  /** Lets people mention the rows in texts. */
  mentions?: MentionSource;
}

export interface OwnedTable<Schema extends z.AnyZodObject>
  extends Omit<PackageTableMethods<z.output<Schema>>, 'save'> {
  /** Inserts or replaces the row, with the schema's defaults filled in. */
  save(row: z.input<Schema>, options?: IsolatedSaveOptions): Promise<z.output<Schema>>;
  /** Hears every change, those from other devices too, for as long as the package runs. */
  watch(
    listener: (change: DataChangedEvent<z.output<Schema>>) => unknown,
  ): Promise<GuestUnsubscribe>;
}

export interface AnyPackageTable {
  readonly kind: 'table';
  readonly definition: Readonly<TableDeclaration>;
}

export interface PackageTable<Name extends string, Schema extends z.AnyZodObject> {
  (ctx: GuestContext): OwnedTable<Schema>;
  readonly kind: 'table';
  readonly definition: Readonly<TableDeclaration<Name, Schema>>;
}

/**
 * A table of the package. List it in a contract's `tables` to share it with screens and other
 * packages, or with `pkg.tables` to keep it private.
 *
 * @example
 * const Items = defineTable({
 *   name: 'Items',
 *   primaryKeyName: 'itemId',
 *   schema: z.object({ itemId: zodPeerId, title: z.string() }),
 * });
 * await Items(ctx).save({ itemId: newid(), title: 'milk' });
 */
export function defineTable<const Name extends string, Schema extends z.AnyZodObject>(
  declaration: TableDeclaration<Name, Schema>,
): PackageTable<Name, Schema> {
  const { name, schema, primaryKeyName } = declaration;
  if (!isFilledText(name)) throw new Error('defineTable requires a name');
  if (!isObjectSchema(schema)) throw new Error(`Table ${name} schema must be a zod object schema`);
  if (!Object.hasOwn(schema.shape, primaryKeyName)) {
    throw new Error(`Table ${name} needs a primaryKeyName that is a field of its schema`);
  }
  // The host knows the fields' types only: lengths, patterns and produced defaults apply here.
  // The host also gives a row its id and a signed row its signature, so both may come and go.
  const savedSchema = schema.partial({ [primaryKeyName]: true } as never).passthrough();

  function open(ctx: GuestContext): OwnedTable<Schema> {
    const methods = packageTableMethods<z.output<Schema>>((operation, args) =>
      ctx.callOwnedTable(name, operation, args),
    );
    return {
      ...methods,
      async save(row, options) {
        const parsed = await parseDeclared(savedSchema, row, `Invalid ${name} row`);
        return methods.save(withUndeclaredMembers(savedSchema, row, parsed), options);
      },
      watch: (listener) => ctx.watchOwnedTable(name, listener),
    };
  }

  const definition = Object.freeze({ ...declaration });
  return Object.assign(open, { kind: 'table', definition } as const);
}
