import { escapeFilterText, replaceOperands, unescapeFilterText } from '../query/filter-operands';
import { type DataFilter, type Field, FieldType, type ITableMetaData } from '../types';
import { hasOtherVersions } from './statements';
import { columnValue } from './values';

export interface ColumnField extends Field {
  /** Whether it may hold any value. A text that reads like another value is then marked as a text. */
  readonly isOpen?: boolean;
  /** Whether its choices are numbers, which sort as such. */
  readonly prefersNumbers?: boolean;
}

/** The fields as their columns hold them. A package's "any" field gives back whatever it was given. */
export function columnFields(metaData: ITableMetaData): readonly ColumnField[] {
  const { fields, signedKey } = metaData;
  if (!hasOtherVersions(metaData)) return fields;
  return fields.map((field) => {
    const isOpen = field.type === FieldType.any || field.type === FieldType.blob;
    // Key fields of a signed table stay as they are, since the ids of its rows are made from them.
    if (!isOpen || field.isArray || signedKey?.includes(field.name)) return field;
    const prefersNumbers = hasNumericChoices(field);
    return { ...field, type: FieldType.object, isOpen, prefersNumbers };
  });
}

function hasNumericChoices({ enumValues }: Field): boolean {
  if (!Array.isArray(enumValues) || enumValues.length === 0) return false;
  return enumValues.every((value) => typeof value === 'number');
}

/** The filter with the values for open columns in the form that they have there. */
export function filterOnColumns(
  filter: DataFilter | undefined,
  columns: readonly ColumnField[],
): DataFilter | undefined {
  const open = columns.filter(({ isOpen }) => isOpen);
  if (!filter || open.length === 0) return filter;
  return replaceOperands(filter, (operand, fieldName) => {
    const column = open.find(({ name }) => name === fieldName);
    const isText = typeof operand === 'string';
    const isColumnName = isText && operand.startsWith('$');
    if (!column || isColumnName || operand === null || operand === undefined) return operand;
    const value = columnValue(column, isText ? unescapeFilterText(operand) : operand);
    return typeof value === 'string' ? escapeFilterText(value) : value;
  }) as DataFilter;
}
