/** What a device reports of its place in the mesh. */
export interface NetworkInfo {
  deviceId: string;
  /**
   * The election reads just the ids here; costs come from this device's own measurements.
   */
  connections: readonly DeviceLinkQuality[];
  preferredDeviceIds: readonly string[];
  /**
   * Left out, it counts as unlimited room.
   */
  connectionSlotsAvailable?: number;
}

export interface DeviceLinkQuality {
  deviceId: string;
  latencyMs?: number;
  errorRate?: number;
}

export interface ElectionResult {
  /** In the order chosen. */
  preferredDeviceIds: string[];
  preferredByDeviceIds: string[];
}

export interface ElectionInput {
  deviceId: string;
  myConnections: readonly DeviceLinkQuality[];
  allNetworkInfo: readonly NetworkInfo[];
}

export interface DroppableConnection extends DeviceLinkQuality {
  /**
   * Zero means that no other route is known to exist, while undefined means unknown and does not
   * protect the link.
   */
  alternativeRoutes?: number;
  groups: readonly unknown[];
}

interface Candidate {
  deviceId: string;
  /** The device itself and those it is connected to. */
  reach: ReadonlySet<string>;
  listsMe: boolean;
  hasRoom: boolean;
  preferredByCount: number;
  cost: number;
}

/**
 * A device needs more free slots than this to count as having room.
 */
const FEW_SLOTS = 3;

/** Chooses neighbours that together reach every device of the mesh. */
export function electDevices(input: ElectionInput): ElectionResult {
  const { deviceId, myConnections, allNetworkInfo } = input;
  const reached = allNetworkInfo.flatMap((info) => [...reachOf(info)]);
  // Includes linked devices that sent no report. Such a device cannot be a candidate, so its
  // presence turns off the ring.
  const everyone = new Set([deviceId, ...myConnections.map((link) => link.deviceId), ...reached]);
  const candidates = candidatesOf(input);
  // `cover` empties the set it is given, hence a new one.
  const covering = cover(new Set(reached.filter((id) => id !== deviceId)), candidates);
  return {
    preferredDeviceIds: [
      ...new Set([...covering, ...ringPartners(deviceId, everyone, candidates)]),
    ],
    preferredByDeviceIds: allNetworkInfo
      .filter((info) => info.preferredDeviceIds.includes(deviceId))
      .map((info) => info.deviceId),
  };
}

/** The connection that matters least: not preferred, with the fewest groups, the costliest. */
export function getLeastPreferredConnection<Link extends DroppableConnection>({
  connections,
  preferredDeviceIds,
  preferredByDeviceIds,
}: { connections: readonly Link[] } & ElectionResult): Link | undefined {
  const except = (ids: string[]) => connections.filter((link) => !ids.includes(link.deviceId));
  // From strictest to loosest. If nothing remains outside both lists, links that merely prefer us
  // may go, then those we prefer; when all three pools are empty, every connection is eligible.
  const pools = [
    [...preferredDeviceIds, ...preferredByDeviceIds],
    preferredDeviceIds,
    preferredByDeviceIds,
  ];
  let pool = pools.map(except).find((links) => links.length > 0) ?? connections;
  // Links without an alternative are spared once some other link has one. That other link stays in
  // the pool, so the filter cannot empty it.
  if (pool.some((link) => (link.alternativeRoutes ?? 0) > 0)) {
    pool = pool.filter((link) => link.alternativeRoutes !== 0);
  }
  // Equals draw lots: otherwise every full device would drop the same neighbour.
  return pool
    .map((link) => ({ link, lot: Math.random() }))
    .sort(
      (a, b) =>
        b.link.groups.length - a.link.groups.length ||
        costOf(a.link) - costOf(b.link) ||
        a.lot - b.lot,
    )
    .at(-1)?.link;
}

function candidatesOf({ deviceId, myConnections, allNetworkInfo }: ElectionInput): Candidate[] {
  return allNetworkInfo.flatMap((info) => {
    const directLink = myConnections.find((link) => link.deviceId === info.deviceId);
    // A candidate needs both a report and a direct link, since a device we are not connected to
    // cannot be a neighbour.
    if (!directLink) return [];
    const preferrers = allNetworkInfo.filter((other) =>
      other.preferredDeviceIds.includes(info.deviceId),
    );
    return {
      deviceId: info.deviceId,
      reach: reachOf(info),
      listsMe: info.connections.some((link) => link.deviceId === deviceId),
      hasRoom: (info.connectionSlotsAvailable ?? Number.POSITIVE_INFINITY) > FEW_SLOTS,
      preferredByCount: preferrers.length,
      cost: costOf(directLink),
    };
  });
}

/**
 * Greedy: takes the best candidate, strikes off what it reaches, and repeats until nothing is left
 * to cover.
 */
function cover(uncovered: Set<string>, candidates: readonly Candidate[]): string[] {
  const gain = ({ reach }: Candidate) => [...reach].filter((id) => uncovered.has(id)).length;
  const remaining = [...candidates];
  const chosen: string[] = [];
  while (uncovered.size > 0) {
    // Sorted again in each round, because the gain shrinks as devices get covered.
    remaining.sort(
      (a, b) =>
        Number(b.listsMe) - Number(a.listsMe) ||
        Number(b.hasRoom) - Number(a.hasRoom) ||
        gain(b) - gain(a) ||
        b.preferredByCount - a.preferredByCount ||
        a.cost - b.cost,
    );
    const best = remaining.shift();
    // Some devices may be out of reach of all candidates; the choice so far then stands.
    if (!best) break;
    chosen.push(best.deviceId);
    for (const id of best.reach) uncovered.delete(id);
  }
  return chosen;
}

/** Takes the device before this one in the order of ids, too: pairs that choose each other would form islands. */
function ringPartners(deviceId: string, everyone: Set<string>, linked: Candidate[]): string[] {
  const others = [...everyone].filter((id) => id !== deviceId);
  // The ring is for a device that is linked to everyone it knows of; otherwise covering has to
  // suffice.
  if (!others.every((id) => linked.some((candidate) => candidate.deviceId === id))) return [];
  const isComplete = ({ reach }: Candidate) => [...everyone].every((id) => reach.has(id));
  const idsOf = (candidates: Candidate[]) => candidates.map((candidate) => candidate.deviceId);
  // Plain string order does not depend on locale, so devices with the same view build the same
  // ring.
  const ring = [deviceId, ...idsOf(linked.filter(isComplete))].sort();
  // For the lowest id this reads index -1, which gives undefined. It then takes the devices that
  // lack some link, if there are any.
  const previous = ring[ring.indexOf(deviceId) - 1];
  return previous ? [previous] : idsOf(linked.filter((candidate) => !isComplete(candidate)));
}

function reachOf(info: NetworkInfo): Set<string> {
  return new Set([info.deviceId, ...info.connections.map((link) => link.deviceId)]);
}

function costOf(link: DeviceLinkQuality): number {
  // `||` also replaces zero, which would otherwise cancel the other factor. A latency of 20 costs
  // 0.0002 without errors and 0.2 at an error rate of 0.01.
  return (link.latencyMs || 1) * (link.errorRate || 0.00001);
}
