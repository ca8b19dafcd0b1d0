import { Connection } from '../../sdk/device-links/connection';
import { getTrustLevelFn, type TrustFunction } from '../../sdk/device-links/trust';
import { type DeviceAddress, toDeviceAddress } from '../../sdk/services/addresses';
import { RELAY_TICKET_CALL, relayTicketSchema } from '../../sdk/services/calls';
import { TrustLevel } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { acceptConnection } from '../net/accept';
import type { ConnectionManager } from '../net/connection-manager';
import { dial } from '../net/dial';
import type { ProtocolManager } from '../net/protocol-manager';
import type { KnownDevice } from '../net/store-directory';
import { openRelaySocket, toRelayAddress } from './relay-socket';

const JOIN_TOPIC = 'relay.join';

/** Reaches a device through the cloud service, when no direct way works. Opens a socket only for acquaintances. */
export class RelayProtocolManager implements ProtocolManager {
  readonly protocolName = 'relay';

  readonly #connections: ConnectionManager;
  readonly #stopAnswering: () => void;

  constructor(connectionManager: ConnectionManager) {
    this.#connections = connectionManager;
    this.#stopAnswering = connectionManager.carriedMessages.handle(
      JOIN_TOPIC,
      (ticket, sender) => this.#join(relayTicketSchema.parse(ticket), sender).catch(() => false),
      { isOpenToAcquaintances: true },
    );
  }

  async connect(device: KnownDevice, reason: string): Promise<void> {
    const connections = this.#connections;
    const cloud = connections.cloudServer.current;
    if (!cloud || connections.getLinkTo(device)) return;
    const ticket = await cloud.call(RELAY_TICKET_CALL, toDeviceAddress(device));
    if (!ticket || !(await connections.carriedMessages.ask(device, JOIN_TOPIC, ticket))) return;

    const address = toRelayAddress(cloud.serverUrl);
    const { localDevice, userContext } = connections;
    const trust = getTrustLevelFn(localDevice, address, userContext);
    const open = async () =>
      new Connection(await openRelaySocket(cloud.serverUrl, ticket), localDevice, undefined, trust);
    // The service could answer itself, and would read our names in what we send next.
    const wantedKey = device.publicKey;
    const options = { address, path: 'relay', reason, wanted: device, wantedKey, open };
    // Two devices often dial each other at once, and one link goes. The metrics keep the reason.
    await dial(connections, options).catch(() => {});
  }

  dispose(): void {
    this.#stopAnswering();
  }

  /** Answers whether our end is open, and waits for the sender's handshake. */
  async #join(ticket: string, sender: DeviceAddress): Promise<boolean> {
    const connections = this.#connections;
    const cloud = connections.cloudServer.current;
    if (!cloud) return false;
    const address = toRelayAddress(cloud.serverUrl);
    const { localDevice, userContext } = connections;
    const rate = getTrustLevelFn(localDevice, address, userContext);
    // The service chooses who is at the other end, and could bring a stranger.
    const trustSender: TrustFunction = async (remote) =>
      deepEqual(toDeviceAddress(remote), toDeviceAddress(sender))
        ? rate(remote)
        : TrustLevel.Untrusted;
    const open = async () => {
      const socket = await openRelaySocket(cloud.serverUrl, ticket);
      const connection = new Connection(socket, localDevice, [address], trustSender);
      // The one answer that the service can read. The names follow in the boxed record.
      connection.on('requestDeviceInfo', () => localDevice.withoutNames().getDeviceInfo());
      return connection;
    };
    await acceptConnection(connections, {
      address,
      source: sender.publicKey,
      path: 'relay',
      open,
    });
    return true;
  }
}
