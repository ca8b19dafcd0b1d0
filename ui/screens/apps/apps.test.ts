/*
 * Checks the pins, the placing of the menu and the plan of providers without rendering anything.
 * The tests on stored pins share the state of the pinned-apps module, so their order matters: the
 * first has to change pins before the store has loaded, and the echo test goes on from the list
 * left behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ContractNeed, PackageToAdd } from '../../../sdk/contracts/system/packages-shape';
import { waitForVariableWrites } from '../../../sdk/data/settings/pending-writes';
import { groupUserVar } from '../../../sdk/data/settings/persistent-var';
import { sleep } from '../../../sdk/util/timers';
import { openPerson } from '../../../test/support/people';
import {
  currentPins,
  movePin,
  type Pins,
  pinApp,
  pinnedAppsReady,
  pinsFromRecents,
  unpinApp,
} from './pinned-apps';
import { placeMenu } from './place-menu';
import { providersToAdd } from './waiting/providers-to-add';

await openPerson('Ada', { isSingleton: true });
const stored = groupUserVar<Pins>('pinnedApps');

test('recent routes give at most four pins, each an app that exists', () => {
  // Package routes need three segments: package-nav/p1 gives no pin, while Package-Nav/P1/notes/7
  // is lowercased and cut to package-nav/p1/notes. The later route to the same app falls to the
  // Set, and the bare slash has no segment at all.
  const routes = `threads/1 package-nav/p1 Package-Nav/P1/notes/7 contacts search?q=a
    package-nav/p1/notes / settings console-logs`.split(/\s+/);
  assert.deepEqual(pinsFromRecents(routes), [
    'package-nav/p1/notes',
    'identity',
    'search',
    'settings',
  ]);
});

test('the first change builds on the recent apps, and a hidden pin keeps its place', async () => {
  const recents = groupUserVar<string[]>('recentlyUsedApps');
  await recents.ensureLoaded();
  recents(['a', 'gone']);
  // Each call waits for the same load and is applied after it in call order, on top of the recent
  // apps. The second 'b' finds itself pinned and changes nothing.
  for (const path of ['b', 'c', 'b', 'd']) pinApp(path); // before the store has loaded
  await pinnedAppsReady();
  unpinApp('d');
  assert.deepEqual(stored(), ['a', 'gone', 'b', 'c']);

  // The list leaves out 'gone', as if the group lacked that app. A step past either end finds no
  // neighbour in it and does nothing.
  const shown = ['a', 'b', 'c'];
  movePin(shown, 'a', -1);
  movePin(shown, 'c', 1);
  assert.deepEqual(stored(), ['a', 'gone', 'b', 'c']);
  // The shown apps become b, c, a and fill the places of shown pins in that order, so 'gone' stays
  // second.
  movePin(shown, 'a', 2);
  assert.deepEqual(stored(), ['b', 'gone', 'c', 'a']);
  await waitForVariableWrites();
});

test('a late echo never undoes a newer change, but the same list counts half a minute later', async (t) => {
  pinApp('first');
  const earlier = [...currentPins()];
  pinApp('second');
  await waitForVariableWrites();
  // Acts as a late report of the first write. It matches a remembered write younger than 30
  // seconds, so the window keeps its newer list.
  stored([...earlier]);
  assert.equal(currentPins().at(-1), 'second');
  // The newer list is stored again from a setTimeout, so the timers need a turn before the store
  // is checked.
  await sleep(5);
  assert.deepEqual(stored(), [...earlier, 'second']);
  await waitForVariableWrites();

  // Ages the remembered writes to at least 30,000 ms, where they no longer count as echoes. The
  // same list is now taken as a change from elsewhere.
  const laterMs = Date.now() + 30_000;
  t.mock.method(Date, 'now', () => laterMs);
  stored([...earlier]);
  assert.deepEqual(currentPins(), earlier);
  await waitForVariableWrites();
});

test('the menu lies beside its tile where there is room, and inside the window', () => {
  const tileAt = (left: number, top = 50) => ({ rect: { left, right: left + 80, top } });
  // Each row holds the anchor, the window's width and the expected left and top. First row: the
  // tile ends at 180, and a gap of 6 gives 186, within the limit of 1000 - 240 - 8 = 752. Second
  // row: 986 is past that limit, so the menu goes left to 900 - 240 - 6 = 654, and its top is held
  // at 600 - 200 - 8 = 392.
  for (const [anchor, width, left, top] of [
    [tileAt(100), 1000, 186, 50],
    [tileAt(900, 590), 1000, 654, 392],
    [tileAt(100), 390, 100, 50],
    [tileAt(200), 390, 142, 50],
    [tileAt(20), 200, 8, 50],
    [{ x: 990, y: 2 }, 1000, 752, 8],
  ] as const) {
    const position = placeMenu(anchor, { width: 240, height: 200 }, { width, height: 600 });
    assert.deepEqual(position, { left, top }, JSON.stringify(anchor));
  }
});

test('a plan adds each provider once, before what needs it, and names what nobody has', () => {
  const offer = (name: string, more?: Partial<PackageToAdd>): PackageToAdd => ({
    packageId: name,
    name,
    appNavs: [],
    sourceDataContextId: '',
    sourceName: '',
    ...more,
  });
  const need = (name: string, ...toAdd: PackageToAdd[]): ContractNeed => ({
    contractId: name,
    version: 1,
    name,
    installed: [],
    toAdd,
  });
  const maps = offer('maps', { missing: [need('Storage', offer('disk'))] });
  // Maps is to skip the offer marked as a cycle and take the next one, not atlas. Both trips and
  // maps want disk, which may appear only once. Camera has just an offer that cannot run here, so
  // it is unmet, while Mail has an installed provider and counts as neither, even though that one
  // is disabled.
  const missing = [
    need('Maps', offer('loop', { cycle: true }), maps, offer('atlas')),
    need('Storage', offer('disk')),
    need('Camera', offer('phone', { unsupportedHere: true })),
    { ...need('Mail'), installed: [{ packageId: 'm', name: 'm', status: 'disabled' as const }] },
  ];
  const { add, unmet } = providersToAdd(offer('trips', { missing }));
  assert.deepEqual([add.map(({ name }) => name), unmet], [['disk', 'maps', 'trips'], ['Camera']]);
});
