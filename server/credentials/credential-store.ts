import type { Rotation } from '../../orvel-device/identity/rewrap';
import { hydrateKeys } from '../../sdk/crypto/keys';
import {
  type CredentialRecord,
  completeCredentialRewrap,
  type KeyRotation,
  normalizeCredentialRecord,
  rotateCredentialRecord,
} from '../../sdk/identity/credential-record';
import type { StagedKey } from '../../sdk/identity/staged-key';
import { newid } from '../../sdk/util/ids';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { type Keychain, systemKeychain } from './keychain';
import {
  type Credentials,
  type ExistingDatabaseHooks,
  recordForSignIn,
} from './record-for-sign-in';
import { StoredRecord } from './stored-record';

/** A pairing ceremony's claim on the signed-out state that it found. */
export interface CredentialInstallReservation {
  readonly ownerId: string;
  readonly revision: number;
}

const NO_CREDENTIALS = 'No credentials found. User may not be logged in.';
export const ACCOUNT_IS_STORED =
  'This device already holds an account. Reload the window to open it, or sign out first.';

/** The signed-in identity. Reads take their turn among the changes, so none sees half of one. */
export class CredentialStore {
  readonly #stored: StoredRecord;
  readonly #chain = new KeyedQueue();
  #hooks?: ExistingDatabaseHooks;
  #authRevision = 0;
  /** The reservation whose commit made the latest change, if one did. */
  #lastMutationOwner?: string;
  #activeInstall?: CredentialInstallReservation;

  constructor(keychain: Keychain, environment = process.env) {
    this.#stored = new StoredRecord(keychain, environment);
  }

  setExistingDatabaseHooks(hooks: ExistingDatabaseHooks): void {
    this.#hooks = hooks;
  }

  getCredentialRecord(): Promise<CredentialRecord | undefined> {
    return this.#serializeAuthMutation(() => this.#stored.read());
  }

  async getUserId(): Promise<string | undefined> {
    return (await this.getCredentialRecord())?.userId;
  }

  async getSecretKey(): Promise<string> {
    const record = await this.getCredentialRecord();
    if (!record) throw new Error('No secret key found. User may not be logged in.');
    return record.secretKey;
  }

  async getDbSecret(): Promise<string> {
    const record = await this.getCredentialRecord();
    if (!record) throw new Error(NO_CREDENTIALS);
    return record.dbSecret;
  }

  async isCredentialStoreMutable(): Promise<boolean> {
    await this.getCredentialRecord();
    return this.#stored.isMutable;
  }

  /** Fails where a sign-in could not be stored. Only a write shows that. */
  assertWritable(): Promise<void> {
    return this.#change(() => this.#stored.tryToWrite());
  }

