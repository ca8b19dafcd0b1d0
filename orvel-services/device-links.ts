import type { Socket } from 'socket.io';
import { errorToCallFailure } from '../sdk/device-links/call-failure';
import { Connection, normalizeAddress } from '../sdk/device-links/connection';
import type { Device } from '../sdk/device-links/device';
import type { Reply } from '../sdk/device-links/wire/peer-socket';
import {
  FRAME_EVENT,
  wrapSocketIOAsBinaryPeer,
} from '../sdk/device-links/wire/socket-io-transport';
import type { DeviceAddress, UserAddress } from '../sdk/services/addresses';
import type { ServiceCall } from '../sdk/services/service-call';
import { createServiceSocket } from '../sdk/services/service-socket';
import { Refusal } from '../sdk/util/errors';
import { rateLimit } from './rate-limit';
import type { Settings } from './settings';
import { hangUp, type Sockets } from './sockets';

/** A connected device. It has proved that it holds the key; the two ids are only its word. */
export interface Caller extends Readonly<DeviceAddress> {
  /** The key for limits by address. */
  readonly address: string;
  /** Whether the device meant to reach this service. Another listener can pass on a link that was meant for it. */
  readonly isForUs: boolean;
  /** Calls the device in turn. Fails when it gives no sound answer in time. */
  call<Request, Answer>(call: ServiceCall<Request, Answer>, request: Request): Promise<Answer>;
}

type Handler = (request: unknown, caller: Caller) => unknown;

interface Link {
  readonly socket: Socket;
  readonly connection: Connection;
  caller?: Caller;
}

const HANDSHAKE_TIMEOUT_MS = 15_000;
// On a slow line, a device needs seconds to open the relayed link that it is asked for.
const CALL_TIMEOUT_MS = 10_000;
const MAX_UNREAD_BYTES = 2 * 1024 * 1024;

/** Runs the server's half of the device handshake for every socket, and answers the calls after it. */
export class DeviceLinks {
  readonly #sockets: Sockets;
  readonly #device: Device;
  readonly #ownAddress: string;
  readonly #handlersByName = new Map<string, Handler>();
  readonly #callersByUser = new Map<string, Map<string, Caller>>();
  readonly #limitCalls = rateLimit(20_000, 'minute');

  constructor(sockets: Sockets, device: Device, { origin }: Settings) {
    this.#sockets = sockets;
    this.#device = device;
    this.#ownAddress = normalizeAddress(origin.replace(/^http/, 'ws'));
    sockets.namespace('/').on('connection', (socket) => this.#accept(socket));
  }

  /** The handler gets a parsed request, and throws a `Refusal` to say no. */
  answer<Request, Answer>(
    { name, request }: ServiceCall<Request, Answer>,
    handler: (request: Request, caller: Caller) => NoInfer<Answer> | Promise<NoInfer<Answer>>,
  ): void {
    this.#handlersByName.set(name, (unparsed, caller) => {
      const parsed = request.safeParse(unparsed);
      if (!parsed.success) throw new Refusal(`The request of ${name} is malformed or too large`);
      return handler(parsed.data, caller);
    });
  }

  find(device: DeviceAddress): Caller | undefined {
    return this.#callersByUser.get(userKeyOf(device))?.get(device.deviceId);
  }

  devicesOf(user: UserAddress): Caller[] {
    return [...(this.#callersByUser.get(userKeyOf(user))?.values() ?? [])];
  }

  #accept(socket: Socket): void {
    const peerSocket = createServiceSocket(socket.id, wrapSocketIOAsBinaryPeer(socket));
    const connection = new Connection(peerSocket, this.#device, [socket.id, this.#ownAddress]);
    const link: Link = { socket, connection };
    connection.timeoutMs = CALL_TIMEOUT_MS;
    // Calls are answered on the socket itself: the connection would log every refusal.
    for (const [name, handler] of this.#handlersByName) {
      peerSocket.on(name, (args, reply) => void this.#dispatch(link, name, handler, args, reply));
    }

    const deadline = setTimeout(() => hangUp(socket), HANDSHAKE_TIMEOUT_MS);
    peerSocket.onClose(() => clearTimeout(deadline));
    // Frames are counted against the stranger's allowance; nothing else may come, or pile up.
    socket.onAny((event, frame) => {
      if (event !== FRAME_EVENT || !(frame instanceof Uint8Array) || isBehind(link)) hangUp(socket);
    });
    // A socket gets one handshake, which is the costly part.
    connection.onEnded(() => hangUp(socket));
    connection.onHandshakeObserved = (stage) => {
      // The device hangs up once it has read why. Were we first, it would read nothing.
      if (stage === 'failed') return connection.removeAllListeners();
      clearTimeout(deadline);
      link.caller ??= this.#callerOf(link);
      // A call before the handshake's answer has left would go out unsealed.
      setImmediate(() => this.#enrol(link));
    };
  }

  #callerOf(link: Link): Caller {
    const { socket, connection } = link;
    const { userId, publicKey, deviceId } = connection.remoteDeviceInfo;
    return {
      userId,
      publicKey,
      deviceId,
      address: this.#sockets.addressOf(socket),
      isForUs: connection.connectionAddress === this.#ownAddress,
      async call({ name, answer }, request) {
        if (isBehind(link)) throw new Error('The device does not read');
        return answer.parse(await connection.emit(name, request));
      },
    };
  }

  /**
   * Notes the link as the one on which to call the device: the one before may have died without a word. A link that the
   * device meant for another service, and that somebody passes on, takes no other's place.
   */
  #enrol({ socket, caller }: Link): void {
    if (!caller || !socket.connected) return;
    if (!caller.isForUs && this.find(caller)?.isForUs) return;
    const callers = this.#callersByUser.get(userKeyOf(caller)) ?? new Map<string, Caller>();
    this.#callersByUser.set(userKeyOf(caller), callers.set(caller.deviceId, caller));
    socket.once('disconnect', () => this.#forget(caller));
  }

  #forget(caller: Caller): void {
    if (this.find(caller) !== caller) return;
    const callers = this.#callersByUser.get(userKeyOf(caller))!;
    callers.delete(caller.deviceId);
    if (callers.size === 0) this.#callersByUser.delete(userKeyOf(caller));
  }

  async #dispatch(link: Link, name: string, handler: Handler, args: unknown, reply: Reply) {
    const { caller, socket } = link;
    try {
      if (!caller) throw new Refusal(`Finish the handshake before calling ${name}`);
      await this.#limitCalls(caller.address);
      if (!socket.connected) return;
      const answer = await handler(Array.isArray(args) ? args[0] : undefined, caller);
      if (isBehind(link)) hangUp(socket);
      else void reply(undefined, answer);
    } catch (error) {
      if (!(error instanceof Refusal)) console.error(`Could not answer ${name}:`, error);
      void reply(errorToCallFailure(error instanceof Refusal ? error : 'The service failed'));
    }
  }
}

function isBehind({ connection }: Link): boolean {
  return (connection.socket.unsentBytes ?? 0) > MAX_UNREAD_BYTES;
}

function userKeyOf({ userId, publicKey }: UserAddress): string {
  return `${userId}:${publicKey}`;
}
