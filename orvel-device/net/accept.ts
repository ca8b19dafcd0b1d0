import type { Connection } from '../../sdk/device-links/connection';
import type { ConnectionManager } from './connection-manager';

export interface AcceptOptions {
  address: string;
  /** Whose connection it is, as far as that is proven: one who opens many pushes out only their own. */
  source: string;
  /** The way it takes, as the metrics name it: "relay", say. */
  path: string;
  /** Opens the transport and gives the server's side of a connection over it. */
  open(): Promise<Connection>;
}

/**
 * The other half of `dial`: takes a set-up slot, opens a connection, and hands it to the manager
 * once its client has shaken hands. Completes as soon as the transport is open.
 */
export async function acceptConnection(
  manager: ConnectionManager,
  { address, source, path, open }: AcceptOptions,
): Promise<void> {
  let connection: Connection | undefined;
  let isCancelled = false;
  const releaseSlot = manager.transportSetups.incoming(() => {
    isCancelled = true;
    connection?.closeLocal();
  }, source);
  try {
    connection = await open();
    if (isCancelled || manager.onDisposed()) throw new Error('The set-up was cancelled');
  } catch (error) {
    releaseSlot();
    connection?.closeLocal();
    throw error;
  }
  connection.socket.onClose(releaseSlot);
  awaitHandshake(manager, connection, { address, source, path }, releaseSlot);
}

/** Goes through the handshake on the server's side. The connection holds a set-up slot already. */
export function awaitHandshake(
  manager: ConnectionManager,
  connection: Connection,
  { address, source, path }: Omit<AcceptOptions, 'open'>,
  releaseSlot: () => void,
): void {
  const { meshMetrics } = manager;
  manager.expectConnection(connection, source);
  connection.socket.expectHandshake();
  const attempt = meshMetrics.begin({ direction: 'incoming', reason: 'incoming', path, address });
  meshMetrics.stage(attempt, 'started');
  meshMetrics.bind(connection, attempt);

  let leaveAdmission: (() => void) | undefined;
  const observeForMetrics = connection.onHandshakeObserved;
  connection.onHandshakeObserved = (stage, error) => {
    observeForMetrics?.(stage, error);
    if (stage === 'authenticated') {
      const isOwn = connection.remoteDeviceInfo.publicKey === manager.localDevice.publicKey;
      if (!isOwn) leaveAdmission ??= enterAdmission(manager, connection, source);
      return;
    }
    releaseSlot();
    // The connection is closed, since nothing bounds its socket without a slot. The refusal leaves first.
    setImmediate(() => void connection.close());
  };
  connection.onHandshakeComplete = ({ deviceId }) => {
    manager
      .addConnection(connection)
      .catch((error) => console.error(`Could not add the connection to ${deviceId}:`, error))
      .finally(() => {
        releaseSlot();
        leaveAdmission?.();
      });
  };
}

/** Takes a slot for a connection that has proved a key, and may send much more until that is looked up. */
function enterAdmission(
  manager: ConnectionManager,
  connection: Connection,
  source: string,
): () => void {
  const leave = manager.admissions.incoming(() => connection.closeLocal(), source);
  connection.socket.onClose(leave);
  return leave;
}
