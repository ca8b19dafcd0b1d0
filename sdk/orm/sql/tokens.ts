export interface SqlToken {
  /** In lower case, and without its quotes. */
  text: string;
  isQuoted: boolean;
}

const COMMENT = /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/;
const QUOTED = /"[^"]*"|'[^']*'|`[^`]*`|\[[^\]]*\]/;
const TOKEN = new RegExp(`${COMMENT.source}|(${QUOTED.source})|(\\w+|[^\\s;])`, 'g');

/** The words and signs of a statement, without comments and the semicolons that SQLite skips. */
export function* sqlTokens(sql: string): Generator<SqlToken> {
  for (const [, quoted, bare] of sql.matchAll(TOKEN)) {
    const text = quoted?.slice(1, -1) ?? bare;
    if (text !== undefined) yield { text: text.toLowerCase(), isQuoted: quoted !== undefined };
  }
}
