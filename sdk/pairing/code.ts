import { randomBytes } from '../util/random-bytes';
import { withPlainDigits } from '../util/text';
import { DEVICE_PAIRING_MAX_NAMEPLATE } from './constants';
import { PGP_EVEN_WORDS, PGP_ODD_WORDS } from './words';

/** What the new device shows. The nameplate is public; the words never leave the two devices. */
export interface PairingCode {
  /** The number of the room at the signaller. */
  nameplate: number;
  words: readonly string[];
}

export const PAIRING_CODE_WORD_COUNT = 3;

const WORDS_BY_POSITION = [PGP_EVEN_WORDS, PGP_ODD_WORDS, PGP_EVEN_WORDS];
const KNOWN_WORDS_BY_POSITION = WORDS_BY_POSITION.map((words) => new Set(words));

export function generatePairingWords(): string[] {
  const bytes = randomBytes(PAIRING_CODE_WORD_COUNT);
  return WORDS_BY_POSITION.map((words, position) => words[bytes[position]!]!);
}

export function formatPairingCode(nameplate: number, words: readonly string[]): string {
  assertNameplate(nameplate);
  return [nameplate, ...words].join('-');
}

/** Reads a code as a person types it: in any case, with blanks or hyphens between its pieces. */
export function parsePairingCode(text: string): PairingCode {
  const [number = '', ...words] = splitPairingCode(text);
  if (words.length !== PAIRING_CODE_WORD_COUNT) {
    throw new Error('Pairing code must be a number followed by three words');
  }
  const nameplate = Number(number);
  if (!/^\d+$/.test(number) || !isValidNameplate(nameplate)) {
    throw new Error('Pairing code has an invalid room number');
  }
  const unknown = words.findIndex((word, at) => !KNOWN_WORDS_BY_POSITION[at]?.has(word));
  if (unknown >= 0) throw new Error(`Pairing code word ${unknown + 1} is not recognized`);
  return { nameplate, words };
}

export function splitPairingCode(text: string): string[] {
  return withPlainDigits(text)
    .toLowerCase()
    .split(/[\s-]+/)
    .filter(Boolean);
}

export function isValidNameplate(value: unknown): value is number {
  if (typeof value !== 'number') return false;
  return Number.isInteger(value) && value >= 1 && value <= DEVICE_PAIRING_MAX_NAMEPLATE;
}

export function assertNameplate(nameplate: number): void {
  if (!isValidNameplate(nameplate)) throw new Error('Invalid pairing nameplate');
}
