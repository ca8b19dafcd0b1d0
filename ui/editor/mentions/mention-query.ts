// Reads the mention picker's query before the caret, and chooses what it shows of a search's answer.
import type { MenuTextMatch } from '@lexical/react/LexicalTypeaheadMenuPlugin';
import type { MentionResult } from '../../../sdk/contracts/system/mentions-shape';
import { ANY_MENTION_KIND, MENTION_KIND_FILTER_PATTERN } from '../../../sdk/mentions/kinds';
import { looksLikeRecordId } from '../../../sdk/mentions/links';
import { BoundedMap } from '../../../sdk/util/bounded-map';
import { groupBy } from '../../../sdk/util/group-by';

export interface ParsedQuery {
  trigger: string;
  text: string;
  kindFilter?: string;
}

export interface MentionSearch {
  query: string | null;
  results: MentionResult[];
  /** The document's group. */
  groupId?: string;
}

const PUNCTUATION = String.raw`.,+*?$@|#{}()^\-[\]\\/!%'"~=<>_:;`;
const QUERY_UNITS_MAX = 75;
const patternsByTriggers = new BoundedMap<string, RegExp>(8);

/** Finds a trigger and the words after it at the end of the text. */
export function findMentionQuery(text: string, triggers: readonly string[]): MenuTextMatch | null {
  const match = patternsByTriggers.getOrMake(triggers.join(''), queryPattern).exec(text);
  if (!match) return null;
  return { leadOffset: match.index, matchingString: match[0], replaceableString: match[0] };
}

function queryPattern(triggers: string): RegExp {
  const trigger = triggers.replace(/[\\\]^-]/g, '\\$&');
  const unit = String.raw`[^${trigger}\s${PUNCTUATION}](?:\.[ |$]|[ ${PUNCTUATION}])?`;
  return new RegExp(String.raw`(?<=^|[\s(])[${trigger}](?:${unit}){1,${QUERY_UNITS_MAX}}$`);
}

/** Takes a query apart: "#task:buy milk" looks for "buy milk" among tasks. */
export function parseQuery(query: string): ParsedQuery {
  const [trigger, rest] = [query.charAt(0), query.slice(1)];
  const [kindFilter = '', ...afterColon] = rest.split(':');
  return afterColon.length > 0 && MENTION_KIND_FILTER_PATTERN.test(kindFilter)
    ? { trigger, text: afterColon.join(':'), kindFilter }
    : { trigger, text: rest };
}

/** The results to show. A record's id picks that record by itself, but only once, so that undo works. */
export function pickerOptions(
  query: string | null,
  search: MentionSearch,
  lastAutoPicked: string | null,
): { results: MentionResult[]; autoPick?: MentionResult } {
  if (query === null) return { results: [] };
  const { text } = parseQuery(query);
  if (!looksLikeRecordId(text)) return { results: search.results };
  if (search.query !== query) return { results: [] };

  const found = search.results.filter(({ id }) => id === text);
  const results = found.length > 0 ? found : [notFoundResult(text)];
  return results.length === 1 && query !== lastAutoPicked
    ? { results, autoPick: results[0] }
    : { results };
}

/** The kinds that come from more than one package, whose results must name theirs. */
export function sharedKinds(results: readonly MentionResult[]): Set<string> {
  const shared = new Set<string>();
  const packaged = results.filter(({ packageId }) => packageId);
  for (const [kind, ofKind] of groupBy(packaged, ({ kind }) => kind)) {
    if (new Set(ofKind.map(({ packageId }) => packageId)).size > 1) shared.add(kind);
  }
  return shared;
}

function notFoundResult(id: string): MentionResult {
  return {
    kind: ANY_MENTION_KIND,
    id,
    kindLabel: 'Not found',
    title: id,
    iconClassName: 'bi bi-question-circle',
    route: '',
    places: 0,
  };
}
