/*
 * Checks the route with which a window starts when only the stored one is known.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { page } from '../../test/support/dom';
import { openPerson } from '../../test/support/people';
import { initializeHashNavigation } from './hash-navigation';
import { mainContentPath } from './main-content-path';
import { IDENTITY_PAIR_PATH } from './routes/identity-routes';
import { _mainContentPath, activeTabs } from './tabs/tab-state';

test('a new device opens where the other one stands, but not on the form that has let it in', async () => {
  await openPerson('Ada', { isSingleton: true });
  await activeTabs.loadingPromise;
  _mainContentPath(IDENTITY_PAIR_PATH);
  // With no fragment and no route of its own, the window falls back to the stored route, where the
  // pairing form gives way to the device list.
  initializeHashNavigation();
  assert.deepEqual(
    [mainContentPath(), page.location.hash],
    ['identity/devices', '#identity/devices'],
  );
});
