import { sqlTokens } from './tokens';

export interface Pragma {
  /** In lower case. */
  name: string;
  hasArgument: boolean;
}

const KEY_PRAGMAS = new Set(['key', 'rekey', 'hexkey', 'hexrekey']);

/** Pragmas whose argument names what to look at. That of every other is a new setting. */
const LOOK_UP_PRAGMAS = new Set([
  'foreign_key_check',
  'foreign_key_list',
  'index_info',
  'index_list',
  'index_xinfo',
  'integrity_check',
  'quick_check',
  'table_info',
  'table_list',
  'table_xinfo',
]);

/** "EXPLAIN QUERY PLAN PRAGMA schema . name =" is the longest way to a pragma's argument. */
const MOST_TOKENS_TO_ARGUMENT = 8;

/** The pragma that the statement is, however it is spelled. */
export function parsePragma(sql: string): Pragma | undefined {
  const tokens = leadingTokens(sql);
  let start = tokens[0] === 'explain' ? 1 : 0;
  if (start === 1 && tokens[1] === 'query') start = 3;
  if (tokens[start] !== 'pragma') return undefined;
  const [name = '', next] = tokens.slice(start + (tokens[start + 2] === '.' ? 3 : 1));
  return { name, hasArgument: next === '=' || next === '(' };
}

/** Whether a pragma sets the store's key. It takes effect while it compiles, and may leave the store unreadable. */
export function isKeyPragma({ name }: Pragma): boolean {
  return KEY_PRAGMAS.has(name);
}

/** Whether a pragma changes a setting. It may do so while it compiles, even on a connection that cannot write. */
export function isSettingPragma({ name, hasArgument }: Pragma): boolean {
  return hasArgument && !LOOK_UP_PRAGMAS.has(name);
}

function leadingTokens(sql: string): string[] {
  const tokens: string[] = [];
  for (const { text } of sqlTokens(sql)) {
    if (tokens.push(text) === MOST_TOKENS_TO_ARGUMENT) break;
  }
  return tokens;
}
