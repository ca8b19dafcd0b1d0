/*
 * Starts the device listener and dialer before any network exists, then builds a singleton person,
 * device and network and announces them, which lets the pending start finish. From there it
 * follows one incoming connection, one outgoing connection, and one to a device whose identity has
 * rotated. The steps share process-wide state, namely the port variable, the announced network and
 * the anchor fetcher, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { announceNetwork, createNetwork } from '../../orvel-device/net/managers';
import { Devices } from '../../sdk/data/devices/devices';
import { Device } from '../../sdk/device-links/device';
import { setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import { identityRotatedAwayEvent } from '../../sdk/key-resolution/rotated-away';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { connectToAddress } from '../../test/support/connect-to-address';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { freePort } from '../../test/support/free-port';
import { noStoreUpkeep, openDevice } from '../../test/support/network';
import { newIdentity, openPerson, rotated } from '../../test/support/people';
import { createWsProtocolManager, setupWebsocketConnectionsClient } from './device-client';
import { setupWebsocketConnectionsServer } from './device-listener';

test('the host waits for its runtime, then is reached at the address it publishes, and dials out', async (t) => {
  captureConsole(t);
  // The port is read from the environment at the moment of use, so it must be set before the
  // listener starts.
  process.env.SOCKET_SERVER_PORT = String(await freePort());
  // Not awaited here, because it waits for the connection manager first and that is announced
  // further down; awaiting it now would hang the test.
  const listening = setupWebsocketConnectionsServer();
  setupWebsocketConnectionsClient();

  const me = await openPerson(anchored(newIdentity(), anchorAt('ann')), { isSingleton: true });
  const localDevice = new Device(me.userId, newid(), me.keys);
  const network = createNetwork({
    userContext: me.userContext,
    localDevice,
    getPeerGroupDevice: noStoreUpkeep,
  });
  const { connectionManager, networkManager } = network;
  t.after(() => connectionManager.dispose());
  networkManager.protocolManagers.push(createWsProtocolManager(connectionManager));
  announceNetwork(network);
  networkManager.start();
  await listening;
  await networkManager.review();

  const [caller, called] = [await openDevice(t, me), await openDevice(t, me)];
  const published = await Devices(me.personal).get(localDevice.deviceId);
  // The address is taken from the stored device record, so this dials what other devices are told.
  await caller.connectTo({ address: published!.reachability!.addresses[0]! });
  await eventually(() =>
    assert.ok(connectionManager.getDeviceConnection(caller.deviceId)?.verified),
  );
  assert.equal(await connectToAddress(called.address), called.deviceId);

  const successor = await openDevice(t, rotated(me));
  // From here on, anchor lookups answer with the successor's listing, which is how the old
  // identity can learn of its new key.
  setAnchorFetcher(async () => listing(successor));
  const noticedKeys: string[] = [];
  identityRotatedAwayEvent.event.subscribe((notice) => noticedKeys.push(notice.newPublicKey));
  await assert.rejects(connectToAddress(successor.address)); // for either end may refuse first
  await eventually(() => assert.equal(noticedKeys[0], successor.keys.publicKey));
});
