import { createRequire } from 'node:module';

export interface UdpAddress {
  host: string;
  port: number;
}

/** The state of one connection. It has no socket and no timer: the caller supplies both. */
export interface QuicConnection {
  recv(packet: Uint8Array, path: { from: UdpAddress; to: UdpAddress }): number;
  send(into: Uint8Array): [length: number, path: { to: UdpAddress }] | null;
  timeout(): number | null;
  onTimeout(): void;
  isEstablished(): boolean;
  isDraining(): boolean;
  isClosed(): boolean;
  readable(): Iterable<number>;
  streamRecv(streamId: number, into: Uint8Array): [length: number, isEnd: boolean] | null;
  /** Answers how many bytes flow control let it take. */
  streamSend(streamId: number, bytes: Uint8Array, isEnd: boolean): number | null;
  close(isApplication: boolean, code: number, reason: Uint8Array): void;
}

export interface QuicConfig {
  setApplicationProtos(protocols: string[]): void;
  setMaxIdleTimeout(timeoutMs: number): void;
  setMaxSendUdpPayloadSize(byteCount: number): void;
  setInitialMaxData(byteCount: number): void;
  setInitialMaxStreamDataBidiRemote(byteCount: number): void;
  setInitialMaxStreamDataUni(byteCount: number): void;
  setInitialMaxStreamsBidi(count: number): void;
  setInitialMaxStreamsUni(count: number): void;
  enableDgram(isEnabled: boolean, receiveQueueLength: number, sendQueueLength: number): void;
}

/** The part of the native binding that we use. It comes without types. */
export interface Quic {
  MAX_CONN_ID_LEN: number;
  MIN_CLIENT_INITIAL_LEN: number;
  Type: { Initial: number };
  versionIsSupported(version: number): boolean;
  Header: {
    fromSlice(
      packet: Uint8Array,
      idLength: number,
    ): { ty: number; version: number; dcid: Uint8Array };
  };
  Config: {
    withBoringSslCtx(
      verifiesPeer: false,
      allowsFailure: false,
      authorities: null,
      keys: Uint8Array[],
      certificates: Uint8Array[],
      signatureAlgorithms: null,
    ): QuicConfig;
  };
  Connection: {
    accept(
      id: Uint8Array,
      originalId: null,
      to: UdpAddress,
      from: UdpAddress,
      config: QuicConfig,
    ): QuicConnection;
  };
}

/** The binding is an optional dependency, and not there on every platform. */
export function loadQuic(): Quic {
  const name = `@matrixai/quic-${process.platform}-${process.arch}`;
  try {
    return createRequire(__filename)(name);
  } catch {
    throw new Error(`the QUIC binding ${name} is not installed`);
  }
}
