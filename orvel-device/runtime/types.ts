import type { StagedKey } from '../../sdk/identity/staged-key';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import type { Rotation } from '../identity/rewrap';

/** One store's file. It opens on first use. */
export interface StoreDatabase extends TransactionalDatabase {
  close(): void;
}

/** Makes a new database object for a group's store; without an id, for the personal one. */
export type DatabaseFactory = (groupId?: string) => StoreDatabase;

export interface StoreFile {
  /** Absent for the personal store. */
  groupId?: string;
  bytes: number;
  /** Absent when the store has no write-ahead log. */
  journalBytes?: number;
}

/** The files of one user's stores. */
export interface DatabaseFiles {
  /** Waits until this process has them to itself. */
  lock(): Promise<{ release(): void }>;
  list(): StoreFile[];
  delete(groupId: string): void;
  /** Reads all of a large file, which takes minutes. The chunks are those of all the user's files. */
  isDamaged(file: { groupId: string } | 'chunks'): Promise<boolean>;
  /** Renames a file that is there, deleting nothing, and answers its new path. The next use begins a new one. */
  setAside(file: Pick<StoreFile, 'groupId'> | 'chunks'): string;
  /** Answers where a new database of the chunks may be made, and deletes what an earlier try has left there. */
  clearNewChunks(): string;
  /** Puts the new database of the chunks in the old one's place. Renames the old one, and answers its new path. */
  replaceChunks(): string;
}

export interface RuntimeCredentialStore {
  /** The key changes that some data has yet to go through, oldest first. `profileKey` is the key on the profile. */
  unfinishedRotations(profileKey?: string): Promise<Rotation[]>;
  /** Keeps key changes of the user's other devices too, so that a backup from before them can go through them. */
  keepRotations(rotations: readonly Rotation[]): Promise<void>;
  completeRewrap(): Promise<void>;
  getStagedKey?(): Promise<StagedKey | undefined>;
  setStagedKey?(staged: StagedKey | undefined): Promise<void>;
}
