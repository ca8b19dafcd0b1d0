import { MAX_ISOLATED_DEPTH } from '../sdk/package-runtime/gateways/copy-isolated-value';
import type { CodecLimits } from '../worker/codec/format';

/** The limits of what crosses to a package and back. The codec's defaults would let it save no file above 48 KB. */
export const CODEC_LIMITS: CodecLimits = {
  maxChars: 16 * 1024 * 1024,
  maxDepth: MAX_ISOLATED_DEPTH + 16,
};

export const DEFAULT_LIMITS = {
  /** How long a delivery may take, and a tool without a `timeoutMs` of its own. */
  callTimeoutMs: 30_000,
  /** How long the source may take to run, and then the start hooks. */
  startTimeoutMs: 30_000,
  /** A worker that has missed a deadline and then this one is stuck, and is ended. */
  pingTimeoutMs: 5000,
  /** How long a replaced or removed package may finish its open calls. */
  drainTimeoutMs: 5000,
  stopHooksTimeoutMs: 3000,

  /** The pauses before each restart in a row; the last one repeats. */
  restartDelaysMs: [1000, 5000, 30_000, 60_000],
  /** A worker that ran this long begins the delays anew. */
  steadyRunMs: 60_000,
  /** Packages that nobody has called yet leave the first seconds to the window. */
  backgroundStartDelayMs: 3000,
  backgroundStartsAtOnce: 4,

  maxHeapMegabytes: 256,
  /** The heap's limit does not count typed arrays. */
  maxResidentBytes: 1024 ** 3,
  /** Bounds what a worker has yet to read or answer, which waits in the host's memory. */
  maxUnreadBytes: 512 * 1024 ** 2,
  maxWaitingChanges: 1_000_000,
  maxSubscriptions: 10_000,
  /** Bounds what a worker has sent and the host has yet to handle: about 200,000 small calls or lines. */
  maxUnhandledChars: 256 * 1024 ** 2,
  /** The host keeps each variable that has been asked for, until it exits. */
  maxVariables: 10_000,
  /** The host does nothing else while it compiles a query. This holds about 25,000 ids. */
  maxQueryChars: 1024 ** 2,
  /** A query looks for each word in every row, and the host does nothing else meanwhile. */
  maxSearchedWords: 100,
};

export type IsolateLimits = Readonly<typeof DEFAULT_LIMITS>;
