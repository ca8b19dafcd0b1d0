/*
 * Builds a `Connection` from a transport: the transport is wrapped in a peer socket, and an
 * address made of protocol and socket id identifies the link.
 */
import { Connection } from '../connection';
import type { Device } from '../device';
import type { BinaryPeerTransport } from '../transport';
import { getTrustLevelFn, type TrustFunction } from '../trust';
import { createBinaryPeerSocket } from './binary-peer-socket';
import type { BinaryPeerReceiveLimits } from './receive-limits';

export interface WrapBinaryPeerOptions {
  protocol?: string;
  receiveLimits?: Partial<BinaryPeerReceiveLimits>;
}

/** A connection over any transport. The side that did not initiate the link is the server. */
export function wrapBinaryPeer(
  socketId: string,
  transport: BinaryPeerTransport,
  localDevice: Device,
  isInitiator: boolean,
  { protocol = 'binary', receiveLimits }: WrapBinaryPeerOptions = {},
  getTrustLevel?: TrustFunction,
): Connection {
  const address = `${protocol}://${socketId}`;
  return new Connection(
    createBinaryPeerSocket(socketId, transport, protocol, receiveLimits),
    localDevice,
    isInitiator ? undefined : [address],
    getTrustLevel ?? getTrustLevelFn(localDevice, address),
  );
}

/**
 * Differs from `wrapBinaryPeer` only in its fixed protocol, and takes `getTrustLevel` before the
 * limits, not after them.
 */
export function wrapWrtc(
  socketId: string,
  transport: BinaryPeerTransport,
  localDevice: Device,
  isInitiator: boolean,
  getTrustLevel?: TrustFunction,
  receiveLimits?: Partial<BinaryPeerReceiveLimits>,
): Connection {
  const options = { protocol: 'wrtc', receiveLimits };
  return wrapBinaryPeer(socketId, transport, localDevice, isInitiator, options, getTrustLevel);
}
