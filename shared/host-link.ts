import { io, type Socket, NodeWebSocket as WebSocketTransport } from 'socket.io-client';
import { registerHostContractTransport } from '../sdk/contracts/host-client/host-transport';
import type { IContractTransport } from '../sdk/contracts/types';
import { notifyClientConnected } from '../sdk/events/events';
import { notifyClientDisconnected, notifyHostRestarted } from '../sdk/events/host-registrations';
import { observable, type Subscribable } from '../sdk/events/observable';
import { rpcClientCalls, rpcServerCalls } from '../sdk/events/rpc';
import { errorMessage } from '../sdk/util/errors';
import { LOOPBACK_ADDRESS, WEBSOCKET_LIMITS } from './loopback-wire';
import { TAKES_ATTACHMENTS } from './socket-attachments';
import {
  answerRemoteCalls,
  bindRemoteCalls,
  failOpenCalls,
  isErrorAnswer,
  sendCall,
} from './socket-calls';
import { socketIoContractTransport } from './socket-contract-transport';

export interface HostLinkOptions {
  port: number;
  /** Asked for every connection: a host that has started anew has a new token. */
  getToken(): string | Promise<string>;
  /** Gets each connection's transport. By default this process reaches the host's contracts over it. */
  registerTransport?(transport: IContractTransport): () => void;
  /** Hears of every attempt that fails, with "unauthorized" for a refused token. */
  onConnectError?(error: Error): void;
}

const RETRY_AFTER_REFUSAL_MS = 1000;

/**
 * Dials the host by its address. The socket is told "localhost", as it closes every other connection when the computer
 * loses its network, and all calls with it. In the window's bundle, the library puts the browser's own kind in the place
 * of Node's.
 */
class LoopbackTransport extends WebSocketTransport {
  override createSocket(
    uri: string,
    ...rest: [string | string[] | undefined, Record<string, unknown>]
  ) {
    return super.createSocket(uri.replace('//localhost:', `//${LOOPBACK_ADDRESS}:`), ...rest);
  }
}

/** A client's one road to the host. It reconnects by itself: new calls wait, and calls in flight fail. */
export class HostLink {
  readonly #connected = observable(false);
  readonly connected: Subscribable<boolean> = this.#connected;
  readonly #options: HostLinkOptions;
  readonly #socket: Socket;
  #presentedToken: string | undefined;
  #admittedToken: string | undefined;
  #unregisterTransport: (() => void) | undefined;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: HostLinkOptions) {
    this.#options = options;
    this.#socket = io(`ws://localhost:${options.port}`, {
      ...WEBSOCKET_LIMITS,
      transports: [LoopbackTransport],
      forceNew: true,
      // An attempt on this machine costs next to nothing, and the window stands still meanwhile.
      reconnectionDelay: 100,
      reconnectionDelayMax: 1000,
      auth: (present) =>
        void this.#fetchToken().then((token) => present({ token, ...TAKES_ATTACHMENTS })),
    });
    this.#socket.on('connect', () => this.#handleConnection());
    this.#socket.on('disconnect', () => this.#handleDisconnection());
    this.#socket.on('connect_error', (error) => this.#handleConnectError(error));
    answerRemoteCalls(this.#socket, rpcClientCalls);
  }

  dispose(): void {
    clearTimeout(this.#retryTimer);
    this.#socket.disconnect();
    failOpenCalls(this.#socket);
  }

  async #fetchToken(): Promise<string | undefined> {
    try {
      this.#presentedToken = await this.#options.getToken();
    } catch (error) {
      console.error('Failed to get the client token:', error);
      this.#presentedToken = undefined;
    }
    return this.#presentedToken;
  }

  #handleConnection(): void {
    if (this.#presentedToken !== this.#admittedToken) notifyHostRestarted();
    this.#admittedToken = this.#presentedToken;
    const { registerTransport = registerHostContractTransport } = this.#options;
    this.#unregisterTransport = registerTransport(socketIoContractTransport(this.#socket));
    bindRemoteCalls(rpcServerCalls, (name, args) => this.#callHost(name, args));
    this.#connected(true);
    notifyClientConnected();
  }

  #handleDisconnection(): void {
    notifyClientDisconnected();
    this.#unregisterTransport?.();
    this.#unregisterTransport = undefined;
    this.#connected(false);
  }

  #handleConnectError(error: Error): void {
    // The library gives up after a refusal, but a restarted host may show its new token a moment later.
    if (!this.#socket.active && this.#admittedToken !== undefined) {
      this.#retryTimer = setTimeout(() => this.#socket.connect(), RETRY_AFTER_REFUSAL_MS);
    }
    this.#options.onConnectError?.(error);
  }

  /** Fails with a bare text, not an error object: screens show it as it is. */
  async #callHost(name: string, args: unknown[]): Promise<unknown> {
    let answer: unknown;
    try {
      answer = await sendCall(this.#socket, name, args);
    } catch (error) {
      throw errorMessage(error);
    }
    if (isErrorAnswer(answer)) throw answer.error;
    return answer;
  }
}
