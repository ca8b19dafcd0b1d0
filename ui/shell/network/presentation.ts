/*
 * Decides how the network button looks and what its label says. `getNetworkStatusPresentation`
 * first settles the cases without a status, then picks a look by state, and finally adds the
 * faults that need a person. `withAppUpdate` is a separate last step on the finished look. All
 * functions here return new values and change none that they are given.
 */
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import type { NetworkStatus } from '../../../sdk/contracts/system/network-shape';
import { countOf } from '../../../sdk/util/text';
import { describeAppUpdateStatus, hasAppUpdate } from '../../clients/app-updates';
import type { NetworkStatusState } from '../../clients/network-status';

/** The look of the network button: either an icon or a mark, and small numbers around it. */
export interface NetworkStatusPresentation {
  label: string;
  iconClass?: string;
  mark?: 'solid' | 'pulse' | 'indeterminate';
  colorClass: 'secondary' | 'danger' | 'success' | 'primary' | 'warning';
  spinning?: boolean;
  /** The icon is as small as a mark. */
  compactIcon?: boolean;
  /**
   * Undefined draws no number, whereas 0 is a number to show.
   */
  connectedGroupsOverlay?: number;
  disconnectedGroupsOverlay?: number;
  updateAvailableOverlay?: boolean;
}

export interface SyncingLook {
  /**
   * Has an effect only while the state is still syncing.
   */
  syncingLongerThanGreenMs?: boolean;
  /** Synchronising has just ended, and may well begin again. */
  holdSyncingVisual?: boolean;
}

export function getNetworkStatusPresentation(
  state: NetworkStatusState,
  look: SyncingLook = {},
): NetworkStatusPresentation {
  const { availability, status } = state;
  if (availability === 'loading') {
    return {
      label: 'Network status loading',
      iconClass: 'bi-arrow-repeat',
      spinning: true,
      colorClass: 'secondary',
    };
  }
  if (availability === 'unavailable' || !status) {
    return {
      label: 'Network status unavailable',
      iconClass: 'bi-question-circle',
      colorClass: 'secondary',
    };
  }
  // The faults are added after the look, so they appear with every state, offline included.
  const shown = presentStatus(status, look);
  const attention = attentionTexts(state);
  if (attention.length === 0) return shown;
  // An error keeps its colour, as danger outranks warning; any other colour gives way. A synced
  // network with one stuck record keeps its check mark but turns to warning.
  const colorClass = shown.colorClass === 'danger' ? 'danger' : 'warning';
  return { ...shown, colorClass, label: [shown.label, ...attention].join('; ') };
}

export function withAppUpdate(
  shown: NetworkStatusPresentation,
  update?: AppUpdateStatus,
): NetworkStatusPresentation {
  // Without a supported update the same object is returned unchanged.
  if (!update?.supported || !hasAppUpdate(update)) return shown;
  return {
    ...shown,
    label: `${shown.label}; ${describeAppUpdateStatus(update)}`,
    updateAvailableOverlay: true,
  };
}

/** The faults of synchronisation that only a person can put right. */
export function attentionTexts({ status, missingChangeCount = 0 }: NetworkStatusState): string[] {
  const stuckCount = status?.stuckRecoveryCount ?? 0;
  // Counts of zero leave `false`, which the filter removes. One stuck record and no missing change
  // give just "1 record needs attention".
  return [
    stuckCount > 0 && `${countOf(stuckCount, 'record needs', 'records need')} attention`,
    missingChangeCount > 0 &&
      `${countOf(missingChangeCount, 'change')} missing from another device`,
  ].filter((text) => text !== false);
}

/**
 * The order of the cases is their rank. An error is tested first, so a held syncing look cannot
 * cover it; that look is tested before offline and synced.
 */
function presentStatus(status: NetworkStatus, look: SyncingLook): NetworkStatusPresentation {
  const { state } = status;
  if (state === 'error') {
    const headline = `Network error; ${countOf(status.errorCount, 'sync error')}`;
    return { ...withConnections(headline, status), mark: 'solid', colorClass: 'danger' };
  }
  if (state === 'syncing' || look.holdSyncingVisual) {
    // While the look is only held, the count of syncing contexts no longer describes it, so the
    // label speaks of recent activity.
    const subject =
      state === 'syncing' ? countOf(status.syncingContextCount, 'context') : 'recent activity';
    const counts = withConnections(`Network syncing ${subject}`, status);
    // A short or held synchronisation stays in the success colour; only a long one that still runs
    // changes to primary.
    return state === 'syncing' && look.syncingLongerThanGreenMs
      ? { ...counts, mark: 'indeterminate', colorClass: 'primary' }
      : { ...counts, mark: 'pulse', colorClass: 'success' };
  }
  if (state === 'offline') {
    return {
      label: 'Network offline; no active connections',
      iconClass: 'bi-cloud-slash-fill',
      colorClass: 'secondary',
    };
  }
  // Reached by any state that was not caught above.
  return {
    ...withConnections('Network synced', status),
    iconClass: 'bi-check-circle-fill',
    compactIcon: true,
    colorClass: 'success',
  };
}

/**
 * Builds the label and the two group numbers from the same conditions, so that they agree. With no
 * connection and one disconnected group it yields "Network synced; 0 active connections; 1 group
 * without a connection" and only the second number.
 */
function withConnections(headline: string, status: NetworkStatus) {
  const { state, connectionCount, connectedContextCount, disconnectedContextCount } = status;
  // Without a connection the number of connected groups is left out altogether, not shown as 0.
  const isConnected = connectionCount > 0;
  const hasUnconnected = disconnectedContextCount > 0 && state !== 'offline';
  const parts = [
    headline,
    countOf(connectionCount, 'active connection'),
    isConnected && `${countOf(connectedContextCount, 'group')} connected`,
    hasUnconnected && `${countOf(disconnectedContextCount, 'group')} without a connection`,
  ];
  // `filter(Boolean)` drops the parts whose condition was false, so the label has no empty places
  // between its semicolons.
  return {
    label: parts.filter(Boolean).join('; '),
    connectedGroupsOverlay: isConnected ? connectedContextCount : undefined,
    disconnectedGroupsOverlay: hasUnconnected ? disconnectedContextCount : undefined,
  };
}
