import { useEffect, useState } from 'react';
import type { NetworkStatus } from '../../../sdk/contracts/system/network-shape';
import type { SyncingLook } from './presentation';

/** The time before a synchronisation gets a spinner: most are over sooner. */
export const SYNCING_GREEN_MS = 4000;
/** A run of small changes would otherwise make the button flicker. */
export const SYNCED_STABLE_MS = 1000;

export function useSyncingLook(state?: NetworkStatus['state']): SyncingLook {
  const [isHolding, setIsHolding] = useState(false);
  const [isLong, setIsLong] = useState(false);

  useEffect(() => {
    setIsLong(false);
    if (state !== 'synced') setIsHolding(state === 'syncing');
    const timer =
      state === 'syncing'
        ? setTimeout(() => setIsLong(true), SYNCING_GREEN_MS)
        : setTimeout(() => setIsHolding(false), SYNCED_STABLE_MS);
    return () => clearTimeout(timer);
  }, [state]);

  return { syncingLongerThanGreenMs: isLong, holdSyncingVisual: isHolding && state === 'synced' };
}
