import { BoundedMap } from '../../../sdk/util/bounded-map';
import type { TrackedStore } from '../../store/tracked-store';
import type { PeerIdentity } from '../types';

const REMEMBERED_READINGS = 500;
/** Whoever has not come in all that time counts as gone. */
export const LONGEST_ABSENCE_MS = 7 * 86_400_000;

/** By a user's key, when we last began to read the store from one of their devices, which we then did to the end. */
const readingsByStore = new WeakMap<TrackedStore, BoundedMap<string, number>>();

/** When it was last read from anybody. */
const latestReadings = new WeakMap<TrackedStore, number>();

/** `since` is the latest that the store had taken until then. */
export function noteReading(
  store: TrackedStore,
  { publicKey }: Pick<PeerIdentity, 'publicKey'>,
  since: number,
): void {
  const readings = readingsByStore.get(store) ?? new BoundedMap(REMEMBERED_READINGS);
  readingsByStore.set(store, readings);
  readings.set(publicKey, since);
  latestReadings.set(store, store.now());
}

/**
 * Whatever had come by then was followed by a reading from that user, or by a week in which they could come.
 * This device may have been away itself, so the week ends with the latest reading.
 */
export function heardFrom(store: TrackedStore, publicKey: string): number {
  const readAt = readingsByStore.get(store)?.get(publicKey) ?? 0;
  return Math.max(readAt, (latestReadings.get(store) ?? 0) - LONGEST_ABSENCE_MS);
}
