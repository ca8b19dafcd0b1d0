export const MENTION_KIND_SOURCE = '[a-z][a-z0-9-]{1,23}';
export const MENTION_KIND_PATTERN = new RegExp(`^${MENTION_KIND_SOURCE}$`);

/** The form of a kind as a person types it to narrow a search. */
export const MENTION_KIND_FILTER_PATTERN = /^[A-Za-z][A-Za-z0-9-]{0,39}$/;

export const ANY_MENTION_KIND = 'ref';

/** The system's own; no mention source may declare one. */
export const RESERVED_MENTION_KINDS: readonly string[] = Object.freeze([
  'user',
  ANY_MENTION_KIND,
  'tool',
  'group',
  'package',
  'device',
  'i',
  'mobile-settings',
]);

export function isMentionKind(value: unknown): value is string {
  return typeof value === 'string' && MENTION_KIND_PATTERN.test(value);
}

export function isReservedMentionKind(value: unknown): boolean {
  return RESERVED_MENTION_KINDS.some((kind) => kind === value);
}

/** People type plurals: "notes" finds the kind "note", and "stories" finds "story". */
export function mentionKindFilterMatches(filter: string, kinds: readonly string[]): boolean {
  const typed = filter.trim().toLowerCase();
  const forms = [
    typed,
    typed.replace(/ies$/, 'y'),
    typed.replace(/es$/, ''),
    typed.replace(/s$/, ''),
  ];
  return kinds.some((kind) => kind.trim() !== '' && forms.includes(kind.trim().toLowerCase()));
}
