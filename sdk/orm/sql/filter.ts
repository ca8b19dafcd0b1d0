import { isFilter, listOperand, unescapeFilterText } from '../query/filter-operands';
import { quoteIdentifier, quoteText } from './quoting';

export const ALWAYS_TRUE = '(1=1)';

/** Words and expressions repeat their subject, so a filter of a few lines could fill the memory. */
const MAX_CONDITION_CHARS = 4 * 1024 ** 2;

/** SQLite refuses a longer pattern, which also has a sign on each side of the text. */
const MAX_SEARCH_BYTES = 50_000 - 2;
const encoder = new TextEncoder();

/** A longer text is pasted, and costs more to look for. */
const MAX_SPELLED_CHARS = 100;

/** SQLite refuses an expression of over 1,000 levels, and each AND or OR in a row adds one. */
const LONGEST_ROW = 100;

/** SQLite binds up to 32,766 values. What is over stands in the text. */
const MAX_PARAMS = 30_000;

const SIGNS_BY_OPERATOR = new Map([
  ['$gt', '>'],
  ['$gte', '>='],
  ['$lt', '<'],
  ['$lte', '<='],
]);

/** The SQL of a filter, of a list of alternative filters, or of a single operand. */
export function dataFilterToSqlWhere(filter: unknown): string {
  return filterCondition(filter);
}

/** Writes a filter as SQL. With `params`, compared values go there, so that more queries share a statement. */
export function filterCondition(filter: unknown, params?: unknown[]): string {
  if (Array.isArray(filter)) return joined(filter, 'OR', params);
  if (!isFilter(filter)) return literal(filter);
  return group(
    boundedSql(Object.entries(filter), ([name, value]) => memberCondition(name, value, params)),
    'AND',
  );
}

export function substrDirectiveToSqlite([text, start, length]: readonly unknown[]): string {
  return `substr(${boundedSql([text, start, length], dataFilterToSqlWhere).join(', ')})`;
}

export function group(conditions: readonly string[], joiner: 'AND' | 'OR'): string {
  return conditions.length > 0 ? `(${inRow(conditions, joiner)})` : ALWAYS_TRUE;
}

export function containsCondition(subject: string, text: string): string {
  // LIKE is quicker, but ignores the case of ASCII letters only.
  if (/^[ -~]*$/.test(text) || text.length > MAX_SPELLED_CHARS) return likeCondition(subject, text);
  // "é" can be one character or two, which look the same.
  const patterns = new Set(['NFC', 'NFD'].map((form) => inEitherCase(text.normalize(form))));
  const globs = [...patterns].map((pattern) => `${subject} GLOB ${quoteText(`*${pattern}*`)}`);
  return group(globs, 'OR');
}

