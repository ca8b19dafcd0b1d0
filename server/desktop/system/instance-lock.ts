import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { accessSync, constants, existsSync, mkdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { z } from 'zod';
import { errorMessage } from '../../../sdk/util/errors';
import { sleep, withTimeout } from '../../../sdk/util/timers';
import { MachineFault } from '../../base/machine-faults';
import { type FileLock, tryLockFile } from '../../database/file-lock';

// The holder may have taken the lock a moment ago, and not listen yet.
const HAND_OVER_ATTEMPTS = 40;
const HAND_OVER_PAUSE_MS = 50;
const HEARING_TIMEOUT_MS = 10_000;
/** How long an exit may take: the runtimes, the browser and a copied secret each have some seconds to end. */
const LONGEST_EXIT_MS = 45_000;
const EXIT_PAUSE_MS = 50;

/** The lock of a user's one primary process. Later launches reach its holder by a socket beside it. */
export class InstanceLock {
  readonly #folder: string;
  readonly #address: string;
  #held?: { lock: FileLock; server: Server };

  constructor(folder: string) {
    this.#folder = folder;
    this.#address =
      process.platform === 'win32'
        ? `\\\\.\\pipe\\orvel-${createHash('sha256').update(folder).digest('hex')}`
        : join(folder, 'instance.sock');
  }

  take(onLaunch: (argv: string[]) => void): boolean {
    if (this.#held) return true;
    const lock = tryInstanceLock(this.#folder) ?? this.#outwaitLeavingHolder();
    if (!lock) return false;
    if (process.platform !== 'win32') rmSync(this.#address, { force: true });
    const server = createServer((socket) => void hearLaunch(socket, onLaunch))
      .on('error', (error) => console.error('Later launches cannot reach this one:', error))
      .listen(this.#address);
    this.#held = { lock, server };
    return true;
  }

  /** Hands a launch to the holder of the lock. Fails when that hangs, though the system connects us to it. */
  handOver(argv: string[]): Promise<void> {
    return withTimeout(this.#tellHolder(argv), HEARING_TIMEOUT_MS, 'It does not answer');
  }

  async #tellHolder(argv: string[]): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await once(connect(this.#address).resume().end(JSON.stringify(argv)), 'close');
        return;
      } catch (error) {
        if (attempt === HAND_OVER_ATTEMPTS) throw error;
        await sleep(HAND_OVER_PAUSE_MS);
      }
    }
  }

  /** Has later launches wait for the lock from now on: handed to a process that ends, they would start nothing. */
  stopHearing(): void {
    this.#held?.server.close();
  }

  /**
   * Stops listening, at the exit. The system frees the lock itself, and only once it has freed our ports and stores: an
   * ended process stays for as long as a file or a name lookup does not answer, and a restart would find them taken.
   */
  release(): void {
    this.#held?.server.close();
    if (process.platform === 'win32') this.#held?.lock.release(); // no launch waits for it there
    this.#held = undefined;
  }

  /** Waits for the lock of a process that is ending. Blocks, since nothing of ours has started yet. */
  #outwaitLeavingHolder(): FileLock | undefined {
    if (process.platform === 'win32') return undefined; // a pipe there is no file to look for
    const giveUpAt = Date.now() + LONGEST_EXIT_MS;
    let lock: FileLock | undefined;
    while (!lock && !existsSync(this.#address) && Date.now() < giveUpAt) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, EXIT_PAUSE_MS);
      lock = tryInstanceLock(this.#folder);
    }
    return lock;
  }
}

/** Takes the bare lock. Nothing while another process holds it. */
function tryInstanceLock(folder: string): FileLock | undefined {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK); // a file that can only be read would be opened, and not locked
  } catch (error) {
    throw new MachineFault(
      `Orvel cannot start, since it cannot write to its own folder: ${errorMessage(error)}`,
    );
  }
  return tryLockFile(join(folder, 'instance.lock'));
}

async function hearLaunch(socket: Socket, onLaunch: (argv: string[]) => void): Promise<void> {
  const argv = z.array(z.string()).safeParse(await json(socket).catch(() => undefined));
  if (argv.success) onLaunch(argv.data);
}
