// The POSIX ustar format, as far as packages need it: text files at the archive's top level.
// A file is a header block, and then its bytes in whole blocks.

const BLOCK_BYTES = 512;
/** The archive is padded to a multiple of this, and has no end blocks beyond that. */
const RECORD_BYTES = 10_240;
const NAME_BYTES = 100;
const OFFSETS = { mode: 100, size: 124, time: 136, checksum: 148, type: 156, magic: 257 };

export function writeTar(textsByName: ReadonlyMap<string, string>): Buffer {
  const parts = [...textsByName].flatMap(([name, text]) => {
    const content = Buffer.from(text);
    return [headerOf(name, content.length), padTo(BLOCK_BYTES, content)];
  });
  return padTo(RECORD_BYTES, Buffer.concat(parts));
}

/** The regular files that are not empty. Of two with one name, the later counts. */
export function readTar(archive: Buffer): Map<string, string> {
  const textsByName = new Map<string, string>();
  for (let start = 0; start + BLOCK_BYTES <= archive.length; ) {
    const field = (offset: number, length: number) =>
      archive.toString('utf8', start + offset, start + offset + length).replace(/\0.*/s, '');
    const name = field(0, NAME_BYTES);
    if (!name) break;
    const digits = field(OFFSETS.size, 12).trim();
    const size = /^[0-7]+$/.test(digits) ? Number.parseInt(digits, 8) : Number.POSITIVE_INFINITY;
    const isRegularFile = ['', '0'].includes(field(OFFSETS.type, 1));
    start += BLOCK_BYTES;
    if (start + size > archive.length)
      throw new Error('Invalid orvel tarball: a member is cut off');
    if (isRegularFile && size > 0)
      textsByName.set(name, archive.toString('utf8', start, start + size));
    start += roundUp(size, BLOCK_BYTES);
  }
  return textsByName;
}

function headerOf(name: string, size: number): Buffer {
  const header = Buffer.alloc(BLOCK_BYTES);
  const octal = (value: number, digits: number) => `${value.toString(8).padStart(digits, '0')}\0`;
  header.write(name, 0, NAME_BYTES);
  header.write(octal(0o644, 7) + octal(0, 7) + octal(0, 7), OFFSETS.mode); // then owner and group
  header.write(octal(size, 11), OFFSETS.size);
  header.write(octal(Math.floor(Date.now() / 1000), 11), OFFSETS.time);
  header.write(' '.repeat(8), OFFSETS.checksum); // as it counts in its own sum
  header.write('0', OFFSETS.type);
  header.write('ustar\u000000', OFFSETS.magic);
  header.write(
    octal(
      header.reduce((sum, byte) => sum + byte, 0),
      6,
    ),
    OFFSETS.checksum,
  );
  return header;
}

function padTo(unit: number, bytes: Buffer): Buffer {
  return Buffer.concat([bytes], roundUp(bytes.length, unit));
}

function roundUp(length: number, unit: number): number {
  return Math.ceil(length / unit) * unit;
}
