import type { Rotation } from '../../orvel-device/identity/rewrap';
import { decryptData, encryptData } from '../../sdk/crypto/boxes';
import { hashValue } from '../../sdk/crypto/hashes';
import { hydrateKeys } from '../../sdk/crypto/keys';
import {
  type CredentialRecord,
  normalizeCredentialRecord,
  parseCredentialRecord,
  serializeCredentialRecord,
} from '../../sdk/identity/credential-record';
import { isRecovered, parseStagedKey, type StagedKey } from '../../sdk/identity/staged-key';
import { takeIdentity } from '../base/identity-environment';
import type { Keychain } from './keychain';

const RECORD_ACCOUNT = 'Orvel Key';
const TRIAL_ACCOUNT = 'Orvel Trial';
/** The names under which a user's database keys are kept. Mostly there is only the first, which has no number. */
const dbSecretAccount = (userId: string, index: number) =>
  `Orvel DB Secret ${userId}${index > 0 ? ` ${index + 1}` : ''}`;
const ownerAccount = ({ dbSecret }: CredentialRecord) => `Orvel Owner ${hashValue(dbSecret)}`;
const stagedKeyAccount = (userId: string) => `Orvel Staged Key ${userId}`;
const keyBeforeAccount = (secretKey: string) =>
  `Orvel Key Before ${hydrateKeys(secretKey).publicKey}`;
const ownerMark = ({ secretKey, dbSecret }: CredentialRecord) => hashValue(secretKey + dbSecret);

/** Keeps the credential record in the keychain, unless the environment brought one. */
export class StoredRecord {
  readonly #keychain: Keychain;
  readonly #environment: NodeJS.ProcessEnv;
  #cached?: CredentialRecord;
  #isFromEnvironment = false;

  constructor(keychain: Keychain, environment: NodeJS.ProcessEnv) {
    this.#keychain = keychain;
    this.#environment = environment;
  }

  get isMutable(): boolean {
    const { SECRET_KEY, USER_ID } = this.#environment;
    return !this.#isFromEnvironment && !SECRET_KEY && !USER_ID;
  }

  async read(): Promise<CredentialRecord | undefined> {
    this.#cached ??=
      this.#takeFromEnvironment() ??
      parseCredentialRecord(await this.#keychain.get(RECORD_ACCOUNT)) ??
      undefined;
    return this.#cached;
  }

  /** The keys of the user's databases, latest last. They outlive sign-out, so that the same user finds these again. */
  async rememberedDbSecrets(userId: string): Promise<string[]> {
    const dbSecrets: string[] = [];
    for (;;) {
      const dbSecret = await this.#keychain.get(dbSecretAccount(userId, dbSecrets.length));
      if (!dbSecret) return dbSecrets;
      dbSecrets.push(dbSecret);
    }
  }

  async write(record: CredentialRecord): Promise<void> {
    await this.rememberDbSecret(record); // first: the record alone may be lost
    await this.#keychain.set(RECORD_ACCOUNT, serializeCredentialRecord(record));
    this.#cached = record;
  }

  async tryToWrite(): Promise<void> {
    await this.#keychain.set(TRIAL_ACCOUNT, 'trial');
    await this.#keychain.delete(TRIAL_ACCOUNT);
  }

  async delete(): Promise<void> {
    const record = await this.read();
    if (record) {
      await this.rememberDbSecret(record); // the record may hold a secret that was never remembered apart
      await this.#keychain.set(ownerAccount(record), ownerMark(record));
    }
    await this.#keychain.delete(RECORD_ACCOUNT);
    this.#cached = undefined;
  }

  async isOfAnother(record: CredentialRecord): Promise<boolean> {
    const mark = await this.#keychain.get(ownerAccount(record));
    if (!mark || mark === ownerMark(record)) return false;
    return !isRecovered(record.secretKey, await this.readStagedKey(record.userId));
  }

  /** Keeps a replaced key, sealed for the new one. Once the new one is signed out, nobody can open it. */
  async keepRotation({ newSecretKey, ...replaced }: Rotation): Promise<void> {
    const account = keyBeforeAccount(newSecretKey);
    if (await this.#keychain.get(account)) return;
    await this.#keychain.set(account, encryptData(replaced, newSecretKey));
  }

  /** The rotations that led to this key, oldest first. */
  async readRotations(newSecretKey: string): Promise<Rotation[]> {
    const sealed = await this.#keychain.get(keyBeforeAccount(newSecretKey));
    if (!sealed) return [];
    const replaced = decryptData<Omit<Rotation, 'newSecretKey'>>(sealed, newSecretKey);
    return [...(await this.readRotations(replaced.oldSecretKey)), { ...replaced, newSecretKey }];
  }

  async readStagedKey(userId: string): Promise<StagedKey | undefined> {
    return parseStagedKey(await this.#keychain.get(stagedKeyAccount(userId)));
  }

  async writeStagedKey(userId: string, staged: StagedKey | undefined): Promise<void> {
    const account = stagedKeyAccount(userId);
    await (staged
      ? this.#keychain.set(account, JSON.stringify(staged))
      : this.#keychain.delete(account));
  }

  /** Keeps a database key beside the earlier ones, which may open other files, or those of a backup. */
  async rememberDbSecret({ userId, dbSecret }: CredentialRecord): Promise<void> {
    const remembered = await this.rememberedDbSecrets(userId);
    if (remembered.includes(dbSecret)) return;
    await this.#keychain.set(dbSecretAccount(userId, remembered.length), dbSecret);
  }

  #takeFromEnvironment(): CredentialRecord | undefined {
    const { USER_ID: userId, SECRET_KEY: secretKey, DB_SECRET: dbSecret } = this.#environment;
    if (!secretKey) return undefined;
    if (!userId) throw new Error('USER_ID must be set if SECRET_KEY is set in environment');
    takeIdentity(this.#environment);
    this.#isFromEnvironment = true;
    return normalizeCredentialRecord({ userId, secretKey, dbSecret });
  }
}
