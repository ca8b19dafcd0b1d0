/*
 * Fetches what the user's anchors serve and reduces each fetch to a view that holds either a
 * document or the reason there is none. Failures stay inside their own view, so one dead anchor
 * neither rejects the batch nor hides the others. Callers then search the views for a key, turn
 * them into outcomes for key resolution or list them in a message.
 */
import type { AnchorDocument, AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import type { AnchorOutcome } from '../../sdk/identity/anchor-hooks';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { errorMessage } from '../../sdk/util/errors';
import { fetchAnchor } from './anchor-fetcher';

export const NO_DOCUMENT = 'No document for this account';
const OTHER_DOCUMENT = "Another user's document";

/** What one of the user's own anchors holds now, or why it could not be read. */
export interface AnchorView extends AnchorRef {
  document?: AnchorDocument;
  error?: string;
}

export function viewAnchors(anchors: readonly AnchorRef[], userId: string): Promise<AnchorView[]> {
  return Promise.all(anchors.map((anchor) => viewAnchor(anchor, userId)));
}

export function entryIn({ document }: AnchorView, publicKey: string): AnchorKeyEntry | undefined {
  return document?.keys.find((entry) => entry.publicKey === publicKey);
}

/**
 * A document that is absent or names another user still counts as an answer; any other error, such
 * as a timeout, does not.
 */
export function hasAnswered({ error }: AnchorView): boolean {
  return error === undefined || error === NO_DOCUMENT || error === OTHER_DOCUMENT;
}

/** Turns a view into an answer for key resolution, good for one question. */
export function viewToOutcome({ document, error }: AnchorView): AnchorOutcome {
  if (document) return { outcome: 'document', document, maxAgeSeconds: 0 };
  // Another user's document counts against a key, whereas a missing or failed one says nothing.
  return { outcome: error === OTHER_DOCUMENT ? 'veto' : 'abstain' };
}

export function describeViews(views: readonly AnchorView[]): string {
  return views.map(({ url, error }) => (error ? `${url} (${error})` : url)).join(', ');
}

async function viewAnchor(anchor: AnchorRef, userId: string): Promise<AnchorView> {
  try {
    const answer = await fetchAnchor(anchor, userId);
    if (answer.outcome !== 'document') return { ...anchor, error: NO_DOCUMENT };
    if (answer.document.userId !== userId) return { ...anchor, error: OTHER_DOCUMENT };
    return { ...anchor, document: answer.document };
  } catch (error) {
    return { ...anchor, error: errorMessage(error) };
  }
}
