import { EventEmitter } from 'node:events';
import { writeFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isNewerVersion } from '../../../sdk/data/packages/version-rules';
import { errorMessage, isFullDiskError } from '../../../sdk/util/errors';
import type { UpdateClient, UpdateClientEvents } from '../types';
import {
  digestOfFile,
  type FeedEntry,
  feedEntryName,
  openFeedEntry,
  type ReleaseTarget,
} from './feed-entry';
import {
  type DownloadedRelease,
  installDebianPackageAfterExit,
  swapAppImage,
} from './install-release';

const MAX_ENTRY_BYTES = 16_384;
/** A feed that falls silent, or sends a byte now and then, must not keep later checks from running. */
const SILENCE_TIMEOUT_MS = 60_000;
const BYTES_PER_TIMEOUT = 65_536;
/** A package manager prints its error last. */
const MAX_SHOWN_FAILURE = 300;

export interface UpdateFeed {
  /** A static folder. */
  url: string;
  /** Ed25519, in base64url. */
  publicKey: string;
}

export interface FeedClientOptions extends ReleaseTarget {
  /** Asked at each check. It fails where no feed is set. */
  getFeed(): UpdateFeed;
  currentVersion: string;
  /** Holds the one download, and nothing else. */
  folder: string;
  appImagePath?: string;
  /** The command that starts the application again. */
  command: readonly string[];
  quit(): void;
}

/** Updates from a signed feed. A file gets its name only once size and digest are those that were signed. */
export class FeedUpdateClient extends EventEmitter<UpdateClientEvents> implements UpdateClient {
  // Switches that the controller sets. This client downloads and installs only when told to, whatever they say.
  autoDownload = false;
  autoInstallOnQuit = false;
  readonly #options: FeedClientOptions;
  #found: { entry: FeedEntry; feedUrl: string } | undefined;
  #downloading: Promise<void> | undefined;
  #downloaded: DownloadedRelease | undefined;

  constructor(options: FeedClientOptions) {
    super();
    this.#options = options;
  }

