/*
 * Gives a component the update status of one other device as a view that is ready to draw. Each
 * answer or error of the device is turned into a view state by askDevice, so expected failures
 * arrive as values. After followRequest the hook polls for a limited time, then falls back to no
 * interval.
 */
import { useEffect, useState } from 'react';
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import { useTool } from '../../base/hooks/use-tool';
import { plainFailure } from '../../base/plain-failure';
import { appUpdatesContract, classifyAppUpdatesError } from '../../clients/app-updates';
import { usePolled } from '../network/use-polled';

export type RemoteUpdateView =
  | { state: 'loading' | 'hidden' }
  | { state: 'ready'; status: AppUpdateStatus }
  | { state: 'unreachable' | 'error'; message: string };

const LOADING: RemoteUpdateView = { state: 'loading' };
export const REMOTE_UPDATE_POLL_MS = 5000;
/**
 * At one question every 5 seconds, 180 seconds leave room for about 36 of them.
 */
export const REMOTE_UPDATE_POLL_DURATION_MS = 180_000;

/** Asks another device for its status: once, and again and again after it was told to restart. */
export function useRemoteUpdateStatus(deviceId: string) {
  const [requestedAtMs, setRequestedAtMs] = useState<number>();
  const isRequestPending = requestedAtMs !== undefined;
  const { value, reload } = usePolled<RemoteUpdateView>(
    () => askDevice(deviceId),
    'Error loading the update status:',
    isRequestPending ? REMOTE_UPDATE_POLL_MS : undefined,
  );
  const retry = useTool(reload);

  useEffect(() => {
    if (requestedAtMs === undefined) return;
    // A later followRequest stores a new time, so the cleanup drops this timer and the full period
    // starts again.
    const timer = setTimeout(() => setRequestedAtMs(undefined), REMOTE_UPDATE_POLL_DURATION_MS);
    return () => clearTimeout(timer);
  }, [requestedAtMs]);

  return {
    view: retry.pending || !value ? LOADING : value,
    isRequestPending,
    followRequest: () => setRequestedAtMs(Date.now()),
    retry: () => void retry.run(),
  };
}

async function askDevice(deviceId: string): Promise<RemoteUpdateView> {
  try {
    const status = await appUpdatesContract.tools.getDeviceUpdateStatus({ deviceId });
    // A device that cannot be restarted has nothing to offer, so its status is not shown.
    return status.canRestart ? { state: 'ready', status } : { state: 'hidden' };
  } catch (error) {
    const errorClass = classifyAppUpdatesError(error);
    if (errorClass === 'unavailable' || errorClass === 'denied') return { state: 'hidden' };
    // Renames 'failed' to 'error', the name the view type uses.
    return { state: errorClass === 'failed' ? 'error' : errorClass, message: plainFailure(error) };
  }
}
