/*
 * Drives navigation from a written route to the tabs, the stored route and the group that result.
 * The tests share one person, one package with an app and the module-wide tabs, which are reset to
 * the launcher before each test. Changes to the active group or the registered routes are not
 * reset, so the test that makes them stands last.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { newid } from '../../sdk/util/ids';
import { packageRow } from '../../test/support/package-rows';
import { openPerson } from '../../test/support/people';
import { allPackages } from './apps/all-packages';
import { appMatchesQuery, buildAppCatalog } from './apps/app-catalog';
import { inviteTokenFromUrl } from './invite-capture';
import { mainContentPath, queryParam } from './main-content-path';
import { goToTabPath, navigateTo } from './navigate';
import { openInGroup, resumeGroupNavigation } from './open-in-group';
import { registerOrvelUIRoute } from './routes/registry';
import { restoreNavigationState } from './tabs/restore-tabs';
import { launcherApp, type Tab } from './tabs/tab';
import { closeCurrentTab, setSingleTabMode } from './tabs/tab-actions';
import { _mainContentPath, activeTabId, activeTabs } from './tabs/tab-state';

// Some routes below belong to no app on purpose, and `determineAppFromPath` warns of each.
mock.method(console, 'warn', () => {});
const { userContext } = await openPerson('Ada', { isSingleton: true });
await activeTabs.loadingPromise;

/**
 * Capitals, a space and a slash in one path show that all of it becomes the single word
 * `my-notes-list` in a route.
 */
const appNavs = [{ name: 'Notes', navigationPath: 'My Notes/List', iconClassName: '' }];
const notes = {
  ...packageRow({ name: 'Paper', description: 'Keeps words' }),
  signature: '',
  appNavs,
};
const NOTES = `package-nav/${notes.packageId}/my-notes-list`;
allPackages([notes]);

// One journey turns single-tab mode on, so it has to be turned off again before the next test.
beforeEach(() => {
  setSingleTabMode(false);
  activeTabs([launcherApp]);
  activeTabId(launcherApp.tabId);
});

/** Every tab but the launcher as "title route", the active one with a star. */
function describeTabs(tabs = activeTabs(), activeId = activeTabId()): string[] {
  return tabs
    .filter((tab) => tab !== launcherApp && tab.path)
    .map(({ tabId, title, path }) => `${title} ${path}${tabId === activeId ? ' *' : ''}`);
}

/**
 * Answers a function, so that the step runs in its turn and not while the table is built.
 */
const go = (route: string) => () => goToTabPath(route);
const single = () => setSingleTabMode(true);

/**
 * Each row holds a name, the steps and the tabs expected after the last step. A string goes to
 * `navigateTo`, where '' shows the launcher, and a function is simply called. `Tools/1` finds the
 * tab of `tools` because owners are compared in lower case, though the route keeps its capital.
 * For the route that only begins alike, the character after the 13 of `my-notes-list` is "s" and
 * not "/", so the app does not own it.
 */
const journeys: [string, (string | (() => void))[], string[]][] = [
  [
    'an app has one tab',
    ['tools', 'packages', 'Tools/1'],
    ['Tools Tools/1 *', 'Packages packages'],
  ],
  [
    'going to an app keeps its section',
    ['devices', '', go('identity')],
    ['Identity identity/devices *'],
  ],
  ['navigating to an app does not', ['devices', '', 'identity'], ['Identity identity/activity *']],
  ['a query is never lost', ['tools/1', go('tools?q=2')], ['Tools tools?q=2 *']],
  ['a route of no app takes a built-in tab', ['tools', 'odd'], ['Tools odd *']],
  ["but not a package's", [NOTES, 'odd'], [`Notes ${NOTES}`, 'New Tab odd *']],
  ["a package's app owns the routes below it", [NOTES, '', `${NOTES}/7`], [`Notes ${NOTES}/7 *`]],
  ['but none that only begins alike', [`${NOTES}s`], [`New Tab ${NOTES}s *`]],
  [
    'closing goes right',
    ['tools', 'search', 'packages', 'search', closeCurrentTab],
    ['Tools tools', 'Packages packages *'],
  ],
  ['in single-tab mode an app replaces the last', [single, 'tools', 'search'], ['Search search *']],
];
for (const [name, steps, expected] of journeys) {
  test(`tabs: ${name}`, () => {
    for (const step of steps) typeof step === 'string' ? navigateTo(step) : step();
    assert.deepEqual(describeTabs(), expected);
    // The starred tab must also hold the window's route, or the tabs and `mainContentPath` would
    // disagree.
    assert.ok(expected.some((tab) => tab.endsWith(` ${mainContentPath()} *`)));
  });
}

