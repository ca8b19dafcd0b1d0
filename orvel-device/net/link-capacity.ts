import { type ElectionResult, getLeastPreferredConnection } from '../../sdk/device-links/election';
import { groupBy } from '../../sdk/util/group-by';
import type { DeviceLink } from './device-link';

/** With two, a store stays in touch when one of them goes. */
export const CONNECTIONS_PER_STORE = 2;

/** More than one person's devices usually are. Anybody can make up device ids. */
const LINKS_OF_ONE_PERSON = 5;
/** Far more than it takes to join with an invite. */
const TIME_TO_JOIN_MS = 10_000;

/**
 * Chooses the link to close when there is no free slot: one of whoever has too many, or else the
 * newcomer, unless it is the user's own or a store needs it.
 */
export function chooseLinkToDrop(
  links: readonly DeviceLink[],
  newcomer: DeviceLink,
  election: ElectionResult,
): DeviceLink {
  const crowd = largestCrowd([...links, newcomer]);
  // Whoever is no member yet may have an invite, and the same address as the crowd.
  if (crowd.length > LINKS_OF_ONE_PERSON) return newcomer.isMember ? crowd.at(-1)! : crowd[0]!;

  const ofOthers = newcomer.isOwn ? links.filter((link) => !link.isOwn) : [];
  const candidates = ofOthers.length > 0 ? ofOthers : links;
  const sharing = (storeId: string) =>
    links.filter((link) => link.sharedStoreIds.includes(storeId));
  const isNeeded =
    candidates === ofOthers ||
    newcomer.sharedStoreIds.some((id) => sharing(id).length < CONNECTIONS_PER_STORE);
  const oldestGuest = newcomer.isMember ? undefined : links.find(hadTimeToJoin);
  if (!isNeeded && newcomer.isStranger) return oldestGuest ?? newcomer;

  const connections = candidates.map((link) => {
    const { deviceId, latencyMs, errorRate, sharedStoreIds: groups } = link;
    // The other links of its least connected store: a store's last link is spared.
    const others = groups.map((storeId) => sharing(storeId).length - 1);
    const alternativeRoutes = Math.min(links.length, ...others);
    return { link, deviceId, latencyMs, errorRate, groups, alternativeRoutes };
  });
  const least = getLeastPreferredConnection({ connections, ...election })?.link ?? newcomer;
  if (isNeeded) return least;
  const isPreferred = [...election.preferredDeviceIds, ...election.preferredByDeviceIds].includes(
    least.deviceId,
  );
  const servesMore = newcomer.sharedStoreIds.length > least.sharedStoreIds.length;
  return !isPreferred && (servesMore || least.isStranger) ? least : (oldestGuest ?? newcomer);
}

/**
 * Those of guests are as good as free, and so is what one person has too many: they go when a needed
 * device arrives.
 */
export function countUsedSlots(links: readonly DeviceLink[]): number {
  const ofMembers = links.filter((link) => link.isMember);
  const excess = crowdsOf(ofMembers).map(({ length }) => Math.max(0, length - LINKS_OF_ONE_PERSON));
  return ofMembers.length - excess.reduce((sum, count) => sum + count, 0);
}

function hadTimeToJoin(link: DeviceLink): boolean {
  return !link.isMember && Date.now() - link.openedAt > TIME_TO_JOIN_MS;
}

function largestCrowd(links: readonly DeviceLink[]): DeviceLink[] {
  return crowdsOf(links).reduce(
    (largest, one) => (one.length > largest.length ? one : largest),
    [],
  );
}

/** The links of each other person. */
function crowdsOf(links: readonly DeviceLink[]): DeviceLink[][] {
  const others = links.filter((link) => !link.isOwn);
  return [...groupBy(others, (link) => link.person).values()];
}
