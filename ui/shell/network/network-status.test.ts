/*
 * Checks the texts and looks of the network button, the timing of its syncing look, and the labels
 * of times and devices. The button's cases are boiled down to one line of text each, so that a
 * whole table can be compared at once. The timing runs on mocked timers, and the relative times on
 * a fixed clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import type { NetworkStatus } from '../../../sdk/contracts/system/network-shape';
import { renderHook, settle } from '../../../test/support/dom';
import { connectionIdentityLabel, formatRelativeSyncTime } from './labels';
import { getNetworkStatusPresentation, type SyncingLook, withAppUpdate } from './presentation';
import { SYNCED_STABLE_MS, SYNCING_GREEN_MS, useSyncingLook } from './use-syncing-look';

/**
 * The undisturbed state. Each case states only what differs from it.
 */
const SYNCED: NetworkStatus = {
  state: 'synced',
  connectionCount: 1,
  connectedContextCount: 2,
  disconnectedContextCount: 0,
  syncingContextCount: 0,
  errorCount: 0,
  stuckRecoveryCount: 0,
  errors: [],
};

/**
 * Gives colour, mark, the two group numbers and the label in one string. A dash stands for a
 * number that is not shown, which keeps it apart from a shown 0, and "icon" means that there is no
 * mark.
 */
function describe(
  changes: Partial<NetworkStatus>,
  look?: SyncingLook,
  missingChangeCount?: number,
) {
  const status = { ...SYNCED, ...changes };
  const shown = getNetworkStatusPresentation(
    { availability: 'ready', status, missingChangeCount },
    look,
  );
  const {
    colorClass,
    mark = 'icon',
    connectedGroupsOverlay = '-',
    disconnectedGroupsOverlay = '-',
  } = shown;
  return `${colorClass} ${mark} ${connectedGroupsOverlay}/${disconnectedGroupsOverlay} ${shown.label}`;
}

test('the button tells the state, the connections and what needs attention', () => {
  const alone = { connectionCount: 0, disconnectedContextCount: 1 };
  // Each expected line stands at the same position as its case. The third shows that offline
  // leaves out the group numbers even though one group is disconnected. The fifth is a synced
  // state with a held look, hence "recent activity". The last turns from secondary to warning
  // because records are stuck and a change is missing.
  assert.deepEqual(
    [
      describe({}),
      describe(alone),
      describe({ ...alone, state: 'offline' }),
      describe({ state: 'syncing', syncingContextCount: 1 }, { syncingLongerThanGreenMs: true }),
      describe({ connectedContextCount: 0 }, { holdSyncingVisual: true }),
      describe({ state: 'error', errorCount: 2, stuckRecoveryCount: 1 }),
      describe({ state: 'offline', stuckRecoveryCount: 2 }, {}, 1),
    ],
    [
      'success icon 2/- Network synced; 1 active connection; 2 groups connected',
      'success icon -/1 Network synced; 0 active connections; 1 group without a connection',
      'secondary icon -/- Network offline; no active connections',
      'primary indeterminate 2/- Network syncing 1 context; 1 active connection; 2 groups connected',
      'success pulse 0/- Network syncing recent activity; 1 active connection; 0 groups connected',
      'danger solid 2/- Network error; 2 sync errors; 1 active connection; 2 groups connected; 1 record needs attention',
      'warning icon -/- Network offline; no active connections; 2 records need attention; 1 change missing from another device',
    ],
  );
});

test('an update that can be installed is added to any label', () => {
  // The loading look is enough here, as the update text is appended to whatever label it is given.
  const loading = getNetworkStatusPresentation({ availability: 'loading' });
  const known = { supported: true, currentVersion: '1.0.0', latestVersion: '1.2.0' };
  // A downloaded update is named by its own version, 1.1.0, and not by the latest one. The last
  // two cases add nothing: in one the latest version is the current one, in the other updates are
  // not supported.
  for (const [changes, suffix] of [
    [{ state: 'downloading', downloadPercent: 0 }, '; Downloading 1.2.0 (0%)'],
    [{ state: 'downloaded', downloadedVersion: '1.1.0' }, '; Version 1.1.0 is ready to install'],
    [{ state: 'error' }, '; Version 1.2.0 is available. Update problem: unknown error'],
    [{ state: 'error', latestVersion: '1.0.0' }, ''],
    [{ state: 'available', supported: false }, ''],
  ] as const) {
    const { label } = withAppUpdate(loading, { ...known, ...changes } as AppUpdateStatus);
    assert.equal(label, `Network status loading${suffix}`);
  }
});

test('a long synchronisation gets its spinner, and a short pause does not flicker', async (context) => {
  // Only `setTimeout` is mocked, so the thresholds are reached by ticks and not by waiting.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const hook = await renderHook(useSyncingLook, 'syncing');
  // The new state is rendered before the clock moves on, so `ms` counts as time spent in that
  // state.
  async function lookAfter(state: NetworkStatus['state'], ms: number): Promise<string> {
    await hook.rerender(state);
    await settle(() => context.mock.timers.tick(ms));
    const { syncingLongerThanGreenMs, holdSyncingVisual } = hook.current;
    return syncingLongerThanGreenMs ? 'long' : holdSyncingVisual ? 'held' : 'plain';
  }
  // The rows share one hook and build on each other. The first two add up to exactly
  // `SYNCING_GREEN_MS`, which brings the long look. Syncing again within the pause starts plain,
  // as the count begins anew. Going offline in between leaves nothing to hold when the state
  // returns to synced.
  for (const [state, ms, expected] of [
    ['syncing', SYNCING_GREEN_MS - 1, 'plain'],
    ['syncing', 1, 'long'],
    ['synced', SYNCED_STABLE_MS - 1, 'held'],
    ['syncing', 1, 'plain'],
    ['synced', SYNCED_STABLE_MS - 1, 'held'],
    ['synced', 1, 'plain'],
    ['syncing', 1, 'plain'],
    ['offline', 0, 'plain'],
    ['synced', 0, 'plain'],
  ] as const) {
    assert.equal(await lookAfter(state, ms), expected, `${state} after ${ms} ms`);
  }
});

test('times are told by their distance, and nameless devices by the ends of their id', () => {
  // The clock stands at 02:00 local time, so one hour back is still today and three hours back is
  // yesterday.
  const now = new Date(2024, 4, 10, 2).getTime();
  // The negative distance is a time in the future, which also reads "now". 45 seconds is the first
  // distance that does not.
  assert.deepEqual(
    [-60, 44, 45, 300, 3600, 3 * 3600, 3 * 86_400].map((seconds) =>
      formatRelativeSyncTime(now - seconds * 1000, now),
    ),
    ['now', 'now', '1 minute ago', '5 minutes ago', '1 hour ago', 'yesterday', '3 days ago'],
  );
  // A name of blanks counts as no name.
  assert.equal(connectionIdentityLabel(' ', 'abcd00000000000000000wxyz').text, 'abcd…wxyz');
});
