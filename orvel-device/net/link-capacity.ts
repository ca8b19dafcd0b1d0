import { type ElectionResult, getLeastPreferredConnection } from '../../sdk/device-links/election';
import { groupBy } from '../../sdk/util/group-by';
import type { DeviceLink } from './device-link';

/** The connections that each store is to have. With two, it stays in touch when one of them goes. */
export const CONNECTIONS_PER_STORE = 2;

/** More devices than most people have. Anybody can make up device ids, and so keep others out. */
const LINKS_OF_ONE_PERSON = 5;
/** How long a guest may stay before making room for another: more than it takes to hand over an invite. */
const TIME_TO_JOIN_MS = 5000;
/** How long a member's link stays before it makes room for one that matters as much. It is enough to catch up. */
const TURN_MS = 5 * 60_000;

/** Chooses the link to close when there is no free slot. It can be the newcomer's. */
export function chooseLinkToDrop(
  links: readonly DeviceLink[],
  newcomer: DeviceLink,
  election: ElectionResult,
): DeviceLink {
  const everyone = [...links, newcomer];
  const crowd = largestCrowdOf(everyone);
  if (crowd.length > LINKS_OF_ONE_PERSON) return firstToLeave(crowd, newcomer, 'openedAt');
  if (!newcomer.isMember) return firstToLeave(everyone, newcomer, 'sourceMetAt');

  const connections = dispensableFor(newcomer, links, election).map((link) => {
    const { deviceId, latencyMs, errorRate, sharedStoreIds: groups } = link;
    const alternativeRoutes = countOtherRoutes(link, links);
    return { link, deviceId, latencyMs, errorRate, groups, alternativeRoutes };
  });
  return getLeastPreferredConnection({ connections, ...election })?.link ?? newcomer;
}

/** Counts the slots that a member's device cannot have: those of members with few enough links. */
export function countUsedSlots(links: readonly DeviceLink[]): number {
  const members = links.filter((link) => link.isMember);
  const tooMany = crowdsOf(members).flatMap((crowd) => crowd.slice(LINKS_OF_ONE_PERSON));
  return members.length - tooMany.length;
}

/**
 * Guests go in the order in which they came, but not for one of their own before they had time to
 * join. Of a member's devices the last one goes: it will dial again, and must not push out the others.
 */
function firstToLeave(
  links: readonly DeviceLink[],
  newcomer: DeviceLink,
  since: 'openedAt' | 'sourceMetAt',
): DeviceLink {
  const guests = links.filter((link) => !link.isMember);
  if (!links.includes(newcomer) || guests.length === 0) return guests[0] ?? links.at(-1)!;
  const hadTimeToJoin = (link: DeviceLink) => Date.now() - link[since] > TIME_TO_JOIN_MS;
  return guests.find(hadTimeToJoin) ?? newcomer;
}

/**
 * The links that matter less than that of a member's device, and so none of the user's own. Those that
 * matter as much go only after their turn: both devices dial again, and would push each other out all
 * the time. But this device may be the only one that they can reach.
 */
function dispensableFor(
  newcomer: DeviceLink,
  links: readonly DeviceLink[],
  { preferredDeviceIds, preferredByDeviceIds }: ElectionResult,
): readonly DeviceLink[] {
  const ofOthers = links.filter((link) => !link.isOwn);
  if (newcomer.isOwn && ofOthers.length > 0) return ofOthers;

  const candidates = ofOthers.length > 0 ? ofOthers : links;
  const routeCount = countOtherRoutes(newcomer, links);
  if (routeCount === 0) return candidates; // better in turns than one store never
  const spare = candidates.filter((link) => countOtherRoutes(link, links) >= CONNECTIONS_PER_STORE);
  if (routeCount < CONNECTIONS_PER_STORE) return spare;
  const partnerIds = [...preferredDeviceIds, ...preferredByDeviceIds];
  return spare.filter(
    ({ deviceId, sharedStoreIds, openedAt }) =>
      Date.now() - openedAt > TURN_MS ||
      (!partnerIds.includes(deviceId) && sharedStoreIds.length < newcomer.sharedStoreIds.length),
  );
}

/** How many other links the least connected store has, of those that the link shares. */
function countOtherRoutes(link: DeviceLink, links: readonly DeviceLink[]): number {
  const others = links.filter((other) => other !== link);
  const counts = link.sharedStoreIds.map(
    (storeId) => others.filter(({ sharedStoreIds }) => sharedStoreIds.includes(storeId)).length,
  );
  return Math.min(links.length, ...counts);
}

function largestCrowdOf(links: readonly DeviceLink[]): DeviceLink[] {
  return crowdsOf(links).reduce(
    (largest, crowd) => (crowd.length > largest.length ? crowd : largest),
    [],
  );
}

/** The links of each person but the user, in the order in which they came. */
function crowdsOf(links: readonly DeviceLink[]): DeviceLink[][] {
  const ofOthers = links.filter((link) => !link.isOwn);
  return [...groupBy(ofOthers, (link) => link.person).values()];
}
