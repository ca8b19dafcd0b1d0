import { bufferToBytes, HostBuffer } from '../../util/buffer';

/** The pieces as one plain byte array; a lone piece is passed on as it is. */
export function joinBytes(pieces: readonly Uint8Array[]): Uint8Array {
  if (pieces.length === 1) return pieces[0]!;
  // The host can take memory without clearing it first.
  if (HostBuffer) return bufferToBytes(HostBuffer.concat(pieces));
  const joined = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0));
  let offset = 0;
  for (const piece of pieces) {
    joined.set(piece, offset);
    offset += piece.length;
  }
  return joined;
}
