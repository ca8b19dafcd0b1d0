import { z } from 'zod';
import type { Statement } from '../../orm/sql/statements';

export const COUNT_CHANGES_PAGE_SIZE = 500;

const idPart = z
  .string()
  .regex(/^[0-9a-z]{0,25}$/i)
  .toLowerCase();

const countChangesRequestSchema = z
  .object({
    before: idPart.min(1),
    tableName: z.string().min(1).max(256).optional(),
    prefix: idPart.optional(),
    prefixLength: z.number().int().min(1).max(25).optional(),
    afterPrefix: idPart.min(1).optional(),
    excludedTableNames: z.array(z.string().max(256)).optional(),
  })
  .refine(({ tableName, prefixLength, afterPrefix }) => tableName || !(prefixLength || afterPrefix))
  .refine(({ prefix = '', prefixLength }) => !prefixLength || prefixLength > prefix.length);
export type CountChangesRequest = z.infer<typeof countChangesRequestSchema>;

/** Two devices that hold the same active changes give equal counts and equal `sums`. */
export interface ChangeCount {
  tableName: string;
  /** Given only when the request groups by prefix. */
  prefix?: string;
  count: number;
  sums: string;
}

/** The distinct table names, one index seek each instead of a scan of all changes. */
export const TABLE_NAMES_SQL = `WITH RECURSIVE names(name) AS (
    SELECT min(tableName) FROM ChangeTrackingV2
    UNION ALL
    SELECT (SELECT min(tableName) FROM ChangeTrackingV2 WHERE tableName > name)
    FROM names WHERE name IS NOT NULL
  ) SELECT name FROM names WHERE name IS NOT NULL`;

// Joined in SQL: the sums outgrow what a JavaScript number holds exactly.
const DIGEST_SQL = `sum(${fiveCharactersFrom(16)}) || ':' || sum(${fiveCharactersFrom(21)})`;

export function parseCountChangesRequest(request: unknown): CountChangesRequest {
  const { data } = countChangesRequestSchema.safeParse(request);
  if (!data) throw new Error('Invalid countChanges request');
  return data;
}

export function countChangesStatement(request: CountChangesRequest): Statement {
  const { tableName, prefixLength, excludedTableNames = [] } = request;
  const tables = tableName ? 'tableName = ?' : `tableName IN (${TABLE_NAMES_SQL})`;
  const prefixColumn = prefixLength ? `substr(changeId, 1, ${prefixLength}) AS prefix,` : '';
  const groups = prefixLength ? 'tableName, prefix' : 'tableName';
  return {
    sql: `SELECT tableName, ${prefixColumn} count(*) AS count, ${DIGEST_SQL} AS sums
      FROM ChangeTrackingV2
      WHERE ${tables} AND supersededAt IS NULL AND changeId >= ? AND changeId < ?
        AND tableName NOT IN (SELECT value FROM json_each(?))
      GROUP BY ${groups} ORDER BY ${groups} LIMIT ${prefixLength ? COUNT_CHANGES_PAGE_SIZE : -1}`,
    params: [
      ...(tableName ? [tableName] : []),
      ...countedIdRange(request),
      JSON.stringify(excludedTableNames),
    ],
  };
}

/** One range, so that one index seek answers it. "~" sorts after every character of an id. */
export function countedIdRange({
  before,
  prefix = '',
  afterPrefix,
}: CountChangesRequest): [from: string, below: string] {
  const resumeAt = afterPrefix ? `${afterPrefix}~` : '';
  const prefixEnd = `${prefix}~`;
  return [resumeAt > prefix ? resumeAt : prefix, prefixEnd < before ? prefixEnd : before];
}

/** Five character codes of the id, read as a number in base 128. */
function fiveCharactersFrom(position: number): string {
  const digits = [4, 3, 2, 1, 0].map(
    (power, offset) => `unicode(substr(changeId, ${position + offset}, 1)) * ${128 ** power}`,
  );
  return digits.join(' + ');
}
