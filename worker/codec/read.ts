/*
 * Checks parsed JSON against the depth and value limits, and rebuilds the dates, byte arrays and
 * escaped records that its tagged records stand for. One recursive walk does this, through
 * functions nested in the entry point so that they share the count of values and the list of byte
 * arrays not yet used. The walk changes the parsed records, so the caller must hand over JSON that
 * nothing else holds.
 */
import {
  type CodecDialect,
  type CodecLimits,
  mostValuesOf,
  setMember,
  TAG_KEY,
  tooManyValuesMessage,
  type WireValue,
} from './format';

export const INVALID_BINARY_DATA = 'Wire JSON contains invalid binary data';

/** Turns a payload's freshly parsed JSON into its value, in place. */
export function reviveParsed(
  parsed: WireValue,
  bytes: readonly Uint8Array[],
  limits: CodecLimits,
  { Failure }: Pick<CodecDialect, 'Failure'>,
): WireValue {
  const { maxDepth } = limits;
  const mostValues = mostValuesOf(limits);
  let valueCount = 0;
  // A copy of the list, because each array taken is struck out of it. No array can be used twice,
  // and one left over at the end is refused, even one of no bytes.
  const unusedBytes: (Uint8Array | undefined)[] = [...bytes];
  const root = revive(parsed, 0);
  if (unusedBytes.some((left) => left)) throw new Failure('Wire JSON leaves binary data unused');
  return root;

  function revive(value: WireValue, depth: number): WireValue {
    if (++valueCount > mostValues) throw new Failure(tooManyValuesMessage(limits));
    if (depth > maxDepth) throw new Failure(`Wire value exceeds max depth of ${maxDepth}`);
    // JSON.parse turns a number that is too large, such as 1e400, into Infinity.
    if (typeof value === 'number' && !Number.isFinite(value)) {
      throw new Failure('Wire JSON contains an unsupported value');
    }
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map((element) => revive(element, depth + 1));
    // JSON has no other kind of object.
    const record = value as Record<string, WireValue>;
    if (TAG_KEY in record) return reviveTagged(record, depth);
    for (const key of Object.keys(record)) {
      const member = revive(record[key]!, depth + 1);
      // Other members revive to themselves. Even "__proto__" may be assigned here: it is already
      // an own member of the record, so the setter is not reached.
      if (typeof member === 'object') record[key] = member;
    }
    return record;
  }

  function reviveTagged(record: Record<string, WireValue>, depth: number): WireValue {
    const tagged = record[TAG_KEY];
    if (Object.keys(record).length !== 1 || !isNamedPair(tagged)) {
      throw new Failure('Wire JSON contains an invalid tagged value');
    }
    const [tag, content] = tagged;
    if (tag === 'date') return reviveDate(content);
    if (tag === 'bytes') return takeBytes(content);
    if (tag === 'object') return reviveEscaped(content, depth);
    throw new Failure(`Wire JSON contains unknown tag: ${tag}`);
  }

  function reviveDate(text: WireValue): Date {
    if (typeof text === 'string') {
      const date = new Date(text);
      // Only the exact text that toJSON gives back passes: 2020-01-01T00:00:00Z comes back with
      // .000 in it and is refused, and an invalid date gives null.
      if (date.toJSON() === text) return date;
    }
    throw new Failure('Wire JSON contains an invalid Date');
  }

  function takeBytes(position: WireValue): Uint8Array {
    const taken = typeof position === 'number' && unusedBytes[position];
    if (!taken) throw new Failure(INVALID_BINARY_DATA);
    unusedBytes[position] = undefined;
    return taken;
  }

  function reviveEscaped(entries: WireValue, depth: number): WireValue {
    if (!Array.isArray(entries)) throw new Failure('Wire JSON contains an invalid escaped object');
    const record: Record<string, WireValue> = {};
    for (const entry of entries) {
      if (!isNamedPair(entry))
        throw new Failure('Wire JSON contains an invalid escaped object entry');
      setMember(record, entry[0], revive(entry[1], depth + 1));
    }
    return record;
  }
}

function isNamedPair(value: unknown): value is [string, WireValue] {
  return Array.isArray(value) && value.length === 2 && typeof value[0] === 'string';
}
