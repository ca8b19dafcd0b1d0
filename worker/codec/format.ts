// Values cross between host, worker and package only as checked copies of plain data: "wire
// values". Into and out of the package's compartment they travel as "payloads": JSON text, in which
// a tagged record stands for each date and byte array, and the byte arrays beside it.

export type WireValue =
  null | boolean | number | string | Date | Uint8Array | WireValue[] | { [key: string]: WireValue };

export interface WirePayload {
  json: string;
  bytes: Uint8Array[];
}

export interface CodecLimits {
  readonly maxDepth: number;
  /** Counts a payload's JSON, and the base64 text that its byte arrays would have. */
  readonly maxChars: number;
  /** The number of values, lists and records included. As many as have room in `maxChars`, if absent. */
  readonly maxValues?: number;
}

/** The most values in one message of a package. The host does nothing else while it reads them. */
export const MAX_PACKAGE_VALUES = 500_000;

export const DEFAULT_CODEC_LIMITS: CodecLimits = { maxDepth: 32, maxChars: 65_536 };

export const TAG_KEY = '$$orvelWireValue$$';

/** The differences between the worker's codec and the guest's. */
export interface CodecDialect {
  readonly Failure: new (message: string) => Error;
  readonly nonFiniteMessage: string;
  /** The name of the refused type follows it. */
  readonly refusedTypePrefix: string;
  /** Writes an absent record member as no member, and any other absent value as null. */
  readonly allowsAbsent?: boolean;
  isDate(value: object): value is Date;
  isBytes(value: object): value is Uint8Array;
  isRecord(value: object): value is Record<string, unknown>;
  takeBytes(bytes: Uint8Array): Uint8Array;
}

/** A walk through a value stops at one more: lists that each hold the next one twice would be copied for ever. */
export function mostValuesOf({ maxChars, maxValues }: CodecLimits): number {
  // A value takes at least two characters of JSON, with its comma or brackets.
  return maxValues ?? (maxChars + 1) / 2;
}

export function tooManyValuesMessage({ maxChars, maxValues }: CodecLimits): string {
  return maxValues === undefined
    ? `Wire value exceeds max chars of ${maxChars}`
    : `Wire value holds more than ${maxValues} values`;
}

export function base64Length(byteCount: number): number {
  return Math.ceil(byteCount / 3) * 4;
}

/** Plain assignment would run the setter of "__proto__", and fail on a frozen inherited member. */
export function setMember<Value>(record: Record<string, Value>, key: string, value: Value): void {
  if (key in Object.prototype) {
    Object.defineProperty(record, key, {
      value,
      enumerable: true,
      writable: true,
      configurable: true,
    });
  } else {
    record[key] = value;
  }
}
