import { CONNECTIONS_PER_STORE } from './link-capacity';
import { deviceKeyOf, type KnownDevice, type StoreDevices } from './store-directory';

export interface DeviceState {
  /** "waiting" is between two tries. */
  phase: 'connected' | 'dialling' | 'waiting' | 'due';
  failures: number;
}

export interface PlanInput {
  localDevice: Pick<KnownDevice, 'deviceId' | 'userId'>;
  stores: readonly StoreDevices[];
  freeSlots: number;
  stateOf(device: KnownDevice): DeviceState;
  /** The connected devices that share the store, by `deviceKeyOf`. */
  sharersOf(storeId: string): readonly string[];
}

export interface ConnectionPlan {
  toDial: KnownDevice[];
  /** The stores with a device to dial, and no slot for it. */
  limitedStoreIds: string[];
}

/** Whom to dial now. Every store gets its two connections before any gets more. */
export function planConnections(input: PlanInput): ConnectionPlan {
  const { stores, stateOf, sharersOf, freeSlots } = input;
  const toDial = new Set<KnownDevice>();
  const choose = (device: KnownDevice, slots = freeSlots) => {
    if (toDial.size < slots) toDial.add(device);
    return toDial.has(device);
  };
  /** Plans the connections that the store still needs. Answers whether one was left out for want of a slot. */
  const cover = (storeId: string, devices: readonly KnownDevice[]): boolean => {
    const sharers = sharersOf(storeId);
    const connected = devices.filter((device) => sharers.includes(deviceKeyOf(device)));
    const underWay = devices.filter(
      (device) => toDial.has(device) || stateOf(device).phase === 'dialling',
    );
    const wanted = Math.min(CONNECTIONS_PER_STORE, devices.length);
    const linkCount = connected.length + underWay.length;
    // Fewest failures first, or two dead devices of the user's own would keep all others waiting.
    const picks = devices
      .filter((device) => !toDial.has(device) && stateOf(device).phase === 'due')
      .sort((a, b) => stateOf(a).failures - stateOf(b).failures)
      .slice(0, Math.max(0, wanted - linkCount));
    // Both ends make room for a store that is in touch with nobody. Waiting for a slot, full ones never met.
    const slots = linkCount === 0 ? Math.max(freeSlots, 1) : freeSlots;
    return picks.map((device) => choose(device, slots)).includes(false);
  };

  const limited = stores.filter(({ storeId, devices, writers }) =>
    // First those from whom everything comes: whoever is in touch with Readers alone never gets what others write.
    [cover(storeId, writers), cover(storeId, devices)].includes(true),
  );
  for (const { storeId, devices, writers } of stores) {
    for (const ring of [writers, devices]) {
      for (const device of ringCandidates(storeId, ring, input)) choose(device);
    }
  }
  return { toDial: [...toDial], limitedStoreIds: limited.map(({ storeId }) => storeId) };
}

/**
 * Two members with three devices each would be covered by their own and never meet. So each device also dials the next one
 * that answers, which joins them all in a ring. In that, each person's devices lie side by side: if none of them passes
 * anything on, the others are still joined.
 */
function ringCandidates(
  storeId: string,
  devices: readonly KnownDevice[],
  input: PlanInput,
): KnownDevice[] {
  const placeOf = ({ userId, deviceId }: PlanInput['localDevice']) => `${userId} ${deviceId}`;
  const sorted = devices.toSorted((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1));
  const isAfterUs = (device: KnownDevice) => placeOf(device) > placeOf(input.localDevice);
  const sharers = input.sharersOf(storeId);
  const candidates: KnownDevice[] = [];
  for (const device of [
    ...sorted.filter(isAfterUs),
    ...sorted.filter((each) => !isAfterUs(each)),
  ]) {
    if (sharers.includes(deviceKeyOf(device))) break;
    const { phase, failures } = input.stateOf(device);
    if (phase === 'due') candidates.push(device);
    if (phase !== 'connected' && failures === 0) break;
  }
  return candidates;
}
