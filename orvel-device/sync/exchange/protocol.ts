import { z } from 'zod';
import { batchesOf } from '../../../sdk/util/batches';
import { boundedArray } from '../../../sdk/util/bounded-array';
import { bufferToBytes } from '../../../sdk/util/buffer';
import { resultOr } from '../../../sdk/util/errors';
import { countParts } from '../../store/change-limits';
import type { SyncCall, SyncPeer } from '../types';
import { ID_PATTERN } from './offered-change';

/** The most changes or ids that one request may name or ask for. */
export const MAX_PAGE_SIZE = 1000;
/** The values of one answer stay below this, and a longer one travels in pieces of this size. */
export const MAX_ANSWER_BYTES = 1024 * 1024;

/** Escaping makes a text six times as long at the very most. */
const MAX_PAGE_BYTES = 8 * MAX_ANSWER_BYTES;
/** The changes of one record may be more than a page. */
const MAX_CHANGES = 10 * MAX_PAGE_SIZE;
/** The parts of a page. A change has ten members with their names, and its value is one text. */
const MAX_PAGE_PARTS = 25 * MAX_CHANGES;
/** A page is written in lines: each text above 128 KB takes new memory from the system, which is slow. */
const CHANGES_IN_A_LINE = 200;
const MAX_LINES = MAX_CHANGES / CHANGES_IN_A_LINE;
const LINE_BREAK = ',\n';
/** The counts in one answer: one for each table, or a page of them. */
const MAX_COUNTS = 10_000;

const idSchema = z.string().regex(ID_PATTERN);
const timeSchema = z.number().finite().nonnegative();
const store = z.string().max(25);
const storesSchema = z.object({ stores: boundedArray(store, 10_000) });

const bytesSchema = (maxLength: number) =>
  z.instanceof(Uint8Array).refine(({ length }) => length <= maxLength);

/**
 * Changes travel as the bytes of one JSON text, which is read natively; a link would decode them
 * text by text.
 * They are checked one by one later: a malformed one must not keep the good ones around it from us.
 */
const changesSchema = bytesSchema(MAX_PAGE_BYTES)
  .transform(bytesToChanges)
  .pipe(z.array(z.unknown()).max(MAX_CHANGES));

export const requestSchemas = {
  stores: storesSchema,
  /** May bring the answer to `sync.list` from `after` along, which is parsed like any other. */
  changed: z.object({
    store,
    appliedAt: timeSchema,
    after: timeSchema.nullish(),
    page: z.unknown(),
  }),
  list: z.object({
    store,
    after: timeSchema,
    limit: z.number().int().min(1).max(MAX_PAGE_SIZE),
    idsOnly: z.boolean(),
  }),
  get: z.union([
    z.object({ store, ids: boundedArray(idSchema, MAX_PAGE_SIZE) }),
    z.object({ store, id: idSchema, from: z.number().int().nonnegative() }),
  ]),
  record: z.object({ store, tableName: z.string(), recordId: z.string() }),
  /** May come along with a request for one's own membership: see `shown-grants.ts`. */
  shownGrants: z.object({ grants: changesSchema }),
  /** The other members are the count's own request, which it checks itself. */
  any: z.object({ store }),
};
export type ListRequest = z.infer<typeof requestSchemas.list>;

export const answerSchemas = {
  stores: storesSchema,
  list: z.object({
    changes: changesSchema.nullish(),
    ids: boundedArray(idSchema, MAX_PAGE_SIZE).nullish(),
    /** The last apply time that was looked at. */
    through: timeSchema,
    /** The log ended here when the page was read. */
    isLast: z.boolean().nullish(),
  }),
  /** `looked` counts the ids that were dealt with; the rest did not fit. */
  get: z.object({
    changes: changesSchema,
    looked: z.number().int().positive(),
    /** Deletes that are not served, but will take effect there if their row ever comes. */
    waitingDeleteIds: boundedArray(idSchema, MAX_PAGE_SIZE).nullish(),
  }),
  /** No bytes when the change is no longer active. */
  piece: z.object({ bytes: bytesSchema(MAX_ANSWER_BYTES).nullish() }),
  record: z.object({ changes: changesSchema }),
  count: z.object({
    excludedTableNames: boundedArray(z.string(), MAX_COUNTS),
    counts: boundedArray(
      z.object({
        tableName: z.string().min(1).max(256),
        prefix: z
          .string()
          .regex(/^[0-9a-z]{1,25}$/)
          .optional(),
        count: z.number().int().positive(),
        sums: z.string(),
      }),
      MAX_COUNTS,
    ),
  }),
};
export type ListAnswer = z.infer<typeof answerSchemas.list>;
export type GetAnswer = z.infer<typeof answerSchemas.get>;
export type CountAnswer = z.infer<typeof answerSchemas.count>;

/** The errors name the call and nothing that was in it: they end up in logs that others can read. */
export function parseRequest<Request>(
  name: SyncCall,
  schema: z.ZodType<Request>,
  request: unknown,
): Request {
  const parsed = schema.safeParse(request);
  if (!parsed.success) throw new Error(`Malformed ${name} request`);
  return parsed.data;
}

export async function ask<Answer>(
  peer: SyncPeer,
  name: SyncCall,
  request: object,
  schema: z.ZodType<Answer, z.ZodTypeDef, unknown>,
): Promise<Answer> {
  const answer = await peer.call(name, request);
  // A link gives no answer in the moment between being replaced by another and closing.
  if (answer === undefined) throw new Error(`The device did not answer ${name}`);
  const parsed = schema.safeParse(answer);
  if (!parsed.success) throw new Error(`Malformed ${name} answer`);
  return parsed.data;
}

/** Writes the changes as one JSON list, with a break after every `CHANGES_IN_A_LINE`. */
export function changesToBytes(changes: readonly unknown[]): Uint8Array {
  const lines = [...batchesOf(changes, CHANGES_IN_A_LINE)].map((batch) =>
    JSON.stringify(batch).slice(1, -1),
  );
  const texts = ['[', ...lines.flatMap((line) => [LINE_BREAK, line]).slice(1), ']'];
  return bufferToBytes(Buffer.concat(texts.map((text) => Buffer.from(text))));
}

/** Reads what `changesToBytes` has written. Answers nothing when that is no list. */
function bytesToChanges({ buffer, byteOffset, length }: Uint8Array): unknown[] | undefined {
  const changes: unknown[] = [];
  let [partCount, restLength] = [0, length];
  for (const json of linesOf(Buffer.from(buffer, byteOffset, length))) {
    // Counted first, as long as the rest may have too many: the parser would be busy for long with millions of values.
    if (partCount + restLength > MAX_PAGE_PARTS) partCount += countParts(json, MAX_PAGE_PARTS);
    restLength -= json.length;
    const line =
      partCount > MAX_PAGE_PARTS ? undefined : resultOr(undefined, () => JSON.parse(json));
    if (!Array.isArray(line)) return undefined;
    for (const change of line) changes.push(change);
  }
  return changes;
}

/** Gives each line as a list of its own. After the most lines that we write, the rest counts as one. */
function* linesOf(bytes: Buffer): Generator<string> {
  let [start, opening] = [0, ''];
  for (let count = 1; count < MAX_LINES; count++) {
    const end = bytes.indexOf(LINE_BREAK, start);
    if (end < 0) break;
    yield `${opening}${bytes.toString('utf8', start, end)}]`;
    [start, opening] = [end + LINE_BREAK.length, '['];
  }
  yield opening + bytes.toString('utf8', start);
}
