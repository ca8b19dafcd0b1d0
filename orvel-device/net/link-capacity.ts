import { type ElectionResult, getLeastPreferredConnection } from '../../sdk/device-links/election';
import type { DeviceLink } from './device-link';

/** With two, a store stays in touch when one of them goes. */
export const CONNECTIONS_PER_STORE = 2;

/** Chooses the link to close when there is no free slot: the newcomer, unless a store needs it. */
export function chooseLinkToDrop(
  links: readonly DeviceLink[],
  newcomer: DeviceLink,
  election: ElectionResult,
): DeviceLink {
  const sharing = (storeId: string) =>
    links.filter((link) => link.sharedStoreIds.includes(storeId));
  const isNeeded = newcomer.sharedStoreIds.some((id) => sharing(id).length < CONNECTIONS_PER_STORE);
  if (!isNeeded && newcomer.isStranger) return newcomer;

  const connections = links.map((link) => {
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
  return !isPreferred && (servesMore || least.isStranger) ? least : newcomer;
}