test('stored tabs lose removed apps and all identity tabs but one', () => {
  // The id equals the stored path, so the cases below can name the active tab by its path.
  const tab = (path: string): Tab => ({ tabId: path, packageId: 'old', path, title: 'Old' });
  const stored = ['threads/1', 'groups', 'channels', 'contacts', 'identity/account'].map(tab);
  // The identity tab that stays keeps its place in the row: after `channels` when `contacts` was
  // active, before it when `threads/1` was.
  for (const [storedId, expected] of [
    ['contacts', ['Old channels', 'Identity identity/people *']],
    ['threads/1', ['Identity identity/groups *', 'Old channels']],
  ] as const) {
    const { tabs, activeId } = restoreNavigationState(stored, storedId);
    assert.deepEqual(describeTabs(tabs, activeId), expected);
  }
  // When no stored tab survives, the launcher is added and made active, whatever id was stored.
  assert.deepEqual(restoreNavigationState([tab('workflows')], 'x'), {
    tabs: [launcherApp],
    activeId: 'launcher',
  });
});

test('query parameters are read, set and removed', () => {
  mainContentPath('tools?a=0&a=1&b=2');
  // The last of the repeated values counts, since a map is built from the pairs. The calls run in
  // order, so `c` is still undefined when first read.
  assert.deepEqual(
    [queryParam('a'), queryParam('c'), queryParam('c', 'x y')],
    ['1', undefined, 'x y'],
  );
  // Both values of `a` are gone, and the space in `c` is written as a plus sign.
  queryParam('a', '');
  assert.equal(mainContentPath(), 'tools?b=2&c=x+y');
});

test("the route is stored, but another device's route does not move this window", async () => {
  mainContentPath('tools');
  await waitForVariableWrites();
  assert.equal(_mainContentPath(), 'tools');
  // Writing the stored variable directly plays the part of another device.
  _mainContentPath('packages');
  assert.equal(mainContentPath(), 'tools');
  // The stored route is `packages` already, but the window still has to move, as the write is
  // compared with its own route.
  mainContentPath('packages');
  assert.deepEqual(describeTabs(), ['Tools tools', 'Packages packages *']);
});

test('the catalog lists enabled packages first, and searches only theirs by package', () => {
  const catalog = buildAppCatalog([notes, { ...notes, disabled: true }]);
  const found = (query: string) =>
    catalog.filter((entry) => appMatchesQuery(entry, query)).map(({ path }) => path);
  // Eleven system apps and one enabled package app make 12; the disabled copy is left out. The
  // empty icon name is replaced by a default.
  assert.deepEqual([catalog.length, catalog[0]?.iconClassName], [12, 'bi-box-seam']);
  // The query is trimmed and its case ignored. "words" stands in the package's description, while
  // "core system" stands only in that of the system package, which is not searched.
  assert.deepEqual([' NET ', 'words', 'core system'].map(found), [['network-viewer'], [NOTES], []]);
});

test('only an invite link gives a token', () => {
  const token = 'An-invite_token01';
  for (const link of [
    'orvel://i#',
    'orvel://i/#',
    'https://a.example/i/#',
    'file:///page#invite=',
  ]) {
    // The token ends before `&x`.
    assert.equal(inviteTokenFromUrl(`${link}${token}&x`), token, link);
    assert.equal(inviteTokenFromUrl(`${link}short`), undefined, link);
  }
  // These fail for want of a link, a longer word than `i`, a deeper path, a wrong scheme and a
  // second `#`.
  for (const link of [
    '',
    'orvel://it#',
    'https://a.example/x/i#',
    'file:///i#',
    'page#x#invite=',
  ]) {
    assert.equal(inviteTokenFromUrl(link + token), undefined, link);
  }
});

test('a route opens in its group: at once where it can, else after a switch', async (context) => {
  const stored = new Map<string, string>();
  // A map stands in for the browser's storage, so that its size shows whether a pending navigation
  // is left behind.
  const sessionStorage = {
    getItem: (key: string) => stored.get(key),
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  };
  Object.assign(globalThis, { window: { sessionStorage } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const { dataContextId: groupId } = userContext.getDataContext(newid());
  registerOrvelUIRoute({
    packageId: '',
    orvelUIId: 'any',
    uiCategory: 'screen',
    path: 'search',
    opensAnyGroup: true,
  });
  const state = () => [mainContentPath(), userContext.currentlyActiveGroupId()];

  // The screen opens any group, yet a group that the user is not in is refused.
  assert.equal(await openInGroup('search', newid()), false);
  await openInGroup('tools', userContext.userId);
  assert.deepEqual(state(), ['tools', userContext.userId]);
  // The given group replaces the `groupId=x` of the route, and the active group stays as it was.
  await openInGroup('search?groupId=x&q=1', groupId);
  assert.deepEqual(state(), [`search?groupId=${groupId}&q=1`, userContext.userId]);

  await openInGroup('tools/1', groupId);
  await resumeGroupNavigation();
  assert.deepEqual([...state(), stored.size], ['tools/1', groupId, 0]);
  // An identity route for the user's own id opens without a switch, so the group stays active.
  await openInGroup('identity/activity', userContext.userId);
  assert.deepEqual(state(), ['identity/activity', groupId]);
  await openInGroup('tools/1', groupId);

  // The switch is undone before the resume, so the pending route is for the wrong store: it is
  // dropped, and `tools/1` stays.
  await openInGroup('tools/2', userContext.userId);
  userContext.currentlyActiveGroupId(groupId);
  await resumeGroupNavigation();
  assert.deepEqual([...state(), stored.size], ['tools/1', groupId, 0]);
});
