import { DIGITS, ID_LENGTH, UNBIASED_BYTE_LIMIT } from './id-digits';
import { randomBytes } from './random-bytes';
import { sha512 } from './sha2';

const TIME_LENGTH = 10;
const ID_PATTERN = /^[0-9a-zA-Z]{25}$/;
const FUTURE_TOLERANCE_MS = 300_000;
/** Older than any account. */
const ACCOUNT_TIME = Date.UTC(2026, 0, 1);

const KEY_PREFIX = '000key00';
const PVAR_PREFIX = '000pvar0';
const TABLE_PREFIX = '000tbl00';
const SECOND_DEVICE_PREFIX = '000dev00';
const GROUP_MEMBER_PREFIX = '000gmbr0';

/** The bounds of a scan in key order. */
export const MIN_ID = '0000000000000000000000000';
export const MAX_ID = 'f55n5nmuuazzzzzzzzzzzzzzz';

/** Ten base-36 digits of time, then fifteen random ones: ids sort in the order of their making. */
export function newid(): string {
  return randomIdAt(Date.now());
}

/** Makes an id with a fixed date: earlier versions do not take one from the future, which a clock that runs ahead gives. */
export function newUserId(): string {
  return randomIdAt(ACCOUNT_TIME);
}

/** Makes an id dated like the user's, which no clock can make one from the future. */
export function newDeviceId(userId: string): string {
  return userId.slice(0, TIME_LENGTH) + cryptoRandomString(ID_LENGTH - TIME_LENGTH);
}

function randomIdAt(time: number): string {
  const prefix = time.toString(36).padStart(TIME_LENGTH, '0');
  return prefix + cryptoRandomString(ID_LENGTH - TIME_LENGTH);
}

export function cryptoRandomString(length: number): string {
  let digits = bytesToDigits(randomBytes(length + 6), length);
  while (digits.length < length) {
    const missing = length - digits.length;
    digits += bytesToDigits(randomBytes(missing), missing);
  }
  return digits;
}

export function isid(value: unknown): boolean {
  const text = String(value);
  return hasIdForm(text) && idTime(text) < Date.now() + FUTURE_TOLERANCE_MS;
}

/** Whether the text looks like an id. No wrong clock may hide what this device holds already. */
export function hasIdForm(text: string): boolean {
  return ID_PATTERN.test(text);
}

export function idTime(id: string): number {
  return Number.parseInt(id.slice(0, TIME_LENGTH), 36);
}

export function idDate(id: string): Date {
  return new Date(idTime(id));
}

/** The random part, in two pieces since the whole is more than a number holds exactly. */
export function idRandNums(id: string): [number, number] {
  return [Number.parseInt(id.slice(10, 18), 36), Number.parseInt(id.slice(18, 25), 36)];
}

/** The id that every device derives alike, so that rows made apart meet as one row. */
export function deterministicPeerId(prefix: string, key: string): string {
  return prefix + bytesToDigits(sha512(key), ID_LENGTH - prefix.length);
}

/** Makes the same id from a text on every device, as in `idFromKey('notes/' + oldId)`: a row imported twice is one row. */
export function idFromKey(key: string): string {
  return deterministicPeerId(KEY_PREFIX, key);
}

export function deterministicPvarId(name: string): string {
  return deterministicPeerId(PVAR_PREFIX, name);
}

export function deterministicTableId(name: string): string {
  return deterministicPeerId(TABLE_PREFIX, name);
}

export function deterministicGroupMemberId(groupId: string, userId: string): string {
  return deterministicPeerId(GROUP_MEMBER_PREFIX, `${groupId}:${userId}`);
}

/** The id for a device whose own is taken by another: anybody can show the id of somebody else's device. */
export function secondDeviceId(device: { deviceId: string; publicKey: string }): string {
  return deterministicPeerId(SECOND_DEVICE_PREFIX, `${device.deviceId}:${device.publicKey}`);
}

export function isSecondDeviceId(id: string): boolean {
  return id.startsWith(SECOND_DEVICE_PREFIX);
}

export function isDeterministicPvarId(id: string): boolean {
  return id.startsWith(PVAR_PREFIX);
}

export function isDeterministicTableId(id: string): boolean {
  return id.startsWith(TABLE_PREFIX);
}

export function isDeterministicGroupMemberId(id: string): boolean {
  return id.startsWith(GROUP_MEMBER_PREFIX);
}

function bytesToDigits(bytes: Uint8Array, maxLength: number): string {
  let digits = '';
  for (const byte of bytes) {
    if (digits.length >= maxLength) break;
    if (byte < UNBIASED_BYTE_LIMIT) digits += DIGITS[byte % 36];
  }
  return digits;
}
