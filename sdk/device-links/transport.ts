export interface TransportEvents {
  /** One whole message. */
  data: [message: Uint8Array];
  close: [];
  drain: [];
}

/** Delivers every message whole, once and in order: the frame cipher's counters rely on it. */
export interface BinaryPeerTransport {
  on<Event extends keyof TransportEvents>(
    event: Event,
    handler: (...args: TransportEvents[Event]) => void,
  ): void;
  send(message: Uint8Array): void;
  destroy(): void;
  /** Bytes handed to `send` and not yet written out. */
  getBufferedAmount?(): number;
}

export type TransportType = 'ws' | 'wt' | 'wrtc' | 'unknown';

export interface TransportProfile {
  readonly transportType: TransportType;
  /** The largest frame on the wire, with what sealing adds. */
  readonly maxFramePayload: number;
  readonly highWaterMark: number;
  readonly lowWaterMark: number;
  readonly yieldBetweenChunks: boolean;
}

const KIB = 1024;
const SMALL_FRAMES = {
  maxFramePayload: 64 * KIB,
  highWaterMark: 128 * KIB,
  lowWaterMark: 32 * KIB,
  yieldBetweenChunks: true,
};
const LARGE_FRAMES = {
  maxFramePayload: 512 * KIB,
  highWaterMark: 4096 * KIB,
  lowWaterMark: 2048 * KIB,
  yieldBetweenChunks: false,
};

export function transportProfile(protocol: string): TransportProfile {
  if (protocol === 'wrtc' || protocol === 'wt') return { ...SMALL_FRAMES, transportType: protocol };
  return { ...LARGE_FRAMES, transportType: protocol === 'ws' ? 'ws' : 'unknown' };
}
