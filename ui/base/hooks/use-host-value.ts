import { useSyncExternalStore } from 'react';
import type { HostObservable } from '../../../sdk/contracts/host-client/host-observable';
import {
  getHostContractTransport,
  subscribeHostContractTransport,
} from '../../../sdk/contracts/host-client/host-transport';
import { useObservable } from './use-observable';

/** A value that the host publishes, kept current. Absent until it is known, and while the link is down. */
export function useHostValue<Value>(source: HostObservable<Value>): Value | undefined {
  const link = useSyncExternalStore(subscribeHostContractTransport, getHostContractTransport);
  const [value] = useObservable<Value | undefined>(source);
  return link && value;
}
