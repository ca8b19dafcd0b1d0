/*
 * Builds a complete network device inside the test process. `openDevice` opens a person and their
 * stores, creates the managers around them, starts a listener, and only then adds the WebSocket
 * protocol, which needs the listener's address. The returned object joins the person's own members
 * with these parts, so one device can be passed to another's `connectTo` or `linkTo`.
 */
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import type { LanDiscoveryOptions } from '../../orvel-device/net/lan-discovery';
import { createNetwork } from '../../orvel-device/net/managers';
import { WebSocketConnectionClient } from '../../orvel-device/net/web-socket-client';
import { WebSocketProtocolManager } from '../../orvel-device/net/web-socket-protocol-manager';
import { Device } from '../../sdk/device-links/device';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import { newid } from '../../sdk/util/ids';
import { listenForDevices } from '../../server/connections/device-listener';
import { type Identity, openPerson } from './people';

// Imports are evaluated before this line, so code that reads the variable when called sees it, but
// not code that reads it while loading.
process.env.ORVEL_LOOPBACK_ONLY = 'true';

export interface TestDeviceOptions {
  deviceId?: string;
  /** An address of 127.0.0.0/8. */
  host?: string;
  port?: number;
  maxConnections?: number;
  lan?: LanDiscoveryOptions;
  cloudServerAddresses?: [] | [string];
}

export type TestDevice = Awaited<ReturnType<typeof openDevice>>;

/**
 * A device with its own stores, managers and loopback listener, until the test ends. It dials
 * nobody by itself before `networkManager.start()`.
 */
export async function openDevice(
  t: TestContext,
  who: string | Identity,
  options: TestDeviceOptions = {},
) {
  const { deviceId = newid(), host = '127.0.0.1', port = 0, cloudServerAddresses = [] } = options;
  const person = await openPerson(who, { storeId: newid() });
  const { userContext } = person;
  const localDevice = new Device(person.userId, deviceId, person.keys, {
    userName: person.user.name,
  });
  const { connectionManager, networkManager } = createNetwork({
    userContext,
    localDevice,
    maxConnections: options.maxConnections,
    getPeerGroupDevice: noStoreUpkeep,
  });
  // Registered before the listener is opened, so the manager is disposed of even when a later step
  // throws.
  t.after(() => connectionManager.dispose());

  const getTrustLevel = getTrustLevelFn(localDevice, undefined, userContext);
  const listener = await listenForDevices(connectionManager, { host, port, getTrustLevel });
  // With port 0 the system picks a free port, so the real one can be read only after listening.
  const address = `http://${host}:${(listener.address() as AddressInfo).port}`;
  // The protocol manager's callback returns this same array: change its contents in place, because
  // assigning a new array to the result has no effect. `address` stays what `connectTo` dials.
  const advertised = [address];
  const client = new WebSocketConnectionClient({
    getServerAddresses: async () => [address],
    cloudServerAddresses,
    lan: options.lan,
  });
  networkManager.protocolManagers.push(
    new WebSocketProtocolManager(connectionManager, client, () => advertised),
  );

  return {
    ...person,
    deviceId,
    localDevice,
    connectionManager,
    networkManager,
    client,
    listener,
    address,
    /** What it tells others; change it to make the device "move". */
    advertised,
    connectTo: (other: { address: string }) =>
      client.connect(connectionManager, other.address, { reason: 'test' }),
    linkTo: (other: { deviceId: string }) => connectionManager.getLink(other.deviceId),
  };
}

export function noStoreUpkeep(): never {
  throw new Error('A test device has no store upkeep');
}