  async check(): Promise<void> {
    const { getFeed, currentVersion } = this.#options;
    this.emit('checking');
    try {
      const { url, publicKey } = getFeed();
      const chunks: Uint8Array[] = [];
      for await (const chunk of fetchBounded(url, feedEntryName(this.#options), MAX_ENTRY_BYTES))
        chunks.push(chunk);
      const entry = openFeedEntry(Buffer.concat(chunks).toString(), this.#options, publicKey);
      const isNewer = isNewerVersion(currentVersion, entry.version);
      // The downloads of an earlier run are installed by now.
      if (!isNewer && !this.#downloaded && !this.#downloading) await this.#removeDownloads();
      this.#found = isNewer ? { entry, feedUrl: url } : undefined;
      this.emit(isNewer ? 'found' : 'nothingNewer', entry.version);
    } catch (error) {
      this.emit('error', error);
      throw error;
    }
  }

  download(): Promise<void> {
    this.#downloading ??= this.#download().finally(() => {
      this.#downloading = undefined;
    });
    return this.#downloading;
  }

  quitAndInstall({ runAfter }: { runAfter: boolean }): void {
    const { appImagePath, command, quit } = this.#options;
    const release = this.#downloaded;
    if (!release) throw new Error('No update has been downloaded');
    const failureNote = failureNoteOf(release.file);
    if (appImagePath) {
      try {
        swapAppImage(release, appImagePath);
      } catch (error) {
        writeFileSync(failureNote, errorMessage(error));
        throw error;
      }
    } else {
      installDebianPackageAfterExit(
        { ...release, failureNote, command: runAfter ? command : [] },
        (error) => this.emit('error', error),
      );
    }
    quit();
  }

  async #download(): Promise<void> {
    if (!this.#found) throw new Error('No newer version has been found');
    const { entry, feedUrl } = this.#found;
    const { folder, appImagePath } = this.#options;
    if (!entry.file.endsWith(appImagePath ? '.AppImage' : '.deb')) {
      throw new Error(`This installation cannot install ${entry.file}`);
    }
    const file = join(folder, entry.file);
    const cachedDigest = await digestOfFile(file).catch(() => undefined);
    if (cachedDigest !== entry.sha512) await this.#fetchRelease(feedUrl, entry, file);
    const failure = await readFile(failureNoteOf(file), 'utf8').catch(() => undefined);
    this.#downloaded = { file, sha512: entry.sha512 };
    this.emit('downloaded', { version: entry.version, file });
    // A release whose installation has failed stays ready, and the user learns why.
    if (failure !== undefined) this.emit('error', new Error(describeFailure(failure)));
  }

  async #fetchRelease(
    feedUrl: string,
    { file: name, size, sha512 }: FeedEntry,
    file: string,
  ): Promise<void> {
    const { folder } = this.#options;
    const draft = `${file}.partial`;
    await mkdir(folder, { recursive: true });
    const from = await bytesOfFile(draft);
    try {
      const onBytes = (bytes: number) => this.emit('progress', (100 * bytes) / size);
      await writeFile(draft, fetchBounded(feedUrl, name, size, { from, onBytes }), { flag: 'a' });
      if ((await digestOfFile(draft)) !== sha512)
        throw new Error(`${name} is not the file that was signed`);
      await rename(draft, file);
    } catch (error) {
      // The next download goes on where a bad line has cut this one off.
      const bytes = await bytesOfFile(draft);
      if (bytes === 0 || bytes >= size || isFullDiskError(error)) await rm(draft, { force: true });
      throw error;
    }
    await this.#removeDownloads(name);
  }

  /** Frees the room of all downloads but one. A failure stops nothing. */
  async #removeDownloads(keptName?: string): Promise<void> {
    const { folder } = this.#options;
    for (const name of await readdir(folder).catch(() => [])) {
      if (name !== keptName) await rm(join(folder, name)).catch(() => {});
    }
  }
}

function bytesOfFile(path: string): Promise<number> {
  return stat(path).then(
    ({ size }) => size,
    () => 0,
  );
}

/** The file that keeps why an install has failed. It lies beside the download, and goes with it. */
function failureNoteOf(file: string): string {
  return `${file}.failure`;
}

function describeFailure(printed: string): string {
  const text = printed.replace(/\s+/g, ' ').trim().slice(-MAX_SHOWN_FAILURE);
  return `The last install failed: ${text || 'it gave no reason'}`;
}

async function* fetchBounded(
  feedUrl: string,
  name: string,
  maxBytes: number,
  { from = 0, onBytes }: { from?: number; onBytes?(total: number): void } = {},
): AsyncGenerator<Uint8Array> {
  const request = new AbortController();
  const silence = setTimeout(
    () => request.abort(new Error('The update feed did not answer')),
    SILENCE_TIMEOUT_MS,
  );
  try {
    const { ok, status, body } = await fetch(`${feedUrl.replace(/\/$/, '')}/${name}`, {
      signal: request.signal,
      headers: from > 0 ? { range: `bytes=${from}-` } : {},
    }).catch((error) => {
      throw new Error(`The update feed is not reachable: ${errorMessage(error.cause ?? error)}`);
    });
    if (!ok || !body) throw new Error(`The update feed answered ${status} for ${name}`);
    let total = status === 206 ? from : 0;
    let countedBytes = total;
    for await (const chunk of body) {
      total += chunk.length;
      if (total - countedBytes >= BYTES_PER_TIMEOUT) {
        countedBytes = total;
        silence.refresh();
      }
      if (total > maxBytes) throw new Error(`${name} is larger than ${maxBytes} bytes`);
      onBytes?.(total);
      if (total > from) yield chunk.subarray(Math.max(0, chunk.length - (total - from)));
    }
  } finally {
    clearTimeout(silence);
    request.abort();
  }
}
