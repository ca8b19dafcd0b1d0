import { hasLoneSurrogate } from '../../crypto/utf8';
import { fieldValue } from '../../orm/field-value';
import { fieldsToSchema } from '../../orm/schema/field-schemas';
import { withoutEmptyFields } from '../../orm/schema/fields';
import { columnFields } from '../../orm/sql/column-fields';
import { columnValue, sqlValueToJsValue } from '../../orm/sql/values';
import type { Field, ITableMetaData, Row, RowSchema } from '../../orm/types';
import { toJSON } from '../../util/serial-json';

/** The row exactly as a store will give it back. A signature over any other form would break on the way out. */
export function signedPackageRowForStorage(
  metaData: ITableMetaData,
  row: Row,
  schema: RowSchema = fieldsToSchema(metaData.fields),
  stored?: Row,
): Row {
  const { fields } = metaData;
  const given = withoutEmptyFields(
    fields,
    rowOf(fields, ({ name, optional }) => {
      const value = fieldValue(row, name);
      return value === undefined && !optional ? stored?.[name] : value;
    }),
  );
  // Like the store, take from the schema only what is missing: its result may drop nested members.
  const complete = { ...schema.parse(given), ...given };
  return rowOf(columnFields(metaData), (field) =>
    valueAsStored(field, fieldValue(complete, field.name)),
  );
}

function rowOf(fields: readonly Field[], read: (field: Field) => unknown): Row {
  const entries = fields.map((field) => [field.name, read(field)] as const);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

function valueAsStored(field: Field, value: unknown): unknown {
  if (value === undefined) return undefined;
  if (holdsLoneSurrogate(toJSON(value))) {
    throw new Error(`Field "${field.name}" must contain well-formed Unicode`);
  }
  return sqlValueToJsValue(columnValue(field, value), field.type, field.isArray);
}

function holdsLoneSurrogate(json: unknown): boolean {
  if (typeof json === 'string') return hasLoneSurrogate(json);
  return typeof json === 'object' && !!json && Object.entries(json).flat().some(holdsLoneSurrogate);
}
