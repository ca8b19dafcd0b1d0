/*
 * Opens a socket to a host and puts a bare `Connection` on it, with no connection manager between.
 * No handshake is started here: the test calls `shakeHands` before its first `ask`, after it, or
 * not at all.
 */
import type { TestContext } from 'node:test';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { openWebSocket } from '../../orvel-device/net/web-socket';
import { Connection } from '../../sdk/device-links/connection';
import { Device } from '../../sdk/device-links/device';
import { errorMessage } from '../../sdk/util/errors';
import { newid } from '../../sdk/util/ids';
import type { PeerSetup } from './peer-commands';

installHostCodecs();

/**
 * A device that follows no rules: it makes whatever calls the test likes, and notes those it gets.
 * `address` is where a host listens for devices.
 */
export async function dialByHand(
  t: Pick<TestContext, 'after'>,
  address: string,
  { userId, keys }: Pick<PeerSetup, 'userId' | 'keys'>,
  deviceId = newid(),
) {
  const url = address.replace('http:', 'ws:');
  const device = new Device(userId, deviceId, keys, { userName: 'Mallory' });
  const socket = await openWebSocket(url, 60_000);
  const connection = new Connection(socket, device);
  t.after(() => connection.closeLocal());
  const heard: string[] = [];
  for (const name of ['ping', 'sync.stores', 'sync.changed', 'sync.list', 'net.info']) {
    // Each of these calls gets the same answer, an empty list of stores, whatever was asked.
    connection.on(name, () => {
      heard.push(name);
      return { stores: [] };
    });
  }
  // A failure resolves to its error text, so a test can compare it like any answer and needs no
  // catch.
  const ask = (name: string, request: unknown) =>
    connection.emit(name, request).catch(errorMessage);
  return { device, connection, heard, ask, shakeHands: () => connection.doHandshake(url) };
}
