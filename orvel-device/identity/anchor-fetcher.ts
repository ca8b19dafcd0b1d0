import { peekUserContext } from '../../sdk/context/current';
import { countedAmong, profilesInGroups } from '../../sdk/data/users/on-record';
import { Users } from '../../sdk/data/users/users';
import { fetchedDocumentSchema } from '../../sdk/identity/anchor-document';
import {
  type AnchorOutcome,
  setAnchorFetcher,
  setContestFetcher,
  setRegistryAnchor,
} from '../../sdk/identity/anchor-hooks';
import type { AnchorRef } from '../../sdk/identity/anchors';
import type { SignedKeyContest } from '../../sdk/identity/key-contest';
import { REGISTRY_PATH, type RegistryView, registryViewSchema } from '../../sdk/services/registry';
import { resultOr } from '../../sdk/util/errors';
import { readResponseTextCapped } from '../../sdk/util/response-text';
import { mayReachHost } from '../net/loopback-only';
import { registriesAmong, serviceAnchor } from './service-anchor';

// How long an anchor may take to answer. A handshake waits for it, and has thirty seconds in all.
const TIMEOUT_MS = 10_000;
const MAX_DOCUMENT_BYTES = 64 * 1024;
const MAX_REGISTRY_VIEW_BYTES = 256 * 1024;
const MAX_AHEAD_MS = 24 * 3_600_000;
const ABSTAIN = { outcome: 'abstain' } as const;

/** Gives key resolution its ways to the anchors. */
export function installAnchorHooks(): void {
  setAnchorFetcher(fetchAnchor);
  setRegistryAnchor(serviceAnchor);
  setContestFetcher(fetchContestsOf);
}

/** Reads what an anchor says of a user. To key resolution, a failure counts as abstaining. */
export async function fetchAnchor(
  { type, url }: AnchorRef,
  userId: string,
): Promise<AnchorOutcome> {
  const { protocol, hostname } = new URL(url);
  if (!mayReachHost(hostname)) return ABSTAIN;
  if (type === 'orvel-services') {
    const view = await readRegistry(url, userId);
    return view ? { outcome: 'document', document: view.document } : ABSTAIN;
  }
  if (protocol !== 'https:') return ABSTAIN;
  const response = await get(url);
  const document = fetchedDocumentSchema.safeParse(await readJSON(response, MAX_DOCUMENT_BYTES));
  if (!document.success) throw new Error('The anchor holds no identity document');
  const maxAge = /\bmax-age=(\d+)/i.exec(response.headers.get('cache-control') ?? '')?.[1];
  return {
    outcome: 'document',
    document: document.data,
    ...(maxAge && { maxAgeSeconds: Number(maxAge) }),
  };
}

/** Reads what a registry tells of a user: nothing while it has no record of them. */
export async function readRegistry(url: string, userId: string): Promise<RegistryView | undefined> {
  const address = new URL(REGISTRY_PATH + encodeURIComponent(userId), url);
  if (!/^https?:$/.test(address.protocol) || !mayReachHost(address.hostname)) {
    throw new Error('This address may not be asked');
  }
  const response = await get(address);
  if (response.status === 404) return void (await response.body?.cancel());
  const view = registryViewSchema.safeParse(await readJSON(response, MAX_REGISTRY_VIEW_BYTES));
  if (!view.success) throw new Error('The registry gave an invalid answer');
  return view.data;
}

/** Fetches the contests of a user's keys, from the registries that they chose too: we may use another service, or none. */
async function fetchContestsOf(userId: string): Promise<SignedKeyContest[]> {
  const userContext = peekUserContext();
  const own = userContext && (await Users(userContext.userDataContext).get(userId));
  const inGroups = userContext && !own ? await profilesInGroups(userContext, userId) : [];
  const profiles = own ? [own] : countedAmong(inGroups).map(({ user }) => user);
  const anchors = profiles.flatMap((profile) => profile.anchors ?? []);
  const views = await Promise.allSettled(
    registriesAmong(anchors).map((url) => readRegistry(url, userId)),
  );
  return views.flatMap((view) => (view.status === 'fulfilled' && view.value?.contests) || []);
}

async function get(url: string | URL): Promise<Response> {
  let response: Response;
  try {
    // The address comes from a profile, and a redirect could lead off https or into our LAN.
    response = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (error) {
    // The reason, such as an expired certificate, lies behind a bare "fetch failed".
    throw error instanceof Error && error.cause instanceof Error ? error.cause : error;
  }
  if (isOurClockAhead(response)) {
    await response.body?.cancel();
    throw new Error("This device's clock is days ahead of the anchor's");
  }
  return response;
}

/** Whether this device's clock is days ahead. The days for contesting a recovered key would then seem to be over. */
function isOurClockAhead({ headers }: Response): boolean {
  const servedAt = Date.parse(headers.get('date') ?? '') + Number(headers.get('age')) * 1000;
  return Date.now() - servedAt > MAX_AHEAD_MS;
}

async function readJSON(response: Response, maxBytes: number): Promise<unknown> {
  const text = await readResponseTextCapped(response, maxBytes);
  if (!response.ok) throw new Error(`The anchor answered with status ${response.status}`);
  if (text === undefined) throw new Error('The anchor document is too long');
  return resultOr(undefined, () => JSON.parse(text));
}
