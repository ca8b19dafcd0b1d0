import { useMemo, useSyncExternalStore } from 'react';
import { NEEDS_TRUST } from '../../sdk/data/packages/trust';
import type { MissingContract } from '../../sdk/package-loading/requirements';
import type { PackageRuntimeState } from '../../sdk/package-loading/runtime-state';
import type { ScreensBundle } from '../../sdk/package-loading/screens';
import { useHostValue } from '../base/hooks/use-host-value';
import { usePromise } from '../base/hooks/use-promise';
import { packagesContract } from './packages';

export type PackageRuntimeStates = Record<string, PackageRuntimeState>;

/** Whether a package's screens may be loaded, and which. */
export interface PackageScreenGate {
  ready: boolean;
  /** The contracts that the package waits for, while no version of it runs. */
  missing?: MissingContract[];
  /** The package waits until its user trusts it. */
  needsTrust?: boolean;
  /** The screens of the version that runs, whichever is selected. Absent while none runs. */
  running?: ScreensBundle;
  lacksScreens?: boolean;
}

export interface PackageStatusBadge {
  label: string;
  color: 'success' | 'warning' | 'danger' | 'secondary';
}

export function usePackageRuntimeStates(): PackageRuntimeStates | undefined {
  return useHostValue(packagesContract.observables.runtimeStates);
}

export function usePackageScreenGate(packageId?: string): PackageScreenGate {
  const { runtimeStates } = packagesContract.observables;
  const hasRead = usePromise(() => runtimeStates.loadingPromise.then(() => true), false);
  // A text, so that a change of another package's state renders no screen of this one.
  const gateText = useSyncExternalStore(subscribeToStates, () => {
    const states = runtimeStates();
    // A host that cannot tell must not hold a screen back.
    if (!packageId || !states) return JSON.stringify({ ready: !packageId || hasRead });
    return JSON.stringify(stateToGate(states[packageId]));
  });
  return useMemo(() => JSON.parse(gateText), [gateText]);
}

export function packageWaiting(state?: PackageRuntimeState): PackageRuntimeState['waiting'] {
  return state?.status === 'waiting' && !state.running ? state.waiting : undefined;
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

function subscribeToStates(notify: () => void): () => void {
  const subscription = packagesContract.observables.runtimeStates.subscribe(notify);
  return () => subscription.dispose();
}

function stateToGate(state?: PackageRuntimeState): PackageScreenGate {
  // The host has yet to start this package, whose screens would find no tools.
  if (!state) return { ready: false };
  const missing = packageWaiting(state)?.missing.map(
    ({ contractId, version, name, providerPackageIds }) => ({
      contractId,
      version,
      name,
      providerPackageIds: providerPackageIds?.length ? providerPackageIds : undefined,
    }),
  );
  const { uiBundleFileId, uiBundleFileHash, lacksScreens } = state.running ?? {};
  const running = state.running && { uiBundleFileId, uiBundleFileHash };
  const needsTrust = state.reason === NEEDS_TRUST || undefined;
  return { ready: true, missing, needsTrust, running, lacksScreens };
}