/** A pattern for GLOB, in which "é" reads "[éÉ]". */
function inEitherCase(text: string): string {
  return text.replace(/[*?[]|\p{L}/gu, (char) => {
    const cases = new Set([char, char.toLowerCase(), char.toUpperCase()]);
    // The capital of "ß" is two letters, and would stand for either.
    return `[${[...cases].filter(({ length }) => length === char.length).join('')}]`;
  });
}

function likeCondition(subject: string, text: string): string {
  const hasWildcard = /[%_]/.test(text);
  const pattern = hasWildcard ? text.replace(/[\\%_]/g, '\\$&') : text;
  if (encoder.encode(pattern).length > MAX_SEARCH_BYTES) {
    throw new Error('The search text is too long');
  }
  return `${subject} LIKE ${quoteText(`%${pattern}%`)}${hasWildcard ? " ESCAPE '\\'" : ''}`;
}

/** The SQL of each item. Fails as soon as the texts together are too long. */
export function boundedSql<Item>(items: readonly Item[], toSql: (item: Item) => string): string[] {
  let chars = 0;
  return items.map((item) => {
    const sql = toSql(item);
    chars += sql.length;
    if (chars > MAX_CONDITION_CHARS) throw new Error('The filter is too large');
    return sql;
  });
}

/** A long row is halved until its parts are short, so that its levels stay few. */
function inRow(conditions: readonly string[], joiner: 'AND' | 'OR'): string {
  if (conditions.length <= LONGEST_ROW) return conditions.join(` ${joiner} `);
  const middle = Math.ceil(conditions.length / 2);
  const halves = [conditions.slice(0, middle), conditions.slice(middle)];
  return halves.map((half) => group(half, joiner)).join(` ${joiner} `);
}

function joined(filters: unknown[], joiner: 'AND' | 'OR', params?: unknown[]): string {
  return group(
    boundedSql(filters, (filter) => filterCondition(filter, params)),
    joiner,
  );
}

function memberCondition(name: string, value: unknown, params?: unknown[]): string {
  switch (name) {
    case '$and':
      return joined(listOperand(name, value), 'AND', params);
    case '$or':
      return joined(listOperand(name, value), 'OR', params);
    case '$substr':
      return substrDirectiveToSqlite(listOperand(name, value));
    case '$expr':
      return expressionCondition(value);
    default:
      return valueCondition(quoteIdentifier(name), name, value, params);
  }
}

function expressionCondition(members: unknown): string {
  if (!isFilter(members)) throw new Error('Invalid object value for field $expr');
  const [expression, ...conditions] = Object.values(members);
  const sql = dataFilterToSqlWhere(expression);
  const subject = isFilter(expression) ? sql : `(${sql})`;
  return boundedSql(conditions, (value) => valueCondition(subject, '$expr', value)).join(' AND ');
}

function valueCondition(subject: string, name: string, value: unknown, params?: unknown[]): string {
  if (Array.isArray(value)) throw directArrayError(name, value);
  if (typeof value !== 'object' || value === null || value instanceof Date) {
    return operatorCondition(subject, '$eq', value, params);
  }
  const [member, ...others] = Object.entries(value);
  if (!member?.[0].startsWith('$') || others.length > 0) {
    throw new Error(`Invalid object value for field ${name}${rangeHint(name, Object.keys(value))}`);
  }
  return operatorCondition(subject, ...member, params);
}

function operatorCondition(
  subject: string,
  operator: string,
  operand: unknown,
  params?: unknown[],
): string {
  const isNull = operand === null || operand === undefined;
  switch (operator) {
    case '$eq':
      return isNull ? `${subject} IS NULL` : `${subject} = ${compared(operand, params)}`;
    case '$ne':
      if (isNull) return `${subject} IS NOT NULL`;
      return `(${subject} <> ${compared(operand, params)} OR ${subject} IS NULL)`;
    case '$in':
    case '$nin': {
      const values = listOperand(operator, operand);
      const elements = boundedSql(values, (value) => compared(value, params)).join(', ');
      return `${subject} ${operator === '$in' ? 'IN' : 'NOT IN'} (${elements})`;
    }
    case '$exists':
      return `${subject} ${operand ? 'IS NOT NULL' : 'IS NULL'}`;
    case '$matchWords':
      if (typeof operand !== 'string') throw new Error('$matchWords value must be a string');
      return inRow(
        boundedSql(operand.split(' '), (word) => containsCondition(subject, word)),
        'AND',
      );
  }
  const sign = SIGNS_BY_OPERATOR.get(operator);
  if (!sign) throw new Error(`Unknown operator: ${operator}`);
  return `${subject} ${sign} ${compared(operand, params)}`;
}

function compared(operand: unknown, params?: unknown[]): string {
  const value = params && params.length < MAX_PARAMS ? operandToParam(operand) : undefined;
  if (value === undefined) return dataFilterToSqlWhere(operand);
  params?.push(value);
  return '?';
}

function operandToParam(operand: unknown): unknown {
  if (operand instanceof Date) return operand.toISOString();
  if (typeof operand === 'string' && !operand.startsWith('$')) return unescapeFilterText(operand);
  if (typeof operand !== 'number') return undefined;
  // The driver binds a number as a fraction, which a text column would compare as "5.0".
  return Number.isSafeInteger(operand) ? BigInt(operand) : operand;
}

function literal(value: unknown): string {
  if (value === null || value === undefined) return 'NULL';
  if (value instanceof Date) return quoteText(value.toISOString());
  switch (typeof value) {
    case 'boolean':
      return value ? '1' : '0';
    case 'number':
      return numberLiteral(value);
    case 'string':
      return value.startsWith('$')
        ? quoteIdentifier(value.slice(1))
        : quoteText(unescapeFilterText(value));
    default:
      throw new Error(`Unknown data field type: ${String(value)}`);
  }
}

/** SQLite would take "NaN" and "Infinity" for column names. It stores them as NULL and 9e999. */
function numberLiteral(value: number): string {
  return Number.isNaN(value) ? 'NULL' : String(value).replace('Infinity', '9e999');
}

function rangeHint(name: string, operators: readonly string[]): string {
  if (operators.length < 2 || !operators.every((operator) => operator.startsWith('$'))) return '';
  const filters = operators.map((operator) => `{ ${name}: { ${operator}: … } }`);
  return `. It takes one operator; join several: { $and: [${filters.join(', ')}] }`;
}

function directArrayError(name: string, values: readonly unknown[]): Error {
  const shown = values
    .slice(0, 2)
    .map((value) => (typeof value === 'string' ? `'${value}'` : value));
  const sample = shown.map(String).join(', ') + (values.length > 2 ? ', ...' : '');
  return new Error(
    'Invalid filter: Arrays are not allowed as direct field values. ' +
      `Use $in instead: { ${name}: { $in: [${sample}] } }`,
  );
}
