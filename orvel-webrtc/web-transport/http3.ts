// The little of HTTP/3 (RFC 9114) and QPACK (RFC 9204) that opening a WebTransport session takes.

export const HEADERS_FRAME = 0x01;
/** Begins a stream that belongs to a session, where others have a frame's type. */
export const WEBTRANSPORT_STREAM = 0x41;
export const NO_ERROR = 0x100;

export const RESPONSE_OK = Uint8Array.of(HEADERS_FRAME, 3, 0, 0, 0xd9);
export const RESPONSE_NOT_FOUND = Uint8Array.of(HEADERS_FRAME, 3, 0, 0, 0xdb);

// Browsers follow different drafts, and each draft has its own number for a setting.
const SETTINGS = [
  [0x08, 1], // extended CONNECT
  [0x33, 1], // datagrams
  [0xffd277, 1],
  [0x2b603742, 1], // WebTransport, and how many sessions
  [0xc671706a, 1],
  [0x14e9cd29, 1],
  [0x2c7cf000, 1],
]
  .flat()
  .flatMap(encodeVarint);

/** The stream's type, and its one frame. We allow no dynamic header table, which is the default. */
export const CONTROL_STREAM = Uint8Array.of(0, 4, ...encodeVarint(SETTINGS.length), ...SETTINGS);

const STATIC_PATH = 1;
const STATIC_CONNECT = 15;

/** The Huffman code of RFC 7541 is canonical: these are its characters, by the length of their code. */
const CHARACTERS_BY_CODE_LENGTH: Record<number, string> = {
  5: '012aceiost',
  6: ' %-./3456789=A_bdfghlmnpru',
  7: ':BCDEFGHIJKLMNOPQRSTUVWYjkqvwxyz',
  8: '&*,;XZ',
  10: '!"()?',
  11: "'+|",
  12: '#>',
  13: '\0$@[]~',
  14: '^}',
  15: '<`{',
};

/** Reads a number in QUIC's variable length. Nothing while the bytes end before it does. */
export function readVarint(
  bytes: Uint8Array,
  offset: number,
): { value: number; end: number } | undefined {
  const first = bytes[offset];
  if (first === undefined) return undefined;
  const end = offset + (1 << (first >> 6));
  if (end > bytes.length) return undefined;
  const value = bytes.subarray(offset + 1, end).reduce((sum, byte) => sum * 256 + byte, first & 63);
  return { value, end };
}

/** The path that a request names, if it asks for a WebTransport session. Throws at malformed fields. */
export function readSessionPath(fields: Uint8Array): string | undefined {
  let offset = 2; // past the reference to the dynamic table
  const nextByte = () => {
    const byte = fields[offset++];
    if (byte === undefined) throw new Error('Truncated request');
    return byte;
  };
  const readInteger = (prefixBits: number) => {
    const limit = 2 ** prefixBits - 1;
    let value = nextByte() & limit;
    for (let scale = 1, hasMore = value === limit; hasMore; scale *= 128) {
      const byte = nextByte();
      value += (byte & 127) * scale;
      hasMore = byte > 127;
    }
    return value;
  };
  const readText = (prefixBits: number) => {
    const isHuffman = (fields[offset] ?? 0) & (1 << prefixBits);
    const length = readInteger(prefixBits);
    const bytes = fields.subarray(offset, offset + length);
    offset += length;
    return isHuffman ? decodeHuffman(bytes) : Buffer.from(bytes).toString('latin1');
  };

  const valuesByName = new Map<string | number, string>();
  let isConnect = false;
  while (offset < fields.length) {
    const first = fields[offset] ?? 0;
    if (first >= 0x80) isConnect = readInteger(6) === STATIC_CONNECT || isConnect;
    else if (first >= 0x40) valuesByName.set(readInteger(4), readText(7));
    else if (first >= 0x20) valuesByName.set(readText(3), readText(7));
    else throw new Error('The request refers to a dynamic table');
  }
  const isSession = isConnect && valuesByName.get(':protocol')?.startsWith('webtransport');
  return isSession ? valuesByName.get(STATIC_PATH) : undefined;
}

/** Stops at the first character that is not plain ASCII: no field that we read has one. */
function decodeHuffman(bytes: Uint8Array): string {
  let text = '';
  let codeLength = 0;
  /** The place of the bits read so far among the codes of this length and longer ones. */
  let rank = 0;
  for (const byte of bytes) {
    for (let bit = 7; bit >= 0; bit--) {
      rank = rank * 2 + ((byte >> bit) & 1);
      const characters = CHARACTERS_BY_CODE_LENGTH[++codeLength] ?? '';
      if (rank < characters.length) {
        text += characters[rank];
        codeLength = 0;
        rank = 0;
      } else if (codeLength === 15) return text;
      else rank -= characters.length;
    }
  }
  return text;
}

function encodeVarint(value: number): number[] {
  if (value < 64) return [value];
  const bytes = [24, 16, 8, 0].map((shift) => (value >>> shift) & 255);
  return value < 2 ** 30 ? bytes.with(0, 0x80 | (value >>> 24)) : [0xc0, 0, 0, 0, ...bytes];
}
