import { anchorDocumentSchema } from '../../sdk/identity/anchor-document';
import type { AnchorRef } from '../../sdk/identity/anchors';
import type { AnchorOutcome } from '../../sdk/key-resolution/anchor-hooks';
import { readResponseTextCapped } from '../../sdk/util/response-text';
import { mayReachHost } from '../net/loopback-only';

// A handshake is waiting, and has thirty seconds in all.
const TIMEOUT_MS = 10_000;
const MAX_DOCUMENT_BYTES = 64 * 1024;

/** Reads the document that a user has placed at an https address. A failure counts as abstaining. */
export async function fetchAnchor({ type, url }: AnchorRef): Promise<AnchorOutcome> {
  const { protocol, hostname } = new URL(url);
  if (type !== 'https' || protocol !== 'https:' || !mayReachHost(hostname)) {
    return { outcome: 'abstain' };
  }
  // The address comes from another user's profile, and a redirect could lead off https or into our LAN.
  const response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) });
  const text = await readResponseTextCapped(response, MAX_DOCUMENT_BYTES);
  if (!response.ok) throw new Error(`The anchor answered with status ${response.status}`);
  if (text === undefined) throw new Error('The anchor document is too long');
  const document = anchorDocumentSchema.parse(JSON.parse(text));
  const maxAge = /\bmax-age=(\d+)/i.exec(response.headers.get('cache-control') ?? '')?.[1];
  return { outcome: 'document', document, ...(maxAge && { maxAgeSeconds: Number(maxAge) }) };
}
