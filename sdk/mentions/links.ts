import { isMentionKind, MENTION_KIND_SOURCE } from './kinds';

export interface MentionTarget {
  kind: string;
  id: string;
}

export interface MentionLink extends MentionTarget {
  label: string;
}

/**
 * Applies to the decoded id. Encoded it can be far longer, as "é" alone becomes `%C3%A9`.
 */
export const MENTION_ID_MAX = 200;

const URL_SOURCE = `orvel://(${MENTION_KIND_SOURCE})/([A-Za-z0-9%._~-]+)`;
/**
 * A label may hold any escaped character but no bare `]` or line break. The groups are label, kind
 * and id, in that order.
 */
const LINK_SOURCE = String.raw`\[((?:\\.|[^\]\\\r\n])*)\]\(${URL_SOURCE}\)`;
const WHOLE_URL = new RegExp(`^${URL_SOURCE}$`);
const WHOLE_LINK = new RegExp(`^${LINK_SOURCE}$`);

export function looksLikeRecordId(text: string): boolean {
  return /^[A-Za-z0-9]{25}$/.test(text);
}

export function mentionUrl({ kind, id }: MentionTarget): string {
  if (!isMentionKind(kind)) throw new Error(`"${kind}" isn't a mention kind`);
  if (!isMentionId(id)) throw new Error(`A mention needs an id of 1-${MENTION_ID_MAX} characters`);
  return `orvel://${kind}/${encodeMentionId(id)}`;
}

export function parseMentionUrl(text: string): MentionTarget | undefined {
  const match = WHOLE_URL.exec(text);
  return match ? decodeTarget(match[1]!, match[2]!) : undefined;
}

export function formatMentionLink(mention: MentionTarget & { label?: string }): string {
  // A label that is blank after trimming gives way to the kind, so the link text is not empty.
  return `[${escapeMentionLabel(mention.label ?? '') || mention.kind}](${mentionUrl(mention)})`;
}

export function parseMentionLink(text: string): MentionLink | undefined {
  const match = WHOLE_LINK.exec(text);
  if (!match) return undefined;
  const target = decodeTarget(match[2]!, match[3]!);
  return target && { ...target, label: unescapeMentionLabel(match[1]!) };
}

/** Captures the escaped label, the kind and the encoded id. Fresh, as a pattern keeps its place. */
export function mentionLinkRegex(flags?: string): RegExp {
  return new RegExp(LINK_SOURCE, flags);
}

export function escapeMentionLabel(text: string): string {
  // Line breaks must become spaces, since the link pattern rejects them: "a", a break and "[b]"
  // give `a \[b\]`.
  return text
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[\\[\]*_~`<>|&]/g, '\\$&');
}

export function unescapeMentionLabel(text: string): string {
  // Undoes a backslash before any ASCII punctuation, more than `escapeMentionLabel` adds; before a
  // letter it stays.
  return text.replace(/\\([!-/:-@[-`{-~])/g, '$1');
}

/** Stricter than `encodeURIComponent`, which leaves the parentheses that would end a link. */
export function encodeMentionId(id: string): string {
  const escapeByte = (byte: number) => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`;
  // Whole runs are encoded, so that the two halves of a surrogate pair are not split.
  return id.replace(/[^A-Za-z0-9._~-]+/g, (run) =>
    Array.from(new TextEncoder().encode(run), escapeByte).join(''),
  );
}

function decodeTarget(kind: string, encodedId: string): MentionTarget | undefined {
  try {
    const id = decodeURIComponent(encodedId);
    return isMentionId(id) ? { kind, id } : undefined;
  } catch {
    return undefined; // a malformed escape
  }
}

function isMentionId(id: unknown): boolean {
  return typeof id === 'string' && id.length > 0 && id.length <= MENTION_ID_MAX;
}
