// The user's pins in the active group. The host reports each stored list back later, perhaps after
// a newer change was made here, so the window keeps its own list and knows its own echoes.
import { useEffect, useMemo } from 'react';
import { groupUserVar } from '../../../sdk/data/settings/persistent-var';
import { observable } from '../../../sdk/events/observable';
import { deepEqual } from '../../../sdk/util/deep-equal';
import { useObservable } from '../../base/hooks/use-observable';
import { canonicalizeRoute, isRemovedAppRoute } from '../../navigation/routes/canonical-route';
import { parseRoute } from '../../navigation/routes/parse-route';

/** The paths of apps, as the catalog has them. */
export type Pins = readonly string[];

const MAX_PINS_FROM_RECENTS = 4;
const MAX_OWN_WRITES = 20;
const ECHO_WINDOW_MS = 30_000;

const pinnedApps = groupUserVar<Pins>('pinnedApps');
const recentlyUsedApps = groupUserVar<string[]>('recentlyUsedApps');
const chosenPins = observable<Pins | undefined>(undefined);
const isLoaded = observable(false);
let ownWrites: { pins: Pins; atMs: number }[] = [];
let loading: Promise<void> | undefined;

export function usePinnedApps(): { pins: Pins; loaded: boolean } {
  useEffect(() => void pinnedAppsReady(), []);
  const [loaded] = useObservable(isLoaded);
  const [chosen] = useObservable(chosenPins);
  const [recents] = useObservable(recentlyUsedApps);
  const pins = useMemo(
    () => (loaded ? (chosen ?? pinsFromRecents(recents)) : []),
    [loaded, chosen, recents],
  );
  return { pins, loaded };
}

export function pinnedAppsReady(): Promise<void> {
  loading ??= load();
  return loading;
}

/** Until the user first changes them, the pins are the apps last used. */
export function currentPins(): Pins {
  return chosenPins() ?? pinsFromRecents(recentlyUsedApps());
}

export function pinApp(path: string): void {
  change((pins) => (pins.includes(path) ? undefined : [...pins, path]));
}

export function unpinApp(path: string): void {
  change((pins) => (pins.includes(path) ? pins.filter((pin) => pin !== path) : undefined));
}

export function reorderPins(shown: Pins, reordered: Pins): void {
  change((pins) => withShownReordered(pins, shown, reordered));
}

export function movePin(shown: Pins, path: string, step: number): void {
  const from = shown.indexOf(path);
  if (from < 0 || shown[from + step] === undefined) return;
  reorderPins(shown, shown.toSpliced(from, 1).toSpliced(from + step, 0, path));
}

/** The pin of an app that the group lacks keeps its place, for the day the app comes back. */
export function withShownReordered(pins: Pins, shown: Pins, reordered: Pins): Pins {
  const queue = [...reordered];
  return pins.map((pin) => (shown.includes(pin) ? (queue.shift() ?? pin) : pin));
}

export function pinsFromRecents(routes: readonly string[] = []): Pins {
  const paths = new Set(routes.flatMap((route) => appPathOfRecent(route) ?? []));
  return [...paths].slice(0, MAX_PINS_FROM_RECENTS);
}

export function appPathOfRecent(recent: string): string | undefined {
  const route = canonicalizeRoute(recent);
  if (isRemovedAppRoute(route)) return undefined;
  const segments = parseRoute(route).pathname.toLowerCase().split('/').filter(Boolean);
  if (segments[0] !== 'package-nav') return segments[0];
  return segments.length >= 3 ? segments.slice(0, 3).join('/') : undefined;
}

/** Reads the stored pins. After a failed read the apps show all the same, and the pins follow when they can. */
async function load(): Promise<void> {
  await Promise.allSettled([pinnedApps.ensureLoaded(), recentlyUsedApps.ensureLoaded()]);
  chosenPins(pinnedApps());
  isLoaded(true);
  pinnedApps.subscribe(follow);
}

function change(apply: (pins: Pins) => Pins | undefined): void {
  if (!isLoaded()) {
    void pinnedAppsReady().then(() => change(apply));
    return;
  }
  const pins = apply(currentPins());
  if (!pins) return;
  chosenPins(pins);
  ownWrites = [...ownWrites, { pins, atMs: Date.now() }].slice(-MAX_OWN_WRITES);
  pinnedApps(pins);
}

function follow(reported: Pins | undefined): void {
  if (deepEqual(reported, chosenPins())) return;
  const isEcho = ownWrites.some(
    ({ pins, atMs }) => Date.now() - atMs < ECHO_WINDOW_MS && deepEqual(pins, reported),
  );
  if (isEcho) setTimeout(storeAgain);
  else chosenPins(reported);
}

function storeAgain(): void {
  const pins = chosenPins();
  if (pins && !deepEqual(pins, pinnedApps())) pinnedApps(pins);
}
