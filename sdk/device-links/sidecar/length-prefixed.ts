const PREFIX_BYTES = 4;

/** Joins the parts to one message for a byte stream, which begins with their length in four bytes, big-endian. */
export function withLengthPrefix(...parts: Uint8Array[]): Uint8Array {
  const length = parts.reduce((sum, part) => sum + part.length, 0);
  const bytes = new Uint8Array(PREFIX_BYTES + length);
  new DataView(bytes.buffer).setUint32(0, length);
  let offset = PREFIX_BYTES;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.length;
  }
  return bytes;
}

/** Cuts a byte stream back into the messages of `withLengthPrefix`, wherever its chunks happen to end. */
export class LengthPrefixedReader {
  readonly #maxBytes: number;
  readonly #onMessage: (message: Uint8Array) => void;
  readonly #prefix = new Uint8Array(PREFIX_BYTES);
  /** What is being filled: the prefix, or the message that it announced. */
  #target: Uint8Array = this.#prefix;
  #filledBytes = 0;

  constructor(maxBytes: number, onMessage: (message: Uint8Array) => void) {
    this.#maxBytes = maxBytes;
    this.#onMessage = onMessage;
  }

  /** Keeps no hold on the chunk. Throws at a message that is too long; the stream is lost then. */
  push(chunk: Uint8Array): void {
    for (let offset = 0; offset < chunk.length; ) {
      const part = chunk.subarray(offset, offset + this.#target.length - this.#filledBytes);
      this.#target.set(part, this.#filledBytes);
      this.#filledBytes += part.length;
      offset += part.length;
      while (this.#filledBytes === this.#target.length) this.#advance();
    }
  }

  #advance(): void {
    const filled = this.#target;
    this.#filledBytes = 0;
    if (filled === this.#prefix) {
      const length = new DataView(filled.buffer).getUint32(0);
      if (length > this.#maxBytes) throw new Error(`A message of ${length} bytes is too long`);
      this.#target = new Uint8Array(length);
    } else {
      this.#target = this.#prefix;
      this.#onMessage(filled);
    }
  }
}
