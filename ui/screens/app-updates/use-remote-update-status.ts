import { useEffect, useReducer, useState } from 'react';
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import { plainFailure } from '../../base/plain-failure';
import { appUpdatesContract, classifyAppUpdatesError } from '../../clients/app-updates';

export type RemoteUpdateView =
  | { state: 'loading' | 'hidden' }
  | { state: 'ready'; status: AppUpdateStatus }
  | { state: 'unreachable' | 'error'; message: string };

export const REMOTE_UPDATE_POLL_MS = 5000;
export const REMOTE_UPDATE_POLL_DURATION_MS = 180_000;

/** Asks another device for its status: once, and again and again after it was told to restart. */
export function useRemoteUpdateStatus(deviceId: string) {
  const [view, setView] = useState<RemoteUpdateView>({ state: 'loading' });
  const [retryCount, countRetry] = useReducer((count: number) => count + 1, 0);
  const [requestedAtMs, setRequestedAtMs] = useState<number>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry asks again
  useEffect(() => {
    let hasEnded = false;
    let timer: number | undefined;

    async function query(): Promise<void> {
      const answer = await askDevice(deviceId);
      if (hasEnded) return;
      setView(answer);
      if (requestedAtMs !== undefined) timer = window.setTimeout(query, REMOTE_UPDATE_POLL_MS);
    }

    void query();
    return () => {
      hasEnded = true;
      clearTimeout(timer);
    };
  }, [deviceId, retryCount, requestedAtMs]);

  useEffect(() => {
    if (requestedAtMs === undefined) return;
    const timer = setTimeout(() => setRequestedAtMs(undefined), REMOTE_UPDATE_POLL_DURATION_MS);
    return () => clearTimeout(timer);
  }, [requestedAtMs]);

  return {
    view,
    isRequestPending: requestedAtMs !== undefined,
    followRequest: () => setRequestedAtMs(Date.now()),
    retry(): void {
      setView({ state: 'loading' });
      countRetry();
    },
  };
}

async function askDevice(deviceId: string): Promise<RemoteUpdateView> {
  try {
    const status = await appUpdatesContract.tools.getDeviceUpdateStatus({ deviceId });
    return status.canRestart ? { state: 'ready', status } : { state: 'hidden' };
  } catch (error) {
    const errorClass = classifyAppUpdatesError(error);
    if (errorClass === 'unavailable' || errorClass === 'denied') return { state: 'hidden' };
    return { state: errorClass === 'failed' ? 'error' : errorClass, message: plainFailure(error) };
  }
}
