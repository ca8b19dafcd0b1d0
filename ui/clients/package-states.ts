import { useCallback, useMemo, useSyncExternalStore } from 'react';
import type { MissingContract } from '../../sdk/package-loading/requirements';
import type { PackageRuntimeState } from '../../sdk/package-loading/runtime-state';
import { useHostContract } from '../base/hooks/use-host-contract';
import { useObservable } from '../base/hooks/use-observable';
import { getPackagesConsumer } from './packages';

export type PackageRuntimeStates = Record<string, PackageRuntimeState>;

/** Whether a package's screens may be loaded, and of which version. */
export interface PackageScreenGate {
  ready: boolean;
  /** Only while the package waits with no version running. */
  missing?: MissingContract[];
  /** The version that still runs while its update waits. */
  servingPackageVersionId?: string;
}

export interface PackageStatusBadge {
  label: string;
  color: 'success' | 'warning' | 'danger' | 'secondary';
}

const NO_STATES = new Error('The runtime states of the packages could not be read');

/** What each package of a store is doing on this device; the active store without an id. */
export function usePackageRuntimeStatesResult(
  dataContextId?: string,
  enabled = true,
): { states?: PackageRuntimeStates; error?: Error } {
  const { source, error } = useStatesSource(dataContextId, enabled);
  return { states: useObservable(source)[0], error };
}

export function usePackageRuntimeStates(dataContextId?: string): PackageRuntimeStates | undefined {
  return usePackageRuntimeStatesResult(dataContextId).states;
}

export function usePackageScreenGate(packageId?: string): PackageScreenGate {
  const { source, error } = useStatesSource(undefined, Boolean(packageId));
  const subscribe = useCallback(
    (notify: () => void) => {
      const subscription = source?.subscribe(notify);
      return () => subscription?.dispose();
    },
    [source],
  );
  // As text, so that a change of another package's state renders no screen of this one.
  const gateText = useSyncExternalStore(subscribe, () => {
    const states = source?.();
    // A host that cannot tell must not hold a screen back.
    if (!packageId || !states) return JSON.stringify({ ready: !packageId || Boolean(error) });
    return JSON.stringify(stateToGate(states[packageId]));
  });
  return useMemo(() => JSON.parse(gateText), [gateText]);
}

export function packageWaiting(state?: PackageRuntimeState): PackageRuntimeState['waiting'] {
  return state?.status === 'waiting' && !state.running ? state.waiting : undefined;
}

export function servingVersionWhileUpdateWaits(state?: PackageRuntimeState): string | undefined {
  return state?.status === 'waiting' ? state.running?.packageVersionId : undefined;
}

export function packageStatusBadge(state?: PackageRuntimeState): PackageStatusBadge | undefined {
  if (state?.worker?.lastWorkerError) return { label: 'Worker failed', color: 'danger' };
  switch (state?.status) {
    case 'running':
      return { label: 'Running', color: 'success' };
    case 'waiting':
      return { label: state.running ? 'Update waiting' : 'Waiting', color: 'warning' };
    case 'failed':
      return state.running
        ? { label: 'Update failed', color: 'warning' }
        : { label: 'Failed', color: 'danger' };
    case 'unavailable':
      return { label: 'Waiting for files', color: 'warning' };
    case 'unsupported':
      return { label: 'Unsupported here', color: 'secondary' };
    case 'disabled':
      return { label: 'Disabled', color: 'secondary' };
    default:
      return undefined;
  }
}

function useStatesSource(dataContextId: string | undefined, enabled: boolean) {
  const handle = useMemo(
    () => ({ get: async () => (enabled ? getPackagesConsumer(dataContextId) : undefined) }),
    [dataContextId, enabled],
  );
  const { consumer, error } = useHostContract(handle);
  const source = consumer?.observables.runtimeStates;
  // A consumer is handed out also when its first read failed, and no value will follow.
  const hasFailed = source !== undefined && source() === undefined;
  return { source, error: error ?? (hasFailed ? NO_STATES : undefined) };
}

function stateToGate(state?: PackageRuntimeState): PackageScreenGate {
  const missing = packageWaiting(state)?.missing.map(
    ({ contractId, version, name, providerPackageIds }) => ({
      contractId,
      version,
      name,
      providerPackageIds: providerPackageIds?.length ? providerPackageIds : undefined,
    }),
  );
  return { ready: true, missing, servingPackageVersionId: servingVersionWhileUpdateWaits(state) };
}
