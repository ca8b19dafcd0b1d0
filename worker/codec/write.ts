/*
 * Walks an unknown value, refuses what cannot cross, and builds either a plain copy or the tagged
 * form that becomes a payload's JSON. A list for byte arrays, given or not, decides between the
 * two, and the dialect decides which types pass. The walk adds up a rough size as it goes. The
 * exact size needs the finished JSON, so the payload path checks it last, and the copy path only
 * when the rough size calls for it.
 */
import {
  base64Length,
  type CodecDialect,
  type CodecLimits,
  mostValuesOf,
  setMember,
  TAG_KEY,
  tooManyValuesMessage,
  type WirePayload,
  type WireValue,
} from './format';

/** About what a number, a tag or the punctuation around a value takes. */
const ROUGH_CHARS_PER_VALUE = 16;
/** JSON writes no character of a text, and no value, longer than this many times its rough size. */
const WORST_EXPANSION = 6;

export function writePayload(
  value: unknown,
  limits: CodecLimits,
  dialect: CodecDialect,
): WirePayload {
  const bytes: Uint8Array[] = [];
  const json = JSON.stringify(new Writer(limits, dialect, bytes).write(value));
  // The walk above has filled the list by now. Three bytes count as four characters, although the
  // JSON holds only their position.
  const size = bytes.reduce((sum, { length }) => sum + base64Length(length), json.length);
  if (size <= limits.maxChars) return { json, bytes };
  throw new dialect.Failure(`Wire value exceeds max chars of ${limits.maxChars}`);
}

/** A checked copy that shares nothing with the value. */
export function writeCopy(value: unknown, limits: CodecLimits, dialect: CodecDialect): WireValue {
  const writer = new Writer(limits, dialect);
  // With the default limit, a text of 10,906 characters has a rough size of 10,922, and six times
  // that is 65,532, so no exact check follows. One character more makes 65,538, and the copy is
  // measured through a payload that is then dropped.
  const copy = writer.write(value);
  // The exact size costs a second walk and the JSON text, and few values come near the limit.
  if (writer.roughChars * WORST_EXPANSION > limits.maxChars) writePayload(copy, limits, dialect);
  return copy;
}

/** About the size that the payload of a checked value would have. */
export function roughCharsOf(value: unknown): number {
  if (typeof value === 'string') return ROUGH_CHARS_PER_VALUE + value.length;
  if (value instanceof Uint8Array) return ROUGH_CHARS_PER_VALUE + base64Length(value.length);
  let chars = ROUGH_CHARS_PER_VALUE;
  if (Array.isArray(value)) {
    for (const element of value) chars += roughCharsOf(element);
  } else if (typeof value === 'object' && value !== null) {
    for (const key of Object.keys(value))
      chars += key.length + roughCharsOf(Reflect.get(value, key));
  }
  return chars;
}

/** Given a list for the byte arrays it writes the tagged form, and otherwise a plain copy. */
class Writer {
  roughChars = 0;
  #valueCount = 0;
  readonly #mostValues: number;
  readonly #limits: CodecLimits;
  readonly #dialect: CodecDialect;
  readonly #bytes?: Uint8Array[];
  /**
   * The lists and records being written, from the root inwards. Their number is the depth, and
   * meeting one of them again means a cycle. Each is removed once it is done, so a value may
   * appear twice side by side.
   */
  readonly #ancestors: object[] = [];

  constructor(limits: CodecLimits, dialect: CodecDialect, bytes?: Uint8Array[]) {
    this.#limits = limits;
    this.#mostValues = mostValuesOf(limits);
    this.#dialect = dialect;
    this.#bytes = bytes;
  }

  write(value: unknown): WireValue {
    const { maxDepth } = this.#limits;
    if (this.#ancestors.length > maxDepth) {
      this.#refuse(`Wire value exceeds max depth of ${maxDepth}`);
    }
    if (++this.#valueCount > this.#mostValues) this.#refuse(tooManyValuesMessage(this.#limits));
    this.roughChars += ROUGH_CHARS_PER_VALUE;
    switch (typeof value) {
      case 'string':
        this.roughChars += value.length;
        return value;
      case 'boolean':
        return value;
      case 'number':
        return Number.isFinite(value) ? value : this.#refuse(this.#dialect.nonFiniteMessage);
      case 'object':
        return value && this.#writeObject(value);
      default:
        if (value === undefined && this.#dialect.allowsAbsent) return null;
        return this.#refuse(this.#dialect.refusedTypePrefix + typeof value);
    }
  }

  #writeObject(value: object): WireValue {
    if (this.#ancestors.includes(value)) this.#refuse('Wire value rejects cyclic structures');
    if (Array.isArray(value)) return this.#writeList(value);
    if (this.#dialect.isRecord(value)) return this.#writeRecord(value);
    if (this.#dialect.isDate(value)) return this.#writeDate(value);
    if (this.#dialect.isBytes(value)) return this.#writeBytes(value);
    return this.#refuse('Wire value rejects non-plain objects');
  }

  #writeList(list: unknown[]): WireValue {
    const copy: WireValue[] = [];
    this.#ancestors.push(list);
    // Goes by position, because a hole then reads as undefined and is treated like any absent
    // value. A method such as map would skip it.
    for (let position = 0; position < list.length; position++)
      copy.push(this.write(list[position]));
    this.#ancestors.pop();
    return copy;
  }

  #writeRecord(record: Record<string, unknown>): WireValue {
    const copy: Record<string, WireValue> = {};
    this.#ancestors.push(record);
    for (const key of Object.keys(record)) {
      const member = record[key];
      if (member === undefined && this.#dialect.allowsAbsent) continue;
      this.roughChars += key.length;
      setMember(copy, key, this.write(member));
    }
    this.#ancestors.pop();
    // Only the tagged form needs the escape: there { [TAG_KEY]: 1 } becomes { [TAG_KEY]:
    // ['object', [[TAG_KEY, 1]]] }, so that the reader does not take the member for a tag.
    const couldPassForTagged = this.#bytes && TAG_KEY in copy;
    return couldPassForTagged ? { [TAG_KEY]: ['object', Object.entries(copy)] } : copy;
  }

  #writeDate(date: Date): WireValue {
    const copy = new Date(Date.prototype.getTime.call(date));
    // This has to come first, because toISOString throws a RangeError of its own on an invalid
    // date.
    if (Number.isNaN(copy.getTime())) this.#refuse('Wire value rejects invalid Date');
    return this.#bytes ? { [TAG_KEY]: ['date', copy.toISOString()] } : copy;
  }

  #writeBytes(bytes: Uint8Array): WireValue {
    const taken = this.#dialect.takeBytes(bytes);
    this.roughChars += base64Length(taken.length);
    // The new length less one is the array's position, so the first array gets 0.
    return this.#bytes ? { [TAG_KEY]: ['bytes', this.#bytes.push(taken) - 1] } : taken;
  }

  #refuse(message: string): never {
    throw new this.#dialect.Failure(message);
  }
}
