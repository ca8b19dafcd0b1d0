// The envelopes in which the host and a package's worker talk. The host sends "init" and gets
// "ready"; it sends "eval" once, then "invoke" and "ping" at will, and last "dispose". The worker
// sends "hostCall" and "output". Each request is answered under its id by "response" or "error".
import { type CodecLimits, DEFAULT_CODEC_LIMITS, type WireValue } from './codec/format';
import { encodeWireValue } from './codec/wire-codec';
import { normalizeWireError, type WireError } from './wire-error';

export const ISOLATION_PROTOCOL_VERSION = 1;
export const WORKER_OUTPUT_MAX_LINE_CHARS = 8192;
/** Room for the note that tells how much of a line was cut off. */
const CUT_NOTE_MAX_CHARS = 100;

/** The ids of errors that answer no request. */
export const INIT_ERROR_ID = '__worker_init';
export const UNHANDLED_ERROR_ID = '__worker_unhandled';

const v = ISOLATION_PROTOCOL_VERSION;

export type OutputStream = 'stdout' | 'stderr';

export type IsolationEnvelope = { v: typeof v } & (
  | { kind: 'init'; codecLimits?: CodecLimits }
  | { kind: 'ready' }
  | { kind: 'output'; stream: OutputStream; line: string }
  | { kind: 'eval'; id: string; source: string; filename?: string; deviceId?: string }
  | { kind: 'invoke'; id: string; member: string; args: WireValue; callerUserId?: string }
  | { kind: 'dispose'; id: string }
  | { kind: 'ping'; id: string }
  | { kind: 'hostCall'; id: string; member: string; args: WireValue; invocationId?: string }
  | { kind: 'response'; id: string; result: WireValue }
  | { kind: 'error'; id: string; error: WireError }
);

export type EnvelopeOf<Kind> = Extract<IsolationEnvelope, { kind: Kind }>;

type Message = Record<string, unknown>;

let requestCount = 0;

export function nextIsolationRequestId(prefix = 'r'): string {
  return `${prefix}${++requestCount}`;
}

const GUEST_CALL = 'guest';

/** An invocation for somebody else than the user of the device. Its id tells that also once it has ended. */
export function nextGuestCallId(): string {
  return nextIsolationRequestId(GUEST_CALL);
}

export function isGuestCall(invocationId: string): boolean {
  return invocationId.startsWith(GUEST_CALL);
}

export function errorEnvelope(id: string, thrown: unknown): IsolationEnvelope {
  return { v, kind: 'error', id, error: normalizeWireError(thrown) };
}

/** A fresh envelope with only the fields of its kind, its values checked and copied. */
export function parseIsolationMessage(
  message: unknown,
  limits = DEFAULT_CODEC_LIMITS,
): Exclude<IsolationEnvelope, { kind: 'init' | 'output' }> {
  if (!isMessage(message)) throw new Error('Isolation envelope must be a plain object');
  if (message.v !== v) {
    throw new Error(`Unsupported isolation protocol version: ${String(message.v)}`);
  }
  const { kind } = message;
  if (typeof kind !== 'string') throw new Error('Isolation envelope missing kind');
  const copyOf = (value: unknown) => encodeWireValue(value ?? null, limits);
  switch (kind) {
    case 'ready':
      return { v, kind };
    case 'eval': {
      const [id, source] = idAnd(message, 'source');
      const filename = optionalText(message, 'filename');
      return { v, kind, id, source, ...filename, ...optionalText(message, 'deviceId') };
    }
    case 'invoke':
    case 'hostCall': {
      const [id, member] = idAnd(message, 'member');
      const origin = optionalText(message, kind === 'invoke' ? 'callerUserId' : 'invocationId');
      return { v, kind, id, member, args: copyOf(message.args), ...origin };
    }
    case 'dispose':
    case 'ping':
      return { v, kind, id: idOf(message) };
    case 'response':
      return { v, kind, id: idOf(message), result: copyOf(message.result) };
    case 'error':
      return { v, kind, id: idOf(message), error: normalizeWireError(message.error ?? 'unknown') };
    default:
      throw new Error(`Unknown isolation envelope kind: ${kind}`);
  }
}

/** Reads a worker's first message, and answers the limits that it is to use. */
export function parseBrowserInit(message: unknown): CodecLimits {
  if (!isMessage(message) || message.v !== v || message.kind !== 'init') {
    throw new Error('Expected browser worker init');
  }
  const limits = message.codecLimits ?? DEFAULT_CODEC_LIMITS;
  if (isMessage(limits) && isLimit(limits.maxChars) && isLimit(limits.maxDepth)) {
    return { maxChars: limits.maxChars, maxDepth: limits.maxDepth };
  }
  throw new Error('Invalid worker codec limits');
}

export function isBrowserOutput(message: unknown): message is EnvelopeOf<'output'> {
  return (
    isMessage(message) &&
    message.kind === 'output' &&
    message.v === v &&
    (message.stream === 'stdout' || message.stream === 'stderr') &&
    typeof message.line === 'string' &&
    message.line.length <= WORKER_OUTPUT_MAX_LINE_CHARS + CUT_NOTE_MAX_CHARS
  );
}

export function cutOutputLine(line: string): string {
  const cutCount = line.length - WORKER_OUTPUT_MAX_LINE_CHARS;
  if (cutCount <= 0) return line;
  return `${line.slice(0, WORKER_OUTPUT_MAX_LINE_CHARS)}… (${cutCount} more characters)`;
}

function isMessage(value: unknown): value is Message {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function isLimit(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
}

function idOf({ id, kind }: Message): string {
  if (typeof id === 'string') return id;
  throw new Error(`${kind} envelope requires string id`);
}

function idAnd(message: Message, key: string): [id: string, text: string] {
  const { id, [key]: text } = message;
  if (typeof id === 'string' && typeof text === 'string') return [id, text];
  throw new Error(`${message.kind} envelope requires string id and ${key}`);
}

function optionalText(message: Message, key: string): Record<string, string> | undefined {
  const text = message[key];
  if (text === undefined) return undefined;
  if (typeof text === 'string') return { [key]: text };
  throw new Error(`${message.kind} ${key} must be a string when present`);
}
