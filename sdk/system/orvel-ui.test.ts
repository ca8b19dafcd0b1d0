/*
 * Runs `OrvelUI` against two fake finders on a global `window`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OrvelUI, type OrvelUIProps } from './orvel-ui';

test('a screen is found by id, else by route, else the children show', () => {
  // Has to come before the fake window is set, since the error depends on its absence.
  assert.throws(() => OrvelUI({}), /OrvelUI can only be used in the browser/);
  Reflect.set(globalThis, 'window', {
    UILoader: ({ orvelUIId }: OrvelUIProps) => (orvelUIId === 'known' ? 'by id' : null),
    UIRouter: ({ path }: OrvelUIProps) => `at ${path}`,
  });
  assert.equal(OrvelUI({ orvelUIId: 'known', path: 'notes' }), 'by id');
  assert.equal(OrvelUI({ path: 'notes' }), 'at notes');
  // `UILoader` answers null here, so `||` falls through to the children.
  assert.equal(OrvelUI({ orvelUIId: 'unknown', children: 'nothing' }), 'nothing');
});