  /** Signs in. Refuses to replace another user's record, which may be the only copy of their secret key. */
  setUserIdAndSecretKey(userId: string, secretKey: string): Promise<void> {
    return this.#changeUnlessReserved(async () => {
      const current = await this.#stored.read();
      if (current && current.userId !== userId) throw new Error(ACCOUNT_IS_STORED);
      await this.#replace(await this.#recordForSignIn({ userId, secretKey }));
    });
  }

  /** The record that signing in would store. It is not stored. */
  prepareCredentialRecord(credentials: Credentials): Promise<CredentialRecord> {
    return this.#serializeAuthMutation(() => this.#recordForSignIn(credentials));
  }

  /** Keeps a database key before any file is made with it, so that the next sign-in opens them in any case. */
  rememberDbSecret(record: CredentialRecord): Promise<void> {
    return this.#change(() => this.#stored.rememberDbSecret(record));
  }

  /** Whether the last who signed out with this database key had another secret key, and has not recovered since. */
  isOfAnother(record: CredentialRecord): Promise<boolean> {
    return this.#serializeAuthMutation(() => this.#stored.isOfAnother(record));
  }

  getStagedKey(userId: string): Promise<StagedKey | undefined> {
    return this.#serializeAuthMutation(async () =>
      this.#stored.isMutable ? this.#stored.readStagedKey(userId) : undefined,
    );
  }

  setStagedKey(userId: string, staged: StagedKey | undefined): Promise<void> {
    return this.#changeUnlessReserved(() => this.#stored.writeStagedKey(userId, staged));
  }

  rotateStoredSecretKey(next: KeyRotation): Promise<CredentialRecord> {
    return this.#changeUnlessReserved(async () => {
      const current = await this.#stored.read();
      if (!current) throw new Error(NO_CREDENTIALS);
      const rotated = rotateCredentialRecord(current, next);
      const { at = new Date(), secretKey: newSecretKey } = next;
      const issuedAt = at.toISOString();
      await this.#stored.keepRotation({ oldSecretKey: current.secretKey, newSecretKey, issuedAt });
      await this.#replace(rotated);
      return rotated;
    });
  }

  /** Keeps the rotations that other devices have made. Those of this one are kept as they are made. */
  keepRotations(rotations: readonly Rotation[]): Promise<void> {
    return this.#serializeAuthMutation(async () => {
      if (!this.#stored.isMutable) return;
      for (const rotation of rotations) await this.#stored.keepRotation(rotation);
    });
  }

  /**
   * The rotations that some of the user's data has yet to go through, oldest first: one that was cut short, and
   * all since a backup was made, which brings back a profile under an earlier key. The oldest is noted in the
   * record until `completeStoredRewrap`, since the profile changes before all else has.
   */
  unfinishedRotations(record: CredentialRecord, profileKey?: string): Promise<Rotation[]> {
    return this.#serializeAuthMutation(async () => {
      const { secretKey, rewrapFrom } = record;
      const isCurrent = !rewrapFrom && profileKey === hydrateKeys(secretKey).publicKey;
      if (isCurrent || !this.#stored.isMutable) return [];

      const rotations = await this.#stored.readRotations(secretKey);
      const startKeys = [rewrapFrom?.publicKey, profileKey];
      const start = rotations.findIndex(({ oldSecretKey }) =>
        startKeys.includes(hydrateKeys(oldSecretKey).publicKey),
      );
      if (start < 0) return [];
      const unfinished = rotations.slice(start);
      const oldest = hydrateKeys(unfinished[0]!.oldSecretKey);
      // No record is stored yet while a pairing boots.
      const stored = await this.#stored.read();
      if (stored?.secretKey === secretKey && oldest.publicKey !== rewrapFrom?.publicKey) {
        await this.#replace(normalizeCredentialRecord({ ...stored, rewrapFrom: oldest }));
      }
      return unfinished;
    });
  }

  completeStoredRewrap(): Promise<void> {
    return this.#serializeAuthMutation(async () => {
      const current = await this.#stored.read();
      if (!current?.rewrapFrom) return;
      this.#assertMutable();
      await this.#replace(completeCredentialRewrap(current));
    });
  }

  clearUserIdAndSecretKey(): Promise<void> {
    return this.#changeUnlessReserved(async () => {
      await this.#dropStagedCopy();
      await this.#replace(undefined);
    });
  }

  reserveCredentialInstall(): Promise<CredentialInstallReservation> {
    return this.#change(async () => {
      if (this.#activeInstall) throw new Error('Credential installation is already in progress');
      if (await this.#stored.read()) throw new Error('Credentials are already installed');
      this.#activeInstall = { ownerId: newid(), revision: this.#authRevision };
      return { ...this.#activeInstall };
    });
  }

  /** Answers the revision with which this commit can be rolled back. */
  commitCredentialInstall(
    reservation: CredentialInstallReservation,
    { userId, secretKey, dbSecret }: Credentials & { dbSecret?: string },
    signal?: AbortSignal,
  ): Promise<number> {
    return this.#change(async () => {
      const isHeld = this.#isActive(reservation) && reservation.revision === this.#authRevision;
      if (!isHeld || (await this.#stored.read()) || signal?.aborted) {
        throw new Error('Credential installation reservation was lost');
      }
      const record = dbSecret
        ? { userId, secretKey, dbSecret }
        : await this.#recordForSignIn({ userId, secretKey });
      await this.#replace(record, reservation.ownerId);
      this.#activeInstall = undefined;
      return this.#authRevision;
    });
  }

  /** Drops a reservation, or the record that its commit has stored, unless somebody has changed that since. */
  rollbackCredentialInstall(
    reservation: CredentialInstallReservation,
    committedRevision?: number,
  ): Promise<void> {
    return this.#change(async () => {
      if (this.#isActive(reservation)) {
        this.#activeInstall = undefined;
        return;
      }
      const isUntouched =
        committedRevision === this.#authRevision && this.#lastMutationOwner === reservation.ownerId;
      if (isUntouched) await this.#replace(undefined);
    });
  }

  #changeUnlessReserved<Result>(link: () => Promise<Result>): Promise<Result> {
    return this.#change(() => {
      if (this.#activeInstall) throw new Error('Credential installation is in progress');
      return link();
    });
  }

  #change<Result>(link: () => Promise<Result>): Promise<Result> {
    return this.#serializeAuthMutation(() => {
      this.#assertMutable();
      return link();
    });
  }

  #serializeAuthMutation<Result>(link: () => Promise<Result>): Promise<Result> {
    return this.#chain.run('keychain', link);
  }

  /** Deletes a staged key that the user has by now. A change that was cut short leaves it, even past sign-out. */
  async #dropStagedCopy(): Promise<void> {
    const record = await this.#stored.read();
    const staged = record && (await this.#stored.readStagedKey(record.userId));
    if (record && staged?.secretKey === record.secretKey) {
      await this.#stored.writeStagedKey(record.userId, undefined);
    }
  }

  #assertMutable(): void {
    if (this.#stored.isMutable) return;
    throw new Error('Cannot change user id and secret key when loaded from environment variables');
  }

  #isActive({ ownerId, revision }: CredentialInstallReservation): boolean {
    return this.#activeInstall?.ownerId === ownerId && this.#activeInstall.revision === revision;
  }

  #recordForSignIn(credentials: Credentials): Promise<CredentialRecord> {
    return recordForSignIn(credentials, this.#stored, this.#hooks);
  }

  async #replace(record: CredentialRecord | undefined, ownerId?: string): Promise<void> {
    await (record ? this.#stored.write(record) : this.#stored.delete());
    this.#authRevision++;
    this.#lastMutationOwner = ownerId;
  }
}

export const credentialStore = new CredentialStore(systemKeychain('Orvel Safe Storage'));
