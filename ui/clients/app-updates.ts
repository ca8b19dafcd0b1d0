/*
 * Turns the host's update status into what the window shows: whether there is an update, which
 * version to name, and a sentence for the state. The hook supplies the status, and the other
 * functions keep no state of their own. An error does not hide an update that is already known, so
 * several of them look at the versions as well as at the state.
 */
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { AppUpdateStatus, AppUpdatesContract } from '../../sdk/contracts/system/app-updates';
import { isNewerVersion } from '../../sdk/data/packages/version-rules';
import { appUpdatesContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { useHostValue } from '../base/hooks/use-host-value';
import { NO_STORE } from './target-store';

export type AppUpdatesErrorClass = 'unavailable' | 'denied' | 'unreachable' | 'failed';

export const APP_UPDATE_ICON_CLASS = 'bi-arrow-up-circle-fill';

/**
 * Tried from the top, and the first match wins: a text with both "Permission denied" and "timed
 * out" is `denied`. One that matches none becomes `failed`.
 */
const ERROR_CLASSES: [AppUpdatesErrorClass, RegExp][] = [
  [
    'unavailable',
    /No contract provider registered|has no live resolver|cannot install updates or restart/i,
  ],
  ['denied', /Permission denied/i],
  ['unreachable', /not connected|not reachable|timed out|did not answer/i],
];

export const appUpdatesContract = hostContract<AppUpdatesContract>(
  appUpdatesContractId,
  1,
  NO_STORE,
);

/** The state of updates. Absent until the host has told it, and while the link is down. */
export function useAppUpdateStatus(): AppUpdateStatus | undefined {
  return useHostValue(appUpdatesContract.observables.status);
}

export function hasAppUpdate(status?: AppUpdateStatus): boolean {
  if (status?.state === 'error') return isNewerVersionKnown(status);
  // An absent status becomes an empty text, which is not in the list, and so counts as no update.
  return ['available', 'downloading', 'downloaded'].includes(status?.state ?? '');
}

export function isAppRestarting(status?: AppUpdateStatus): boolean {
  return status?.state === 'installing' || status?.state === 'restarting';
}

/** The version to name: the one on the disk once that is about to be installed, though the feed may have moved on. */
export function getAppUpdateVersion({
  state,
  latestVersion,
  downloadedVersion,
}: AppUpdateStatus): string | undefined {
  // With 1.1.0 downloaded and 1.2.0 the latest, `downloaded` names 1.1.0 and `available` names
  // 1.2.0. Each falls back on the other, and the result is undefined only if both are absent.
  return state === 'downloaded' || state === 'installing'
    ? (downloadedVersion ?? latestVersion)
    : (latestVersion ?? downloadedVersion);
}

export function describeAppUpdateStatus(status: AppUpdateStatus): string {
  const { error, downloadPercent } = status;
  const version = getAppUpdateVersion(status);
  const available = `Version ${version} is available`;
  const problem = `Update problem: ${error ?? 'unknown error'}`;
  switch (status.state) {
    case 'installing':
      return `Installing ${version ?? 'update'}…`;
    case 'restarting':
      return 'Restarting…';
    case 'downloaded':
      // The downloaded version can still be installed after a later failure, so the problem is
      // added and does not replace the sentence.
      return `Version ${version} is ready to install${error ? `. ${problem}` : ''}`;
    case 'downloading':
      // Compared with undefined, since a plain truth test would leave out "(0%)" at the start.
      return `Downloading ${version}${downloadPercent === undefined ? '' : ` (${downloadPercent}%)`}`;
    case 'available':
      return available;
    case 'checking':
      return 'Checking for updates…';
    case 'up-to-date':
      return 'Up to date';
    case 'error':
      return isNewerVersionKnown(status) ? `${available}. ${problem}` : problem;
    default:
      return status.supported ? 'Not checked yet' : 'Updates are not available for this build';
  }
}

/** A failure crosses devices as its text alone, so its words are all there is to go by. */
export function classifyAppUpdatesError(error: unknown): AppUpdatesErrorClass {
  return ERROR_CLASSES.find(([, words]) => words.test(errorMessage(error)))?.[0] ?? 'failed';
}

function isNewerVersionKnown({
  currentVersion,
  latestVersion,
  downloadedVersion,
}: AppUpdateStatus): boolean {
  // One newer version is enough: with 1.1.0 running, no latest version and 1.2.0 downloaded, the
  // answer is true. Absent versions are passed over before the comparison.
  return [latestVersion, downloadedVersion].some(
    (known) => known && isNewerVersion(currentVersion, known),
  );
}
