/*
 * Checks that registerRoutesOf keeps the routes of the load that was asked for last, whichever
 * file arrives first. A host transport made for the test serves the bundles, and a gate holds the
 * older one back until the newer has registered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseContractCall } from '../../../sdk/contracts/call';
import { registerHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import { textToBytes } from '../../../sdk/crypto/utf8';
import { newid } from '../../../sdk/util/ids';
import { gate } from '../../../test/support/gate';
import { packageVersionRow } from '../../../test/support/package-rows';
import { openPerson } from '../../../test/support/people';
import { getOrvelUIRoutes } from '../routes/registry';
import { registerRoutesOf } from './routes-bundles';

test('the routes of an older version that come late do not take the place of the newer ones', async (t) => {
  const { personal: dataContext } = await openPerson('Ada', { isSingleton: true });
  const packageId = newid();
  const arrival = gate();
  const withdraw = registerHostContractTransport({
    on: () => () => {},
    async emit(_channel, call) {
      const { fileId } = Object(parseContractCall(call).args[0]);
      if (fileId === '1.0.0') await arrival.opened;
      // The path repeats the file id, so the registered paths tell which bundle they came from.
      const route = { packageId, orvelUIId: newid(), uiCategory: 'screen', path: fileId };
      const bytes = textToBytes(`exportRoutes({ routes: [${JSON.stringify(route)}] })`);
      return { bytes, fileSize: bytes.length };
    },
  });
  t.after(withdraw);

  function load(fileId: string): Promise<void> {
    const pv = { ...packageVersionRow({ packageId, routesBundleFileId: fileId }), signature: '' };
    return registerRoutesOf({ packageId, name: 'Notes' }, { pv, dataContext });
  }
  const paths = () => getOrvelUIRoutes().map(({ path }) => path);
  // Not awaited, yet it takes its load number at once, before 1.1.0 takes a higher one.
  const late = load('1.0.0');
  await load('1.1.0');
  assert.deepEqual(paths(), ['1.1.0']);
  // Now 1.0.0 lands last, meets the higher number stored for 1.1.0, and returns before it
  // registers or drops a route.
  arrival.open();
  await late;
  assert.deepEqual(paths(), ['1.1.0']);
});
