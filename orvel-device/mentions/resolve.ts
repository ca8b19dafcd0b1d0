/*
 * Looks up mentioned records by kind and id across the user's stores and answers the places where
 * each was found. The references are checked first, then the sources are walked in order, and one
 * read per source serves the references that still need it. Results line up with the references by
 * position, which the title search relies on too when it passes its hits in as references.
 */
import { z } from 'zod';
import type { UserContext } from '../../sdk/context/user-context';
import { MENTIONS_RESOLVE_MAX_REFS } from '../../sdk/contracts/system/mentions';
import type {
  MentionPlace,
  MentionRef,
  MentionResolveInput,
  ResolvedMention,
} from '../../sdk/contracts/system/mentions-shape';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { ANY_MENTION_KIND } from '../../sdk/mentions/kinds';
import { escapeFilterText } from '../../sdk/orm/query/filter-operands';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import type { Row } from '../../sdk/orm/types';
import { rowToPlace } from './sources';
import { readSource, type StoreSource, sourcesNearestFirst } from './store-sources';

/** A mentioned record in one of its places. */
export interface FoundRecord {
  readonly foundIn: StoreSource;
  readonly place: MentionPlace;
  readonly row: Row;
}

const refsSchema = z
  .array(z.object({ kind: z.string(), id: z.string() }))
  .max(MENTIONS_RESOLVE_MAX_REFS);

export async function resolveMentions(
  userContext: UserContext,
  { refs: unparsed, groupId, nearest }: MentionResolveInput,
): Promise<ResolvedMention[]> {
  const refs = parseInput(refsSchema, unparsed, 'Invalid mention references');
  const found = await findRecords(sourcesNearestFirst(userContext, groupId), refs, nearest);
  // There is one list for each reference, even if it is empty, so a record that was not found
  // keeps its position with no places.
  return refs.map((ref, index) => ({ ...ref, places: found[index]!.map(({ place }) => place) }));
}

/** The places of each reference, in the order of `sources`. Each source is read once for all. */
export async function findRecords(
  sources: readonly StoreSource[],
  refs: readonly MentionRef[],
  isFirstEnough = false,
): Promise<FoundRecord[][]> {
  const searches = refs.map((ref) => ({ ...ref, found: [] as FoundRecord[] }));
  for (const foundIn of sources) {
    const { source } = foundIn;
    // Built-in sources are the same objects for every store, so comparing by identity recognises a
    // copy from a nearer store. A person held in three groups gets one place, a package in three
    // groups gets three. The rule ends the search in this source only: a reference of any kind
    // stays open for the others.
    const isSettledBy = (earlier: FoundRecord) =>
      isFirstEnough || (source.isGlobal && earlier.foundIn.source === source);
    const open = searches.filter(
      ({ kind, found }) =>
        (kind === source.kind || kind === ANY_MENTION_KIND) && !found.some(isSettledBy),
    );
    if (open.length === 0) continue;
    const recordsById = await readRecords(
      foundIn,
      open.map(({ id }) => id),
    );
    for (const { id, found } of open) {
      const record = recordsById.get(id);
      if (record) found.push(record);
    }
  }
  return searches.map(({ found }) => found);
}

async function readRecords(foundIn: StoreSource, ids: string[]): Promise<Map<string, FoundRecord>> {
  const { userContext, dataContextId: groupId } = foundIn.store;
  const records = await readSource(foundIn, async (table) => {
    const rows = await table.list({ [table.primaryKeyName]: { $in: ids.map(escapeFilterText) } });
    if (rows.length === 0) return [];
    // The name is asked for only once there are rows, and once for all of them.
    const store = { groupId, groupName: await storeNameOf(userContext, groupId) };
    return rows.map((row) => {
      return {
        foundIn,
        row,
        place: rowToPlace(foundIn.source, table.getRecordId(row), row, store),
      };
    });
  });
  // The key is the id that the table gives for the row, and it must equal the id in the reference
  // or the record counts as not found. Duplicate references share one record.
  return new Map(records.map((record) => [record.place.id, record]));
}
