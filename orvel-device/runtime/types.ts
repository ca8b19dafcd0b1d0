import type { StagedKey } from '../../sdk/identity/staged-key';
import type { TransactionalDatabase } from '../../sdk/orm/types';
import type { ReopenedRotation } from '../identity/finish-rotation';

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
  /**
   * Renames a file that has proved damaged in use, deleting nothing, and answers its new path. The next
   * use begins a new one. The chunks are those of all the user's files.
   */
  setAsideIfDamaged(file: { groupId: string } | 'chunks'): string | undefined;
}

export interface RuntimeCredentialStore {
  /**
   * What has yet to move from a replaced key to the next, oldest first, for a profile under this one. None
   * while booting for a pairing, whose record is not stored yet.
   */
  reopenRotations(profileKey?: string): Promise<ReopenedRotation[]>;
  completeRewrap(): Promise<void>;
  getStagedKey?(): Promise<StagedKey | undefined>;
}
