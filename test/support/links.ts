import { installHostCodecs } from '../../orvel-device/native/codecs';
import { Device } from '../../sdk/device-links/device';
import type { BinaryPeerTransport, TransportEvents } from '../../sdk/device-links/transport';
import type { TrustFunction } from '../../sdk/device-links/trust';
import { wrapBinaryPeer } from '../../sdk/device-links/wire/wrap-binary-peer';
import { TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';

installHostCodecs();

/** One end of a link within the process. It keeps what it sent, and can be made to look full. */
export class MemoryTransport implements BinaryPeerTransport {
  readonly sent: Uint8Array[] = [];
  peer: MemoryTransport | undefined;
  bufferedAmount = 0;
  isDestroyed = false;
  readonly #listeners: { [Event in keyof TransportEvents]: Listeners<TransportEvents[Event]> } = {
    data: new Listeners('data'),
    close: new Listeners('close'),
    drain: new Listeners('drain'),
  };

  on<Event extends keyof TransportEvents>(
    event: Event,
    handler: (...args: TransportEvents[Event]) => void,
  ): void {
    this.#listeners[event].add(handler);
  }

  fire<Event extends keyof TransportEvents>(event: Event, ...args: TransportEvents[Event]): void {
    this.#listeners[event].notify(...args);
  }

  send(message: Uint8Array): void {
    this.sent.push(message);
    setImmediate(() => this.peer?.fire('data', message));
  }

  getBufferedAmount(): number {
    return this.bufferedAmount;
  }

  destroy(): void {
    this.isDestroyed = true;
    setImmediate(() => this.peer?.fire('close'));
  }
}

export function transportPair(): [MemoryTransport, MemoryTransport] {
  const left = new MemoryTransport();
  const right = new MemoryTransport();
  left.peer = right;
  right.peer = left;
  return [left, right];
}

const trustEveryone: TrustFunction = async () => TrustLevel.Known;

export interface ConnectionPairOptions {
  clientDevice?: Device;
  serverDevice?: Device;
  clientTrust?: TrustFunction;
  serverTrust?: TrustFunction;
  protocol?: string;
}

/** Both ends of a connection within the process, before the handshake. */
export function connectionPair({
  clientDevice = new Device(),
  serverDevice = new Device(),
  clientTrust = trustEveryone,
  serverTrust = trustEveryone,
  protocol = 'ws',
}: ConnectionPairOptions = {}) {
  const [clientWire, serverWire] = transportPair();
  const id = newid();
  return {
    client: wrapBinaryPeer(id, clientWire, clientDevice, true, { protocol }, clientTrust),
    server: wrapBinaryPeer(id, serverWire, serverDevice, false, { protocol }, serverTrust),
    clientWire,
    serverWire,
    address: `${protocol}://${id}`,
  };
}
