/*
 * Builds the list of actions for an app's menu and carries them out. The list depends on the pins,
 * on the package behind the app, on a known update and on the caller's right to remove. Each entry
 * holds a closure over the app, so the menu only has to call run. Opening and pinning are exported
 * as well, for use without the menu.
 */
import type { Package } from '../../../sdk/data/packages/packages';
import type { PackageVersion } from '../../../sdk/data/packages/versions';
import { alertingFailure } from '../../base/alerting-failure';
import { activatePackageVersion } from '../../clients/package-versions';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { goToTabPath } from '../../navigation/navigate';
import type { AppMenuAction } from './app-menu';
import { currentPackageUpdate } from './app-status';
import { currentPins, movePin, type Pins, pinApp, unpinApp } from './pinned-apps';

export interface AppActionContext {
  entry: AppCatalogEntry;
  pkg?: Package;
  updatePv?: PackageVersion;
  /** The pins on show, while they can be reordered; else none. */
  movablePins: Pins;
  groupName: string;
  /** Asks whether to remove the app. Absent for a user who may not remove any. */
  remove?(): void;
}

/** What a phone's shell puts on the page. */
interface PhoneShell {
  __NATIVE_THEME?: unknown;
  __NATIVE_CHANNEL?: { postMessage(text: string): void };
}

export function appActions(context: AppActionContext): AppMenuAction[] {
  const { entry, pkg, updatePv, movablePins, groupName, remove } = context;
  const isPinned = currentPins().includes(entry.path);
  // This is -1 for an app that is not among the movable pins, which rules out both moves. With
  // three movable pins, place 0 offers only 'Move later', place 1 both moves and place 2 only
  // 'Move earlier'.
  const place = movablePins.indexOf(entry.path);
  const actions: (AppMenuAction | false | undefined)[] = [
    {
      key: 'open',
      label: 'Open',
      iconClassName: 'bi-box-arrow-up-right',
      run: () => openApp(entry),
    },
    {
      key: 'pin',
      label: isPinned ? 'Unpin' : 'Pin',
      iconClassName: isPinned ? 'bi-pin-angle' : 'bi-pin-angle-fill',
      run: () => togglePin(entry),
    },
    place > 0 && {
      key: 'move-earlier',
      label: 'Move earlier',
      iconClassName: 'bi-arrow-left',
      run: () => movePin(movablePins, entry.path, -1),
    },
    place >= 0 &&
      place < movablePins.length - 1 && {
        key: 'move-later',
        label: 'Move later',
        iconClassName: 'bi-arrow-right',
        run: () => movePin(movablePins, entry.path, 1),
      },
    pkg &&
      updatePv && {
        key: 'update',
        label: 'Update',
        iconClassName: 'bi-arrow-repeat',
        emphasis: true,
        detail: `v${updatePv.version}${updatePv.versionTag ? ` (${updatePv.versionTag})` : ''} is ready`,
        // Passes the package, not updatePv: the version is looked up again on the press, so it can
        // differ from the one named in the detail line.
        run: () => void update(pkg),
      },
    pkg && {
      key: 'details',
      label: 'Details and versions',
      iconClassName: 'bi-box-fill',
      run: () => goToTabPath(`packages/${pkg.packageId}`),
    },
    pkg &&
      remove && {
        key: 'remove',
        label: `Remove from ${groupName}…`,
        iconClassName: 'bi-trash3',
        danger: true,
        run: remove,
      },
  ];
  // An entry whose condition failed is false or undefined here. The rest keep the order above,
  // which is the order the menu draws within its two groups.
  return actions.filter((action) => !!action);
}

export function openApp({ path }: AppCatalogEntry): void {
  const shell = window as PhoneShell;
  // Only the 'mobile-settings' path, and only in a shell that has set its theme, leaves the page's
  // own navigation. The shell then gets a JSON message if it has a channel, else a change of
  // location.
  if (path !== 'mobile-settings' || !shell.__NATIVE_THEME) goToTabPath(path);
  else if (!shell.__NATIVE_CHANNEL) window.location.href = `orvel://${path}`;
  else shell.__NATIVE_CHANNEL.postMessage(JSON.stringify({ type: 'navigate', path }));
}

export function togglePin({ path }: AppCatalogEntry): void {
  // Reads the pins again, so the press acts on the pins as they are now, not as they were when a
  // label was drawn.
  if (currentPins().includes(path)) unpinApp(path);
  else pinApp(path);
}

/** Activates the newest version as of now: the menu may have stood open while the versions changed. */
async function update(pkg: Package): Promise<void> {
  const run = async () => {
    const version = await currentPackageUpdate(pkg);
    // Does nothing when no update is left, for example because the active version has become a dev
    // build.
    if (version) await activatePackageVersion(pkg.packageId, version);
  };
  await alertingFailure('Update failed', run, 'Apps screen action failed');
}
