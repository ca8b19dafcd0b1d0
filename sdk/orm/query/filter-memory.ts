import type { DataFilter } from '../types';
import { isFilter, listOperand, unescapeFilterText } from './filter-operands';
import { compareTexts } from './sort-order';

/** Whether a record, or one value of it, meets the filter. Knows fewer operators than SQL does. */
export function applyFilterToItem(item: unknown, filter: DataFilter = {}): boolean {
  return Object.entries(filter).every(([key, operand]) =>
    key.startsWith('$')
      ? meetsOperator(item, key, operand)
      : meetsCondition(Reflect.get(Object(item), key), operand),
  );
}

function meetsCondition(value: unknown, condition: unknown): boolean {
  if (Array.isArray(condition)) return meetsOperator(value, '$in', condition);
  return isFilter(condition)
    ? applyFilterToItem(value, condition)
    : equalsOperand(value, condition);
}

function meetsOperator(value: unknown, operator: string, operand: unknown): boolean {
  switch (operator) {
    case '$and':
      return listOperand(operator, operand).every((filter) => meetsCondition(value, filter));
    case '$or': {
      const filters = listOperand(operator, operand);
      return filters.length === 0 || filters.some((filter) => meetsCondition(value, filter));
    }
    case '$in':
      return listOperand(operator, operand).some((element) => equalsOperand(value, element));
    case '$nin':
      return !listOperand(operator, operand).some((element) => equalsOperand(value, element));
    case '$ne':
      return !equalsOperand(value, operand);
    case '$gt':
      return compares(value, operand, (a, b) => a > b);
    case '$gte':
      return compares(value, operand, (a, b) => a >= b);
    case '$lt':
      return compares(value, operand, (a, b) => a < b);
    case '$lte':
      return compares(value, operand, (a, b) => a <= b);
    default:
      throw new Error(`Unsupported filter key: ${operator}`);
  }
}

/** Compares as a store does: null and absent are one thing, and dates of the same time are equal. */
export function equalsOperand(value: unknown, operand: unknown): boolean {
  if (value instanceof Date && operand instanceof Date) return +value === +operand;
  return (value ?? null) === (operandValue(operand) ?? null);
}

/** Orders as a store does, where null is neither less nor greater than anything. The language would make it 0. */
function compares(
  value: unknown,
  operand: unknown,
  holds: (a: NonNullable<unknown>, b: NonNullable<unknown>) => boolean,
): boolean {
  if (isFilter(operand)) throw new Error(`Unsupported filter key: ${Object.keys(operand)[0]}`);
  const a = value ?? null;
  const b = operandValue(operand) ?? null;
  if (typeof a === 'string' && typeof b === 'string') return holds(compareTexts(a, b), 0);
  return a !== null && b !== null && holds(a, b);
}

function operandValue(operand: unknown): unknown {
  return typeof operand === 'string' ? unescapeFilterText(operand) : operand;
}
