import type { z } from 'zod';
import { getTableContainer } from '../context/current';
import type { DataContext } from '../context/data-context';
import { schemaToFields } from '../orm/schema/field-schemas';
import { registerSystemTableDefinition } from '../orm/table/system-tables';
import type { Table } from '../orm/table/table';
import type { ITableMetaData, RowSchema, TableConstructor } from '../orm/types';

export interface SystemTableDeclaration<
  Schema extends RowSchema,
  Instance extends Table<z.infer<Schema>>,
> extends Omit<ITableMetaData, 'fields' | 'primaryKeyName'> {
  schema: Schema;
  primaryKeyName: keyof z.infer<Schema> & string;
  /** One for each member of the schema, by default. */
  fields?: ITableMetaData['fields'];
  tableClass?: TableConstructor<z.infer<Schema>, Instance>;
}

/** Gives the table of a store; without a data context, of the active one. */
export interface SystemTableAccessor<Instance> {
  (dataContext?: DataContext): Instance;
  readonly metaData: ITableMetaData;
}

/** Registers a built-in table and answers its accessor: `const Users = defineSystemTable({…})`. */
export function defineSystemTable<
  Schema extends RowSchema,
  Instance extends Table<z.infer<Schema>> = Table<z.infer<Schema>>,
>({
  schema,
  tableClass,
  fields = schemaToFields(schema),
  ...declared
}: SystemTableDeclaration<Schema, Instance>): SystemTableAccessor<Instance> {
  const metaData: ITableMetaData = { ...declared, fields };
  registerSystemTableDefinition(metaData, schema, tableClass);
  const accessor = (dataContext?: DataContext) =>
    getTableContainer(dataContext).getTable(metaData, schema, tableClass);
  return Object.assign(accessor, { metaData });
}
