import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Connection } from '../../sdk/device-links/connection';
import { withTimeout } from '../../sdk/util/timers';
import type { ConnectionManager } from './connection-manager';
import type { DeviceLink } from './device-link';
import { SETUP_TIMEOUT_MS } from './transport-setups';

export interface DialOptions {
  /** Becomes the connection's address. */
  address: string;
  /** The way it takes, as the metrics name it: "websocket", say. */
  path: string;
  reason: string;
  /** The device that has to answer. Left out, any is welcome. */
  wanted?: Pick<DeviceInfo, 'deviceId' | 'userId'>;
  /** The key that it has to show. Left out, one that has replaced its key is welcome. */
  wantedKey?: string;
  /** Opens the transport and gives the client's side of a connection over it. */
  open(): Promise<Connection>;
  /** Told who lives at the address, even when the dial goes no further. */
  onIdentified?(device: DeviceInfo): void;
}

/** Opens a connection, shakes hands with the device that was meant, and hands it to the manager. Answers its link. */
export async function dial(manager: ConnectionManager, options: DialOptions): Promise<DeviceLink> {
  const { address, path, reason, wanted, wantedKey } = options;
  const metrics = manager.meshMetrics;
  const attempt = metrics.begin({
    direction: 'outgoing',
    reason,
    path,
    address,
    deviceId: wanted?.deviceId,
  });
  let connection: Connection | undefined;
  let existing: DeviceLink | undefined;
  try {
    const opened = await options.open();
    connection = opened;
    metrics.stage(attempt, 'started');
    metrics.bind(opened, attempt);
    manager.expectConnection(opened, wanted?.userId ?? address);

    // Looks who answers, before we show who we are: the device would else take this link and drop a good one for it.
    const vetServer = (server: DeviceInfo) => {
      options.onIdentified?.(server);
      assertMeant(server, wanted, manager.localDevice.deviceId);
      if (wantedKey && server.publicKey !== wantedKey) throw new Error('Another key answered');
      const link = manager.getLinkTo(server);
      if (!link?.isOpen || !link.isOwnedAs(server)) return;
      if (!link.hasPathAsGoodAs(opened.socket.transportType)) return;
      existing = link;
      metrics.settle(attempt, 'abandoned');
      throw new Error('Already connected');
    };
    await withTimeout(
      opened.doHandshake(address, vetServer),
      SETUP_TIMEOUT_MS,
      'Handshake timed out',
    );
    const link = await manager.addConnection(opened);
    if (!link) throw new Error(`Connection to ${address} was not kept`);
    metrics.settle(attempt, 'connected');
    return link;
  } catch (error) {
    metrics.settle(attempt, 'failed', error);
    connection?.closeLocal();
    if (existing) return existing;
    throw error;
  }
}

function assertMeant(server: DeviceInfo, wanted: DialOptions['wanted'], ownDeviceId: string): void {
  if (server.deviceId === ownDeviceId) throw new Error('This device answered itself');
  if (wanted && (server.deviceId !== wanted.deviceId || server.userId !== wanted.userId)) {
    throw new Error(`Device ${server.deviceId} answered in place of ${wanted.deviceId}`);
  }
}
