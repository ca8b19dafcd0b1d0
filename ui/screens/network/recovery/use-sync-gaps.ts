import { useCallback, useEffect, useRef, useState } from 'react';
import { subscribeHostContractTransport } from '../../../../sdk/contracts/host-client/host-transport';
import type {
  SyncCheckTools,
  SyncGapFinding,
} from '../../../../sdk/contracts/system/sync-check-shape';
import { errorMessage } from '../../../../sdk/util/errors';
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
  const [gaps, setGaps] = useState<SyncGaps['gaps']>('loading');
  const [result, setResult] = useState<SyncGaps['result']>();
  const [busyKey, setBusyKey] = useState<string>();
  const latestRun = useRef(0);

  const load = useCallback(async () => {
    const run = ++latestRun.current;
    try {
      const answer = await syncCheckContract.tools.getSyncGaps();
      if (run === latestRun.current) setGaps(answer.gaps);
    } catch (failure) {
      if (run !== latestRun.current) return;
      setGaps('unavailable');
      setResult({ isSuccess: false, text: errorMessage(failure) });
    }
  }, []);

  useEffect(() => {
    void load();
    return subscribeHostContractTransport(
      (transport) => {
        latestRun.current++;
        setGaps(transport ? 'loading' : 'unavailable');
        if (!transport) return;
        setResult(undefined);
        void load();
      },
      { emitCurrent: false },
    );
  }, [load]);

  useEffect(() => {
    const subscription = syncCheckContract.observables.status.subscribe(() => void load());
    return () => subscription.dispose();
  }, [load]);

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
    await load();
  };

  return { gaps, result, busyKey, run };
}
