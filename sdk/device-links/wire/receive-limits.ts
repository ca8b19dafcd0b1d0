export interface BinaryPeerReceiveLimits {
  readonly maxRpcMessageBytes: number;
  readonly maxStreamMessageBytes: number;
  /** The sum of the declared sizes of all messages that are still arriving. */
  readonly maxInFlightReassemblyBytes: number;
  readonly maxConcurrentReassemblies: number;
  /** The longest wait between two frames of a message. */
  readonly reassemblyTimeoutMs: number;
}

const MIB = 1024 * 1024;

export const DEFAULT_BINARY_PEER_RECEIVE_LIMITS: BinaryPeerReceiveLimits = Object.freeze({
  maxRpcMessageBytes: 256 * MIB,
  maxStreamMessageBytes: 256 * MIB,
  maxInFlightReassemblyBytes: 512 * MIB,
  maxConcurrentReassemblies: 64,
  reassemblyTimeoutMs: 30_000,
});

/** All that a socket takes from a stranger in its life, with room for a member's first call. */
export const STRANGER_ALLOWANCE = Object.freeze({ bytes: 8 * MIB, messages: 1000 });

/** Several times what a device sends until it has proved who it is. */
export const HANDSHAKE_BYTES = 16 * 1024;

export function resolveReceiveLimits(
  overrides: Partial<BinaryPeerReceiveLimits> = {},
): BinaryPeerReceiveLimits {
  const limits = { ...DEFAULT_BINARY_PEER_RECEIVE_LIMITS, ...overrides };
  for (const [name, value] of Object.entries(limits)) {
    if (!Number.isSafeInteger(value) || value <= 0) {
      throw new Error(`Invalid binary peer receive limit ${name}: ${value}`);
    }
  }
  return limits;
}
