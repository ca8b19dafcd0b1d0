import type { PayloadSender } from '../../crypto/payload';
import type { TransportType } from '../transport';
import type { RoleFrameKeys } from './frame-keys';
import type { Sender } from './paced-queue';
import type { SocketStats } from './socket-stats';

/** The call that both ends answer at once. */
export const PING_CALL = 'ping';

export type AnswerCallback = (error: unknown, result?: unknown) => void;

export interface SendOptions {
  /** The send side is armed with these keys right after the answer's last frame has left. */
  armFrameCipherAfter?: RoleFrameKeys;
}

/** Completes when the answer has been handed on, or the socket has closed. */
export type Reply = (error: unknown, result?: unknown, options?: SendOptions) => Promise<void>;
export type CallHandler = (args: unknown, reply: Reply) => void;
export type CipherDirection = 'both' | 'send' | 'receive';

/** What a connection needs of the socket below it. */
export interface PeerSocket {
  /** Names the link alike at both of its ends. */
  id?: string;
  readonly connected: boolean;
  readonly transportType: TransportType;
  readonly stats?: SocketStats;
  /** What waits here for a peer that is too slow to take it. */
  readonly unsentBytes?: number;
  /** What has left for the peer. */
  readonly bytesTaken?: number;
  readonly frameCipherArmed?: boolean;
  /** Sends a call. Answers the function that stops waiting for its answer. */
  emit(eventName: string, args: unknown, callback: AnswerCallback): () => void;
  /** One handler for each name: a second one replaces the first. */
  on(eventName: string, handler: CallHandler): void;
  removeAllListeners(eventName?: string): void;
  /** Lets unknown calls wait for a handler until the answered function is called: one end is ready first. */
  holdUnknownCalls(): () => void;
  /** Await it before the next message of the same stream: the receiver takes one at a time. */
  sendRawBytes(streamId: string, bytes: Uint8Array): Promise<void>;
  /** Begins to measure what the line takes, so that short messages soon get past long ones. */
  measureLine?(): void;
  /** Waits for the peer's turn. Await it before each step of work that the peer causes. */
  turn(): Promise<void>;
  /** Lets others have a turn. Await it between the later steps of work whose end others wait for too. */
  pause(): Promise<void>;
  onRawBytes(streamId: string, handler: (bytes: Uint8Array) => void): void;
  removeRawBytesHandler(streamId: string): void;
  armFrameCipher?(keys: RoleFrameKeys, direction?: CipherDirection): void;
  setPlaintextStreamsAllowed(isAllowed: boolean): void;
  /** What arrives is taken and decoded within the limits for that sender. */
  limitPayloadsBy(getSender: () => PayloadSender): void;
  /** Takes no more than a handshake needs until there is one. Only for the end that was called. */
  expectHandshake(): void;
  /** Tells whose time and room it takes to read what arrives. Anybody can open many links. */
  shareTimeBy(getSender: () => Sender): void;
  /** Whether it was closed because a member sent more than we can take. */
  readonly wasOverloaded?: boolean;
  onClose(listener: () => void): () => void;
  disconnect(): void;
}
