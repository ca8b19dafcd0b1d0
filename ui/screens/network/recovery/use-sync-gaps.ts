/*
 * Joins three sources into one view of the sync gaps: the host transport, the query for the
 * findings and the outcome of the operation run last. The transport decides whether the findings
 * can be trusted to be reachable, and a query error overrides both the findings and the outcome.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import {
  getHostContractTransport,
  subscribeHostContractTransport,
} from '../../../../sdk/contracts/host-client/host-transport';
import type {
  SyncCheckTools,
  SyncGapFinding,
} from '../../../../sdk/contracts/system/sync-check-shape';
import { errorMessage } from '../../../../sdk/util/errors';
import { useHostQuery } from '../../../base/hooks/use-live-query';
import { syncCheckContract } from '../../../clients/network';

export interface SyncGaps {
  /** The findings, or why there are none to show. */
  gaps: SyncGapFinding[] | 'loading' | 'unavailable';
  result?: { isSuccess: boolean; text: string };
  /** Names the operation that is running. */
  busyKey?: string;
  run(
    key: string,
    operation: (tools: SyncCheckTools) => Promise<{ message: string }>,
  ): Promise<void>;
}

/** The changes that other devices have and this one lacks, kept current through lost links. */
export function useSyncGaps(): SyncGaps {
  const link = useSyncExternalStore(subscribeHostContractTransport, getHostContractTransport);
  const hadLink = useRef(false);
  // Stays true once a link was seen, which tells a link that was lost from one that has not come
  // yet.
  hadLink.current ||= !!link;
  const { value, error, reload } = useHostQuery(
    {
      read: () => syncCheckContract.tools.getSyncGaps(),
      watch: (_context, reload) => [syncCheckContract.observables.status.subscribe(reload)],
    },
    [link],
  );
  const [result, setResult] = useState<SyncGaps['result']>();
  const [busyKey, setBusyKey] = useState<string>();
  useEffect(() => {
    // Clears the outcome when a link arrives, not when it goes, so the text stays readable while
    // the link is down.
    if (link) setResult(undefined);
  }, [link]);

  // Failures end up in the result and are not rethrown. The reload follows in both cases, after
  // the busy key is cleared.
  const run: SyncGaps['run'] = async (key, operation) => {
    setBusyKey(key);
    setResult(undefined);
    try {
      const { message } = await operation(syncCheckContract.tools);
      setResult({ isSuccess: true, text: message });
    } catch (failure) {
      setResult({ isSuccess: false, text: errorMessage(failure) });
    }
    setBusyKey(undefined);
    await reload();
  };

  // Without a link the state is "loading" at first and "unavailable" once a link has been lost,
  // even if older findings are still held.
  const isUnavailable = error || (hadLink.current && !link);
  return {
    gaps: isUnavailable ? 'unavailable' : (value?.gaps ?? 'loading'),
    result: error ? { isSuccess: false, text: error.message } : result,
    busyKey,
    run,
  };
}
