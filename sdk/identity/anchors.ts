import { z } from 'zod';
import { boundedArray } from '../util/bounded-array';

export const ANCHOR_TYPES = ['orvel-services', 'https'] as const;
export const MAX_ANCHORS = 8;

/** A place where a user publishes which key is theirs. */
export const anchorRefSchema = z.object({
  type: z.enum(ANCHOR_TYPES),
  url: z.string().url(),
});
export type AnchorRef = z.infer<typeof anchorRefSchema>;

export const anchorListSchema = boundedArray(anchorRefSchema, MAX_ANCHORS);

/** Checks a list and brings it into the one form in which it is signed and published. */
export function normalizeAnchorList(anchors: readonly AnchorRef[]): AnchorRef[] {
  const checked = anchorListSchema.parse(anchors);
  checked.forEach(assertAllowedScheme);
  const anchorsByText = new Map(checked.map((anchor) => [anchorToText(anchor), anchor]));
  const sorted = [...anchorsByText].sort(([left], [right]) => left.localeCompare(right));
  return sorted.map(([, anchor]) => anchor);
}

/** Whether two lists name the same anchors, in whatever order. */
export function sameAnchorList(
  left: readonly AnchorRef[] | null | undefined,
  right: readonly AnchorRef[] | null | undefined,
): boolean {
  const leftTexts = (left ?? []).map(anchorToText).sort();
  const rightTexts = (right ?? []).map(anchorToText).sort();
  return (
    leftTexts.length === rightTexts.length &&
    leftTexts.every((text, index) => text === rightTexts[index])
  );
}

function assertAllowedScheme({ type, url }: AnchorRef): void {
  const { protocol } = new URL(url);
  if (protocol === 'https:') return;
  if (protocol !== 'http:') throw new Error('Anchor URLs must use http or https');
  if (type === 'https') throw new Error('Anchor URLs must use https');
}

function anchorToText({ type, url }: AnchorRef): string {
  return `${type} ${url}`;
}
