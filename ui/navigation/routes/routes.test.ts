/*
 * Checks the route helpers through tables of cases: canonical forms, the reading of identity
 * routes, matching, and the order in which routes are kept. Where a test loops over a table, it
 * gives the case as the assertion's message, so a failure names the row that broke. Only the last
 * test writes to the shared registry. The test of a failing route hands `findRoute` a list of its
 * own and so does not depend on what is registered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { canonicalizeRoute } from './canonical-route';
import { identityActivityFilterPath, parseIdentityLocation } from './identity-routes';
import { type IOrvelUIRoute, isRouteMatch, type UIRouteRequest } from './match-route';
import { findRoute, getOrvelUIRoutes, registerOrvelUIRoute } from './registry';

test('every way to write a route has one canonical form, which stays as it is', () => {
  // Keys are routes as they may be written, values their canonical forms. Section words lose their
  // case while ids keep it: `IDENTITY/People/SHARE/more` ends as `identity/people/share`, but
  // `AbC` stays in `identity/groups/AbC`.
  const formsByRoute = {
    '?only=query': '',
    ' /#/Packages//Abc/ ': 'Packages//Abc',
    'tools?q=a b&': 'tools?q=a+b',
    identity: 'identity/activity',
    'identity/nothing/accept': 'identity/activity',
    'IDENTITY/People/SHARE/more': 'identity/people/share',
    'identity/groups/AbC': 'identity/groups/AbC',
    'identity/account/x': 'identity/account',
    '#/contacts/AbC/': 'identity/people/AbC',
    'invites/Accept': 'identity/activity/accept',
    'devices?action=pair&code=7': 'identity/devices/pair?code=7',
    'devices/one?action=pair': 'identity/devices/one?action=pair',
    constructor: 'constructor',
  };
  for (const [route, form] of Object.entries(formsByRoute)) {
    // The form is canonicalized as well, because restored tabs compare their path with its
    // canonical form to see whether they are out of date. A form that changed again would be
    // rewritten at each start.
    assert.deepEqual([canonicalizeRoute(route), canonicalizeRoute(form)], [form, form], route);
  }
});

test('an identity route is read into its section, ids and flags', () => {
  // Built by the helper and read back below, so that the writer and the reader of the filter
  // cannot drift apart.
  const filtered = identityActivityFilterPath('group', 'g1');
  for (const [route, expected] of [
    ['identity/groups/new', { section: 'groups', creatingGroup: true }],
    ['groups/g1', { section: 'groups', groupId: 'g1' }],
    ['identity/people/invite', { section: 'people', peopleAction: 'invite' }],
    ['identity/people/pair', { section: 'people' }],
    ['contacts/SHARE', { section: 'people', personId: 'SHARE' }],
    ['devices/pair', { section: 'devices', pairing: true }],
    ['identity?type=other&groupId=', { section: 'activity' }],
    [filtered, { section: 'activity', type: 'group', groupId: 'g1' }],
  ] as const) {
    const { pathname: _, activityFilter, ...location } = parseIdentityLocation(route)!;
    // Flags that are false and ids that are empty or absent fall away, so a row lists only what
    // its route sets. `identity?type=other&groupId=` must therefore leave nothing but the section.
    const set = [...Object.entries(location), ...Object.entries(activityFilter)].filter(
      ([, value]) => value,
    );
    assert.deepEqual(Object.fromEntries(set), expected, route);
  }
  // Beginning with the word is not enough: it has to be the whole first segment.
  assert.equal(parseIdentityLocation('identity-card'), undefined);
});

test('a route matches by its kinds, path pattern, schema and own test', () => {
  // A plain path matches as a prefix, so `note` also takes `notebook/1`, whereas a pattern between
  // slashes is a regular expression with optional flags. `/(/` is no valid expression and is
  // compared as plain text instead of throwing.
  const cases: [Partial<IOrvelUIRoute>, UIRouteRequest, boolean][] = [
    [{ uiCategory: 'screen', uiSubcategory: 'list' }, { uiCategory: 'screen' }, true],
    [{}, { uiCategory: 'field' }, false],
    [{ uiEditMode: '*' }, { uiEditMode: 'edit', uiCategory: '*' }, true],
    [{ path: 'note' }, { path: 'notebook/1' }, true],
    [{ path: 'note' }, {}, false],
    [{ path: '/^a/\\d+$/i' }, { path: 'A/12' }, true],
    [{ path: '/^a/\\d+$/' }, { path: 'a/12/b' }, false],
    [{ path: '/(/' }, { path: '/(/more' }, true],
    [{ propsSchema: z.object({ id: z.string() }) }, { props: { id: 1 } }, false],
    [{ isMatch: ({ id }, { path }) => id === path }, { path: 'a', props: { id: 'a' } }, true],
  ];
  for (const [route, request, expected] of cases) {
    const isMatch = isRouteMatch(
      { packageId: '', orvelUIId: '', ...route },
      request,
      request.props ?? {},
    );
    assert.equal(isMatch, expected, JSON.stringify([route, request]));
  }
});

// The failing route stands first, so the search has to get past it to reach the sound one.
test('a route that throws and names no path is passed over, so other screens still open', (context) => {
  context.mock.method(console, 'warn', () => {});
  const sound = { packageId: '', orvelUIId: 'sound' };
  const failing = { packageId: '', orvelUIId: 'failing', isMatch: () => assert.fail('broken') };
  assert.equal(findRoute({ path: 'packages' }, {}, [failing, sound]), sound);
});

test('routes are kept by priority and then by age, one for each view', () => {
  // The second `a` replaces the first and counts as the youngest. Before it the order is high, a,
  // b, low; after it `a` stands behind `b`, whose priority of 0 equals its own missing one.
  for (const [orvelUIId, priority] of [['a'], ['low', -1], ['b', 0], ['high', 2], ['a']] as const) {
    registerOrvelUIRoute({ packageId: '', orvelUIId, priority });
  }
  // Reverses a copy. If the getter handed out the registry's own list, the order asserted next
  // would be upside down.
  getOrvelUIRoutes().reverse();
  assert.deepEqual(
    getOrvelUIRoutes().map(({ orvelUIId }) => orvelUIId),
    ['high', 'b', 'a', 'low'],
  );
});
