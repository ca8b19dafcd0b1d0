import type { DataFilter } from '../types';

/** Escapes a text from a person, a peer or a row for a filter, where a leading "$" names a column. */
export function escapeFilterText(text: string): string {
  return /^\\*\$/.test(text) ? `\\${text}` : text;
}

export function unescapeFilterText(text: string): string {
  return /^\\+\$/.test(text) ? text.slice(1) : text;
}

/** A filter or an operator object, as opposed to a value such as a list, a date or bytes. */
export function isFilter(value: unknown): value is DataFilter {
  return Object.prototype.toString.call(value) === '[object Object]';
}

export function listOperand(operator: string, operand: unknown): unknown[] {
  if (!Array.isArray(operand)) throw new Error(`${operator} value must be an array`);
  return operand;
}

/** Operators whose operand is an expression, words to search for or a flag, and no value to compare with. */
const WITHOUT_VALUES = new Set(['$expr', '$substr', '$matchWords', '$exists']);

/** The filter with each value that a field is compared with replaced. */
export function replaceOperands(
  filter: unknown,
  replace: (operand: unknown, fieldName: string) => unknown,
  fieldName = '',
): unknown {
  if (Array.isArray(filter)) return filter.map((each) => replaceOperands(each, replace, fieldName));
  if (!isFilter(filter)) return replace(filter, fieldName);
  const members = Object.entries(filter).map(([name, member]) => {
    if (WITHOUT_VALUES.has(name)) return [name, member];
    return [name, replaceOperands(member, replace, name.startsWith('$') ? fieldName : name)];
  });
  return Object.fromEntries(members);
}
