import { dataSourceChain } from '../../sdk/orm/sources/data-source-chain';
import { group } from '../../sdk/orm/sql/filter';
import { quoteIdentifier } from '../../sdk/orm/sql/quoting';
import { SQLDataSource } from '../../sdk/orm/sql/sql-data-source';
import type { Table } from '../../sdk/orm/table/table';
import { nextTurn } from '../../sdk/util/timers';
import type { RecordSource } from './sources';

export interface TitleMatch {
  id: string;
  /** Lower is better: open before done; then how the title begins; then the shorter title. */
  score: number;
}

/** A piece of SQL with the values of its placeholders. */
interface Sql {
  text: string;
  params: unknown[];
}

// How many rows are scanned in one go, which takes a few milliseconds. No index finds words inside a title.
const ROWS_AT_ONCE = 10_000;
const RANK_WEIGHT = 1e6;

/** The best rows whose titles hold every word, in any case. The database ranks, slice by slice. */
export async function scanTitles(
  table: Table,
  source: RecordSource,
  words: readonly string[],
  limit: number,
): Promise<TitleMatch[]> {
  const rows = dataSourceChain(table.dataSource).find((layer) => layer instanceof SQLDataSource);
  if (!rows) return [];
  await rows.initTable();
  const from = quoteIdentifier(table.tableName);
  const key = quoteIdentifier(table.primaryKeyName);
  const title = quoteIdentifier(source.titleField);
  const score = scoreOf(source, title, words);
  const conditions = words.map((word) => matches(title, word, { isOpenAtStart: true }));
  const holdsWords = group(
    conditions.map(({ text }) => text),
    'AND',
  );

  let best: TitleMatch[] = [];
  for (let after = ''; ; await nextTurn()) {
    const last = await rows.db.get<{ id: string }>(
      `SELECT ${key} AS id FROM ${from} WHERE ${key} > ? ORDER BY ${key} LIMIT 1 OFFSET ?`,
      [after, ROWS_AT_ONCE - 1],
    );
    // Titles longer than the worst score are left out, as no score is below its title's length.
    const scoreToBeat = best[limit - 1]?.score ?? Number.MAX_SAFE_INTEGER;
    const slice = await rows.db.all<TitleMatch>(
      `SELECT ${key} AS id, ${score.text} AS score FROM ${from}
      WHERE ${key} > ? ${last ? `AND ${key} <= ?` : ''} AND ${holdsWords}
      AND length(${title}) BETWEEN 1 AND ?
      ORDER BY 2, 1 LIMIT ?`,
      [
        ...score.params,
        ...(last ? [after, last.id] : [after]),
        ...conditions.flatMap(({ params }) => params),
        scoreToBeat,
        limit,
      ],
    );
    best = [...best, ...slice].sort((a, b) => a.score - b.score).slice(0, limit);
    if (!last) return best;
    after = last.id;
  }
}

function scoreOf(
  { statusField, doneValues = [] }: RecordSource,
  title: string,
  words: readonly string[],
): Sql {
  const beginsTitle = matches(title, words.join(' '), { isOpenAtStart: false });
  const beginsWord = matches(title, ` ${words[0] ?? ''}`, { isOpenAtStart: true });
  const isDone =
    statusField && doneValues.length > 0
      ? `coalesce(${quoteIdentifier(statusField)} IN (${doneValues.map(() => '?')}), 0)`
      : '0';
  const beginning = `CASE WHEN ${beginsTitle.text} THEN 0 WHEN ${beginsWord.text} THEN 1 ELSE 2 END`;
  return {
    text: `(3 * ${isDone} + ${beginning}) * ${RANK_WEIGHT} + length(${title})`,
    params: [...(isDone === '0' ? [] : doneValues), ...beginsTitle.params, ...beginsWord.params],
  };
}

/** LIKE is the faster, but knows the upper and lower case of ASCII letters only. */
function matches(column: string, text: string, { isOpenAtStart }: { isOpenAtStart: boolean }): Sql {
  if (/^[ -~]*$/.test(text) && !/[%_]/.test(text)) {
    return { text: `${column} LIKE ?`, params: [`${isOpenAtStart ? '%' : ''}${text}%`] };
  }
  const pattern = Array.from(text, characterToGlob).join('');
  return { text: `${column} GLOB ?`, params: [`${isOpenAtStart ? '*' : ''}${pattern}*`] };
}

function characterToGlob(character: string): string {
  const cases = [character, character.toLowerCase(), character.toUpperCase()];
  // The upper case of "ß" is two letters, which a class cannot hold.
  const forms = [...new Set(cases)].filter((form) => [...form].length === 1);
  return forms.length > 1 || '*?['.includes(character) ? `[${forms.join('')}]` : character;
}
