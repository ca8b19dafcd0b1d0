/*
 * Puts one query in two forms: a filter for the store and a test for rows that arrive live. Both
 * must accept the same rows, or the list would depend on when a row was written.
 */
import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import type { DataFilter } from '../../../sdk/orm/types';

/** `level` and `process` are "all" or one value. */
export interface LogQuery {
  level: string;
  process: string;
  searchText: string;
}

export const ALL = 'all';

export function queryToFilter({ level, process, searchText }: LogQuery): DataFilter {
  return {
    ...(level !== ALL && { level }),
    ...(process !== ALL && { process }),
    ...(searchText.trim() !== '' && { message: { $matchWords: searchText } }),
  };
}

export function isMatch({ level, process, searchText }: LogQuery, log: ConsoleLog): boolean {
  if (level !== ALL && log.level !== level) return false;
  if (process !== ALL && log.process !== process) return false;
  if (searchText.trim() === '') return true;
  const message = log.message.toLowerCase();
  // Double spaces yield empty words, which every message includes, so they exclude nothing.
  const words = searchText.toLowerCase().split(' ');
  return words.every((word) => message.includes(word));
}
