import { base64ToBytes, bytesToBase64 } from './base64';
import { bytesToBuffer, isBuffer } from './buffer';
import { cutOutsideText } from './outside-text';
import { platform } from './platform';
import { assertLittleRepetition } from './repetition-check';

// Other devices and existing stores hold these texts: none of them may ever change.
const NAN = '__NAN';
const INFINITY = '__INFINITY';
const UNDEFINED = '__UNDEFINED';
const REGEXP = '__REGEXP ';
const DATE = '__DATE ';
const ERROR = '__ERROR ';
const BUFFER = '__BUFFER ';
const BYTES = '__UINT8ARRAY ';
const FUNCTION = '__FUNCTION ';
const HTML = '__HTML ';
const WINDOW = '__WINDOW';
const DOLLAR = '__DOLLAR_';
const REFERENCE = '__duplicate_ref_';
const OBJECT_MARKER = '__this_ref';
const LIST_MARKER = '__this_ref:';
/** Goes before a text that would be read as one of the above, such as a note that begins with "__ERROR handling__". */
const TEXT = '__TEXT ';
const MISTAKABLE =
  /^__(?:NAN$|INFINITY$|UNDEFINED$|(?:REGEXP|DATE|ERROR|BUFFER|UINT8ARRAY) |duplicate_ref_|this_ref:|TEXT __)/;

const UNDERSCORE_CODE = 0x5f;
const DOLLAR_CODE = 0x24;
const MAX_DANGLING_WARNINGS = 100;
const MAX_SHALLOW_LENGTH = 2000;
const MAX_PLAIN_DEPTH = 500;

/** The most that a value with shared parts may unfold to: a few KB of them could fill any memory. */
const MAX_REPEATED_SIZE = 32_000_000;

/** The length of all regular expressions in one value: a megabyte of `\p{L}` would take half a minute. */
const MAX_REGEXP_LENGTH = 1000;
const UNICODE_PROPERTY = /(?<!\\)(?:\\\\)*\\p/i;

type Members = Record<string, unknown>;
type Container = Members | unknown[];

/** Maps dates, bytes, absent values, shared references and the like onto a plain JSON value. */
export function toJSON(value: unknown): unknown {
  if (typeof value === 'string') return writeText(value);
  return isObjectLike(value) ? new Writer().write(value) : value;
}

/** `toJSON` for binary encoders, which carry bytes better than base64 does. */
export function toJSONKeepingBytes(
  value: unknown,
  keepsBytes: (bytes: Uint8Array) => boolean = () => true,
): unknown {
  if (typeof value === 'string') return writeText(value);
  return isObjectLike(value) ? new Writer({ keepsBytes }).write(value) : value;
}

/** `toJSON` for signatures, which cover every text as it is. */
export function toJSONKeepingTexts(value: unknown): unknown {
  return isObjectLike(value) ? new Writer({ keepsTexts: true }).write(value) : value;
}

/**
 * Rebuilds what `toJSON` converted. Nothing checks `Value`: parse outside input by a schema. Fails for a value that
 * unfolds too far. `readBinary` turns what a binary transport delivers for bytes into a byte array.
 */
export function fromJSON<Value = unknown>(
  converted: unknown,
  readBinary?: (value: object) => Uint8Array | undefined,
): Value {
  return readWhole(new Reader({ readBinary }), converted);
}

function readWhole<Value>(reader: Reader, converted: unknown): Value {
  const value = reader.read(converted);
  if (reader.hasReferences) {
    assertLittleRepetition(value, { maxRepeatedSize: MAX_REPEATED_SIZE, allowsCycles: true });
  }
  reader.warnOfDanglingReferences();
  return value as Value;
}

export function toJSONString(value: unknown): string {
  return JSON.stringify(isPlainJSON(value) ? value : toJSON(value));
}

export function fromJSONString<Value = unknown>(text: string): Value {
  // A text without a tag has nothing to rebuild. A long one is read all the same, to find one nested too deeply.
  const isPlain =
    text.length <= MAX_SHALLOW_LENGTH && !text.includes('"__') && !text.includes('\\u005');
  const value = JSON.parse(text);
  return isPlain ? value : readWhole(new Reader({ mayAlter: true }), value);
}

export function isObject(value: unknown): value is Record<string, unknown> {
  return isObjectLike(value) && !Array.isArray(value) && !(value instanceof Date);
}

function isObjectLike(value: unknown): value is Members {
  return typeof value === 'object' && value !== null;
}

interface FirstOccurrence {
  readonly number: number;
  readonly copy: Container;
  reference: string | undefined;
}

