/*
 * Folds the host link and two host observables into one state for a component. The link is judged
 * first, then the diagnostics status; a missing sync check leaves only its count undefined.
 */
import { useRef, useSyncExternalStore } from 'react';
import {
  getHostContractTransport,
  subscribeHostContractTransport,
} from '../../sdk/contracts/host-client/host-transport';
import type { NetworkStatus } from '../../sdk/contracts/system/network-shape';
import { useHostValue } from '../base/hooks/use-host-value';
import { networkDiagnosticsContract, syncCheckContract } from './network';

export interface NetworkStatusState {
  availability: 'loading' | 'ready' | 'unavailable';
  status?: NetworkStatus;
  /** Changes that another device has and this one lacks; absent until known. */
  missingChangeCount?: number;
}

export function useNetworkStatus(): NetworkStatusState {
  const transport = useSyncExternalStore(subscribeHostContractTransport, getHostContractTransport);
  const hasBeenLinked = useRef(false);
  const status = useHostValue(networkDiagnosticsContract.observables.status);
  const syncCheck = useHostValue(syncCheckContract.observables.status);

  // Without a link, a component that has seen one reports 'unavailable', while one still waiting
  // for its first reports 'loading'. The ref starts afresh with each mount.
  if (!transport) return { availability: hasBeenLinked.current ? 'unavailable' : 'loading' };
  hasBeenLinked.current = true;
  if (!status) return { availability: 'loading' };
  return { availability: 'ready', status, missingChangeCount: syncCheck?.missingChangeCount };
}
