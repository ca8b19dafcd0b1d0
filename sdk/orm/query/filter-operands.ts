import type { DataFilter } from '../types';

/**
 * In a filter, a text that begins with "$" names a column. Every text that comes from a person, a
 * peer or a row goes through here, so that it is compared as the text it is.
 */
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