/** Whether `toJSON` would give an equal value. Most are, and a copy of a large one takes far longer. */
function isPlainJSON(value: unknown, containers = new Set<object>(), depth = 0): boolean {
  if (typeof value === 'string') return !isTagged(value);
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value === 'boolean' || value === null) return true;
  // `toJSON` fails for one that is nested too deeply to be read back.
  if (!isObjectLike(value) || depth > MAX_PLAIN_DEPTH) return false;
  if (containers.size === containers.add(value).size) return false;
  if (Array.isArray(value)) {
    for (const element of value) if (!isPlainJSON(element, containers, depth + 1)) return false;
    return true;
  }
  if (Object.getPrototypeOf(value) !== Object.prototype) return false;
  for (const key of Object.keys(value)) {
    if (key.charCodeAt(0) === DOLLAR_CODE || key === '__proto__') return false;
    if (!isPlainJSON(value[key], containers, depth + 1)) return false;
  }
  return true;
}

class Writer {
  readonly #keepsBytes: (bytes: Uint8Array) => boolean;
  readonly #keepsTexts: boolean;
  readonly #occurrencesByContainer = new Map<object, FirstOccurrence>();

  constructor({
    keepsBytes = () => false,
    keepsTexts = false,
  }: {
    keepsBytes?(bytes: Uint8Array): boolean;
    keepsTexts?: boolean;
  } = {}) {
    this.#keepsBytes = keepsBytes;
    this.#keepsTexts = keepsTexts;
  }

  write(value: unknown): unknown {
    if (typeof value === 'string') return this.#keepsTexts ? value : writeText(value);
    if (isObjectLike(value)) return this.#writeObjectLike(value);
    if (value === undefined) return UNDEFINED;
    if (value === Infinity) return INFINITY;
    if (Number.isNaN(value)) return NAN;
    if (typeof value === 'function' && platform.window) return FUNCTION + value;
    return value;
  }

  #writeObjectLike(value: Members): unknown {
    if (!Array.isArray(value) && Object.getPrototypeOf(value) !== Object.prototype) {
      const special = this.#writeSpecial(value);
      if (special !== undefined) return special;
    }
    const first = this.#occurrencesByContainer.get(value);
    if (first) return first.reference ?? mark(first);
    return Array.isArray(value) ? this.#writeList(value) : this.#writeMembers(value);
  }

  #writeSpecial(value: object): string | Uint8Array | undefined {
    if (value instanceof Date) return DATE + value.toISOString();
    if (value instanceof Uint8Array) {
      if (this.#keepsBytes(value)) return value;
      return (isBuffer(value) ? BUFFER : BYTES) + bytesToBase64(value);
    }
    if (value instanceof RegExp) return `${REGEXP}/${value.source}/${value.flags}`;
    if (value instanceof Error) return ERROR + (value.stack ?? String(value));
    if (platform.Element && value instanceof platform.Element) return HTML + value.outerHTML;
    if (value === platform.window) return WINDOW;
    return undefined;
  }

  #writeList(list: unknown[]): unknown[] {
    const copy: unknown[] = [];
    this.#register(list, copy);
    for (const element of list) copy.push(this.write(element));
    return copy;
  }

  #writeMembers(members: Members): Members {
    const copy: Members = {};
    this.#register(members, copy);
    for (const key of Object.keys(members)) {
      // Every reader drops this member, and assigning it would replace the copy's prototype.
      if (key === '__proto__') continue;
      const writtenKey = key.charCodeAt(0) === DOLLAR_CODE ? DOLLAR + key.slice(1) : key;
      copy[writtenKey] = this.write(members[key]);
    }
    return copy;
  }

  #register(container: object, copy: Container): void {
    const number = this.#occurrencesByContainer.size + 1;
    this.#occurrencesByContainer.set(container, { number, copy, reference: undefined });
  }
}

function writeText(text: string): string {
  return isTagged(text) && MISTAKABLE.test(text) ? TEXT + text : text;
}

function mark(first: FirstOccurrence): string {
  const { copy, number } = first;
  first.reference = `${REFERENCE}${Array.isArray(copy) ? 'ary' : 'obj'}_${number}`;
  if (Array.isArray(copy)) copy.unshift(LIST_MARKER + first.reference);
  else copy[OBJECT_MARKER] = first.reference;
  return first.reference;
}

const warnedReferences = new Set<string>();

interface ReaderOptions {
  readBinary?(value: object): Uint8Array | undefined;
  /** Lets the reader alter the lists and objects that it reads, which nobody else uses, and spare copies. */
  mayAlter?: boolean;
}

class Reader {
  readonly #readBinary: ReaderOptions['readBinary'];
  readonly #mayAlter: boolean;
  #regExpLength = 0;
  // Made on first use: most values share nothing.
  #targetsByReference: Map<string, { container: Container; isDefined: boolean }> | undefined;

  constructor({ readBinary, mayAlter = false }: ReaderOptions) {
    this.#readBinary = readBinary;
    this.#mayAlter = mayAlter;
  }

  get hasReferences(): boolean {
    return this.#targetsByReference !== undefined;
  }

