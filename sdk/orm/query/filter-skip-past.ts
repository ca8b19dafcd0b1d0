import { toJSONString } from '../../util/serial-json';
import type { DataFilter, Field, SortBy } from '../types';
import { escapeFilterText } from './filter-operands';
import { parseSortKey, type SortKey } from './sort-order';

interface Position extends SortKey {
  /** The record's value in the field that is sorted by, as a filter names it. */
  operand: unknown;
  mayBeNull: boolean;
  /** The operand is what the store's column holds: a filter has no other word for a record or a list. */
  isColumnText: boolean;
}

/** Narrows `filter` to the rows after `record`. With the `fields` of the store, an index can answer it. */
export function filterToSkipPastValue(
  filter: DataFilter | undefined,
  sortBy: SortBy,
  record: object,
  fields?: readonly Field[],
): DataFilter {
  const positions = sortBy.map(parseSortKey).map((key) => {
    const value: unknown = Reflect.get(record, key.name);
    const field = fields?.find(({ name }) => name === key.name);
    const isColumnText = field !== undefined && isKeptAsText(value);
    return {
      ...key,
      operand: valueToOperand(value),
      mayBeNull: !field || field.optional === true,
      isColumnText,
    };
  });
  const alternatives = positions.flatMap((position, index) => {
    const after = isAfter(position);
    if (!after) return [];
    return index === 0 ? [after] : [{ $and: [...positions.slice(0, index).map(isAt), after] }];
  });
  const [first] = positions;
  // An empty "$or" would hold for every row, where none follows.
  if (first && alternatives.length === 0) alternatives.push({ [first.name]: { $in: [] } });
  // Selects nothing more, but from alternatives alone SQLite can't tell where in an index to begin.
  const start = fields && first && alternatives.length > 1 ? isAtOrAfter(first) : [];
  return { $and: [filter ?? {}, { $or: alternatives }, ...start] };
}

function valueToOperand(value: unknown): unknown {
  if (typeof value === 'string') return escapeFilterText(value);
  if (value === null || value === undefined) return null;
  return isKeptAsText(value) ? toJSONString(value) : value;
}

function isKeptAsText(value: unknown): boolean {
  return typeof value === 'object' && value !== null && !(value instanceof Date);
}

function isAt(position: Position): DataFilter {
  return meets(position, position.operand);
}

function isAfter(position: Position): DataFilter | undefined {
  const { name, isDescending, operand, mayBeNull } = position;
  if (operand === null) return isDescending ? undefined : { [name]: { $ne: null } };
  if (!isDescending) return meets(position, { $gt: operand });
  const isLess = meets(position, { $lt: operand });
  return mayBeNull ? { $or: [isLess, { [name]: null }] } : isLess;
}

function isAtOrAfter(position: Position): DataFilter[] {
  const { isDescending, operand, mayBeNull } = position;
  if (operand === null || (isDescending && mayBeNull)) return [];
  return [meets(position, isDescending ? { $lte: operand } : { $gte: operand })];
}

function meets({ name, isColumnText }: Position, condition: unknown): DataFilter {
  return isColumnText ? { $expr: { column: `$${name}`, condition } } : { [name]: condition };
}
