import { hashBytes } from '../../sdk/crypto/hashes';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import { deferred } from '../../sdk/util/deferred';
import type { ChunkSource } from './chunk-source';

/** One chunk, wanted from any device that has it. The first right answer ends the search, however late. */
export class ChunkSearch {
  readonly hash: string;
  readonly storeId: string;
  readonly #found = deferred<Uint8Array>();
  readonly #answers: Promise<void>[] = [];
  readonly #silentPeople = new Set<string>();
  #isOver = false;

  constructor(hash: string, storeId: string) {
    this.hash = hash;
    this.storeId = storeId;
  }

  get isOver(): boolean {
    return this.#isOver;
  }

  /** Never completes when nobody has the chunk. */
  get found(): Promise<Uint8Array> {
    return this.#found.promise;
  }

  /** Completes when it is the next device's turn: this one has answered, or stays silent. */
  async ask(source: ChunkSource): Promise<void> {
    const answer = source
      .request(this.hash, this.storeId, () => !this.#isOver)
      .then((bytes) => this.#take(bytes, source));
    this.#answers.push(answer);
    // Devices are counted by person: anybody can connect many, of which none ever answers.
    const person = source.peer.publicKey;
    if (this.#silentPeople.has(person)) return;
    const isSilent = await source.isSilentUntil(Promise.race([this.found, answer]));
    if (isSilent) this.#silentPeople.add(person);
  }

  /** Completes when all who were asked have answered, or have had their time for it. */
  async whenAnswered(): Promise<void> {
    await Promise.all(this.#answers);
  }

  #take(bytes: unknown, source: ChunkSource): void {
    if (!isChunk(bytes, this.hash)) return;
    source.hasSentChunk = true;
    this.#isOver = true;
    this.#found.resolve(bytes);
  }
}

function isChunk(bytes: unknown, hash: string): bytes is Uint8Array {
  return (
    bytes instanceof Uint8Array && bytes.length <= FILE_CHUNK_SIZE && hashBytes(bytes) === hash
  );
}