  read(value: unknown): unknown {
    if (typeof value === 'string') return isTagged(value) ? this.#readTagged(value) : value;
    if (!isObjectLike(value)) return value;
    if (Array.isArray(value)) return this.#readList(value);
    if (Object.getPrototypeOf(value) === Object.prototype) return this.#readMembers(value);
    const bytes = this.#readBinary?.(value);
    return bytes ?? (isAlreadyDecoded(value) ? value : this.#readMembers(value));
  }

  warnOfDanglingReferences(): void {
    if (!this.#targetsByReference) return;
    for (const [marker, { isDefined }] of this.#targetsByReference) {
      const reference = cutOutsideText(marker);
      if (isDefined || warnedReferences.has(reference)) continue;
      if (warnedReferences.size >= MAX_DANGLING_WARNINGS) return;
      warnedReferences.add(reference);
      console.warn(
        `[serial-json] shared-reference marker ${reference} has no target in the decoded value, so it decodes empty`,
      );
    }
  }

  #readTagged(text: string): unknown {
    if (text.startsWith(DATE)) return new Date(text.slice(DATE.length));
    if (text === UNDEFINED) return undefined;
    if (text === NAN) return NaN;
    if (text === INFINITY) return Infinity;
    if (text.startsWith(`${TEXT}__`)) return text.slice(TEXT.length);
    if (text.startsWith(BYTES)) return base64ToBytes(text.slice(BYTES.length));
    if (text.startsWith(BUFFER)) return bytesToBuffer(base64ToBytes(text.slice(BUFFER.length)));
    if (text.startsWith(REGEXP)) return this.#isCheapRegExp(text) ? readRegExp(text) : text;
    if (text.startsWith(ERROR)) {
      return readError(text.slice(ERROR.length));
    }
    if (text.startsWith(REFERENCE)) {
      return this.#target(text, text.includes('_obj_') ? {} : []).container;
    }
    return text;
  }

  #isCheapRegExp(text: string): boolean {
    this.#regExpLength += text.length;
    return this.#regExpLength <= MAX_REGEXP_LENGTH && !UNICODE_PROPERTY.test(text);
  }

  #readList(list: unknown[]): unknown[] {
    const [head] = list;
    const isMarked = typeof head === 'string' && head.startsWith(LIST_MARKER);
    const unmarked = this.#mayAlter ? list : [];
    const result = isMarked ? this.#define<unknown[]>(head.split(':')[1]!, []) : unmarked;
    const shift = isMarked ? 1 : 0;
    for (let index = shift; index < list.length; index++) {
      result[index - shift] = this.read(list[index]);
    }
    return result;
  }

  #readMembers(members: Members): Members {
    const keys = Object.keys(members);
    const marker = members[OBJECT_MARKER];
    const unmarked = this.#mayAlter && !keys.some(isTagged) ? members : {};
    const result: Members =
      marker && !isObjectLike(marker) ? this.#define<Members>(String(marker), {}) : unmarked;
    for (const key of keys) {
      if (!isTagged(key)) result[key] = this.read(members[key]);
      else if (key === '__proto__' || (marker && key === OBJECT_MARKER)) continue;
      else result[readKey(key)] = this.read(members[key]);
    }
    return result;
  }

  /** The container to fill: a reference may have come first, and holds it already. */
  #define<Kind extends Container>(reference: string, empty: Kind): Kind {
    const target = this.#target(reference, empty);
    if (!isSameKind(target.container, empty)) return empty;
    target.isDefined = true;
    return target.container;
  }

  #target(reference: string, empty: Container) {
    this.#targetsByReference ??= new Map();
    let target = this.#targetsByReference.get(reference);
    if (!target) {
      target = { container: empty, isDefined: false };
      this.#targetsByReference.set(reference, target);
    }
    return target;
  }
}

function isTagged(text: string): boolean {
  return text.charCodeAt(0) === UNDERSCORE_CODE && text.charCodeAt(1) === UNDERSCORE_CODE;
}

function isAlreadyDecoded(value: object): boolean {
  return (
    value instanceof Uint8Array ||
    value instanceof Date ||
    value instanceof RegExp ||
    value instanceof Error
  );
}

/** Makes an error without a trace of its own, which would take ten times as long as the rest. */
function readError(stack: string): Error {
  const stackTraceLimit = Reflect.get(Error, 'stackTraceLimit');
  // Nothing of `Error` can be changed in a package's worker.
  Reflect.set(Error, 'stackTraceLimit', 0);
  const error = new Error();
  Reflect.set(Error, 'stackTraceLimit', stackTraceLimit);
  return Object.assign(error, { stack });
}

function readRegExp(text: string): RegExp {
  const [line = ''] = text.split(REGEXP)[1]!.split(/[\n\r\u2028\u2029]/, 1);
  const first = line.indexOf('/');
  const last = line.lastIndexOf('/');
  return first === last ? /(?:)/ : new RegExp(line.slice(first + 1, last), line.slice(last + 1));
}

function readKey(key: string): string {
  return key.startsWith(DOLLAR) ? `$${key.slice(DOLLAR.length)}` : key;
}

function isSameKind<Kind extends Container>(container: Container, other: Kind): container is Kind {
  return Array.isArray(container) === Array.isArray(other);
}
