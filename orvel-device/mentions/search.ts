/*
 * Finds the records to offer for a typed mention. Text that looks like a record id is looked up
 * first, and titles are scanned only if that finds nothing. The title hits of all searched sources
 * are merged, ranked and reduced to one for each kind and id, then looked up again in every
 * source, so that a result can tell how many places hold it.
 */
import type { UserContext } from '../../sdk/context/user-context';
import { MENTIONS_SEARCH_MAX } from '../../sdk/contracts/system/mentions';
import type { MentionResult, MentionSearchInput } from '../../sdk/contracts/system/mentions-shape';
import { ANY_MENTION_KIND, mentionKindFilterMatches } from '../../sdk/mentions/kinds';
import { looksLikeRecordId } from '../../sdk/mentions/links';
import { mentionPreviewText } from '../../sdk/mentions/preview';
import { ALL_MENTIONS_TRIGGER } from '../../sdk/mentions/triggers';
import { cutText } from '../../sdk/util/text';
import { type FoundRecord, findRecords } from './resolve';
import { textOf } from './sources';
import { readSource, type StoreSource, sourcesNearestFirst } from './store-sources';
import { scanTitles, type TitleMatch } from './title-scan';

type Hit = TitleMatch & { kind: string; foundIn: StoreSource; isNear: boolean };

const DEFAULT_LIMIT = 10;
/** The most characters that are searched for. Each word is one more condition for every row. */
const LONGEST_TEXT = 300;

/** The records to offer for what was typed, best first. One that several groups hold comes once. */
export async function searchMentions(
  userContext: UserContext,
  input: MentionSearchInput,
): Promise<MentionResult[]> {
  // Rounding down comes before the check, so 2.7 offers two records, while 0.5 becomes 0 and
  // nothing is read.
  const limit = Math.min(Math.floor(input.limit ?? DEFAULT_LIMIT), MENTIONS_SEARCH_MAX);
  if (limit < 1) return [];
  const sources = sourcesNearestFirst(userContext, input.groupId);
  const text = input.text.trim();
  const byId = looksLikeRecordId(text) ? await findById(sources, text) : [];
  if (byId.length > 0) return byId.slice(0, limit);

  const hits = await findByTitle(sources, input, limit);
  const places = await findRecords(sources, hits);
  return hits.flatMap(({ foundIn }, index) => {
    const all = places[index]!;
    // The place whose title matched is preferred. A global record has only its nearest place,
    // which may be another than the one that matched, so the first place stands in.
    const shown = all.find((record) => record.foundIn === foundIn) ?? all[0];
    return shown ? toResult(shown, all.length) : []; // deleted meanwhile
  });
}

/** Answers one result for each kind of record that has the id. */
async function findById(sources: readonly StoreSource[], id: string): Promise<MentionResult[]> {
  const [found = []] = await findRecords(sources, [{ kind: ANY_MENTION_KIND, id }]);
  return found.flatMap((record) => {
    // The first record of a kind is the nearest and speaks for the rest. An id found as a package
    // in two groups and as a tool in one gives two results, with 2 places and 1.
    const ofKind = found.filter(({ place }) => place.kind === record.place.kind);
    return ofKind[0] === record ? toResult(record, ofKind.length) : [];
  });
}

async function findByTitle(
  sources: readonly StoreSource[],
  input: MentionSearchInput,
  limit: number,
): Promise<Hit[]> {
  const { searched, words } = narrow(sources, input);
  const hits: Hit[] = [];
  for (const foundIn of searched) {
    const { source, store } = foundIn;
    // Without a group in the input no store is near, and the score alone decides.
    const isNear = store.dataContextId === input.groupId;
    // The full limit is asked of each source, as all of the best hits may come from a single one.
    const matches = await readSource(foundIn, (table) => scanTitles(table, source, words, limit));
    hits.push(...matches.map((match) => ({ ...match, kind: source.kind, foundIn, isNear })));
  }
  // A near hit with score 2,000,009 still comes before a far one with score 5. Equal hits keep the
  // order of the sources, since the sort is stable.
  hits.sort((a, b) => Number(b.isNear) - Number(a.isNear) || a.score - b.score);
  const seen = new Set<string>();
  // Adding answers the set itself, which is truthy, so a first sight passes the filter. This must
  // follow the sort, to keep the best copy, and precede the cut, or duplicates would use up the
  // limit.
  const isFirstSight = ({ kind, id }: Hit) =>
    !seen.has(`${kind}/${id}`) && seen.add(`${kind}/${id}`);
  return hits.filter(isFirstSight).slice(0, limit);
}

/** A kind filter that names no kind was meant as a word, as in "Note: call back". */
function narrow(
  sources: readonly StoreSource[],
  { text, kinds, kindFilter = '', trigger = ALL_MENTIONS_TRIGGER }: MentionSearchInput,
): { searched: StoreSource[]; words: string[] } {
  // A source without triggers, such as the built-in devices, is not offered here.
  const offered = sources.filter(
    ({ source }) => source.triggers.includes(trigger) && (kinds?.includes(source.kind) ?? true),
  );
  const named = offered.filter(({ source: { kind, label, otherNames } }) =>
    mentionKindFilterMatches(kindFilter, [kind, label, ...otherNames]),
  );
  // The filter "Note" with the text "call back" becomes three words, which are then searched in
  // all offered sources.
  const typed = named.length > 0 ? text : `${kindFilter} ${text}`;
  const words = cutText(typed, LONGEST_TEXT).match(/\S+/g) ?? [];
  return { searched: named.length > 0 ? named : offered, words };
}

function toResult({ place, row, foundIn }: FoundRecord, places: number): MentionResult {
  const preview = mentionPreviewText(textOf(row, foundIn.source.previewField) ?? '');
  return { ...place, places, ...(preview && { preview }) };
}
