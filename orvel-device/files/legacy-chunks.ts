import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isStorableHash } from '../../sdk/data/files/chunk-store';

export interface LegacyChunksOptions {
  userId: string;
  legacyFilesDir: string;
  /** The accounts that share the folder. */
  localAccountIds(): string[];
  migrationRecordPath(userId: string): string;
}

/** The folder where older builds kept the chunks of all accounts, in the clear, each in a file named by its hash. */
export class LegacyChunks {
  readonly location: string;
  readonly #options: LegacyChunksOptions;

  constructor(options: LegacyChunksOptions) {
    this.location = join(options.legacyFilesDir, 'file_chunks');
    this.#options = options;
  }

  exists(): boolean {
    return existsSync(this.location);
  }

  /** Whatever lies under that name: the bytes are not verified. */
  async read(hash: string): Promise<Uint8Array | undefined> {
    if (!isStorableHash(hash)) return undefined;
    try {
      return await readFile(join(this.location, hash));
    } catch (error) {
      if (['ENOENT', 'ENOTDIR', 'ENAMETOOLONG'].includes(Object(error).code)) return undefined;
      throw error;
    }
  }

  isMigrated(userId = this.#options.userId): boolean {
    return existsSync(this.#options.migrationRecordPath(userId));
  }

  async recordMigration(result: object): Promise<void> {
    const path = this.#options.migrationRecordPath(this.#options.userId);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(`${path}.partial`, JSON.stringify(result, null, 2));
    await rename(`${path}.partial`, path);
  }

  /** The accounts for which the folder may hold the only copy. */
  unmigratedAccountIds(): string[] {
    const accountIds = new Set([this.#options.userId, ...this.#options.localAccountIds()]);
    return [...accountIds].filter((userId) => !this.isMigrated(userId));
  }

  /** Takes the chunks only: the folder around them may be one that the user chose. */
  async remove(): Promise<{ removed: boolean; location?: string }> {
    if (!this.exists()) return { removed: false };
    const waiting = this.unmigratedAccountIds();
    if (waiting.length > 0) {
      throw new Error(
        `The legacy chunks are still needed by accounts that have not migrated: ${waiting.join(', ')}`,
      );
    }
    await rm(this.location, { recursive: true, force: true });
    return { removed: true, location: this.location };
  }
}
