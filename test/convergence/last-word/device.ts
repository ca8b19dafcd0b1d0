import { AsyncLocalStorage } from 'node:async_hooks';
import type { FileService } from '../../../orvel-device/files/file-service';
import type { HostChunkStorage } from '../../../orvel-device/files/host-chunk-storage';
import { finishRotation } from '../../../orvel-device/identity/finish-rotation';
import {
  inheritFromRetiredKeys,
  leaveRetiredKey,
} from '../../../orvel-device/identity/retired-key';
import type { Rotation } from '../../../orvel-device/identity/rewrap';
import type { InviteContext } from '../../../orvel-device/invites/invite-context';
import { InviteRows } from '../../../orvel-device/invites/invite-rows';
import { renewInvites } from '../../../orvel-device/invites/renewing';
import { tidyInvites } from '../../../orvel-device/invites/upkeep';
import { installSigners } from '../../../orvel-device/runtime/signers';
import { createDataSourceFactory } from '../../../orvel-device/store/data-source-factory';
import { changesAuthority } from '../../../orvel-device/store/table-kinds';
import { groupAccessRules, localGroupAccess } from '../../../orvel-device/sync/group-access';
import { UserContext } from '../../../sdk/context/user-context';
import { newKeys } from '../../../sdk/crypto/keys';
import { authorityOf, isGroupMember } from '../../../sdk/data/authority/authority';
import { setChunkStore } from '../../../sdk/data/files/chunk-registry';
import type { ChunkStore } from '../../../sdk/data/files/chunk-store';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { keySucceeds } from '../../../sdk/data/users/signing';
import { Users } from '../../../sdk/data/users/users';
import { Device as LocalDevice } from '../../../sdk/device-links/device';
import { getTrustLevelFn } from '../../../sdk/device-links/trust';
import type { Table } from '../../../sdk/orm/table/table';
import type { ITableMetaData } from '../../../sdk/orm/types';
import { TrustLevel } from '../../../sdk/system/levels';
import { isDeterministicPvarId, newid } from '../../../sdk/util/ids';
import type { DBServer } from '../../../server/database/db-server';
import { testChunkStorage, testFileService } from '../../support/files';
import { notesMetaData } from '../../support/notes-table';
import { type Identity, type Person, withSecretsOf } from '../../support/people';
import { votesDefinition } from '../../support/signed-table';
import { type Interceptor, SyncedStore } from '../../support/synced-stores';
import { FaultyDisk, readImage, returnDisk, takeDisk, writeImage } from '../disk';
import { withClock } from './clocks';
import type { Act, Thing } from './ledger';

/** Somebody with devices, and the key that they have now. */
export interface Human {
  readonly name: string;
  identity: Identity;
  readonly devices: Device[];
}

let runCount = 0;
const acting = new AsyncLocalStorage<Device>();

/** A machine with its disks and its clock, and what a host does on it by itself. */
export class Device {
  deviceId = newid();
  readonly name: string;
  readonly human: Human;
  /** Its own idea of the user's key, which may be an earlier one. */
  identity: Identity;
  person!: Person;
  personal!: SyncedStore;
  /** Of the group in which all meet, once it is there. */
  group: SyncedStore | undefined;
  skewMs = 0;
  readonly #world: { time: number };
  #known = { personal: new Set<Act>(), group: new Set<Act>() };
  /** Of what is known, that which a signed row says that does not stand here, nor a later one. */
  #uncounted: ReadonlySet<Act> = new Set();
  #disks: { personal: DBServer; group: DBServer } | undefined;
  #groupId: string | undefined;
  /** Only once its user has to do with files. */
  #chunks: HostChunkStorage | undefined;
  #files: FileService | undefined;
  /** One that was broken off. */
  #rotation: Rotation | undefined;
  #commitsBeforeKill = Number.POSITIVE_INFINITY;
  #fate: 'die' | 'fail' = 'die';

  constructor(world: { time: number }, human: Human, name: string) {
    this.#world = world;
    this.human = human;
    this.identity = human.identity;
    this.name = name;
  }

  readonly now = () => this.#world.time + this.skewMs;

  /** All that has reached this device's copy of the store in which the thing is. */
  knownOf({ personalTo }: Pick<Thing, 'personalTo'>): Set<Act> {
    return this.#known[personalTo ? 'personal' : 'group'];
  }

  /** All of that which its user could see when the device was last started or has read another one. */
  countedOf(thing: Pick<Thing, 'personalTo'>): ReadonlySet<Act> {
    return new Set([...this.knownOf(thing)].filter((act) => !this.#uncounted.has(act)));
  }

  /** How the row is dated that says it on this device, or 0. */
  signedAt({ signedRow }: Pick<Thing, 'signedRow'>): number {
    if (!signedRow || !this.group) return 0;
    const { tableName, recordId } = signedRow;
    const { dataContext, sync } = this.group;
    if (!sync.store.hasTable(tableName)) return 0; // nor is it built before its first use
    const { primaryKeyName } = dataContext.tableContainer.getTableByName(tableName);
    const sql = `SELECT signedAt FROM ${tableName} WHERE ${primaryKeyName} = ?`;
    return sync.store.db.getSync<{ signedAt: number }>(sql, [recordId])?.signedAt ?? 0;
  }

  get inviteContext(): InviteContext {
    const { userContext } = this.person;
    const { userId, keys, user } = this.identity;
    const localDevice = new LocalDevice(userId, this.deviceId, keys, { userName: user.name });
    const rows = new InviteRows(userContext);
    const connectionManager = { getLinks: () => [] };
    const networkManager = { connectToDevice: async () => undefined };
    const network = { connectionManager, networkManager };
    return { userContext, localDevice, rows, network } as unknown as InviteContext;
  }

  /** Does something as this device: by its clock, and with its user's keys. */
  run<Result>(work: () => Promise<Result>): Promise<Result> {
    const clock = { now: this.now, trueTime: () => this.#world.time };
    return acting.run(this, () => withClock(clock, () => withSecretsOf(this.identity, work)));
  }

  /** In the order of a host's start: all that it does by itself comes before it reads any other device. */
  async start(): Promise<void> {
    const disks = this.#disks ?? { personal: await takeDisk(), group: await takeDisk() };
    this.#disks = disks;
    await this.run(async () => {
      const { userId, keys, user } = this.identity;
      const localUser = localGroupAccess(userId, () => this.person.userContext);
      const databases = {
        personal: this.#running(disks.personal),
        group: this.#running(disks.group),
      };
      const factory = createDataSourceFactory(
        (groupId) => databases[groupId ? 'group' : 'personal'],
        { now: this.now, localUser },
      );
      const userContext = new UserContext(userId, factory, false, `${++runCount}:`);
      await userContext.loadingPromise;
      userContext.deviceId(this.deviceId);
      const personal = userContext.userDataContext;
      const databaseOf = (groupId?: string) => disks[groupId ? 'group' : 'personal'];
      const close = () => userContext.dispose();
      this.person = { ...this.identity, userContext, personal, databaseOf, close };
      if (this.#rotation) await finishRotation(userContext, this.#rotation);
      this.#rotation = undefined;
      if (!(await Users(personal).get(userId))) await Users(personal).save({ ...user });
      await userContext.syncUserAndGroupObjects(userId, keys);
      await inheritFromRetiredKeys({ userContext, keys });
      this.personal = await this.#open(null);
      // As the engine does: a group's rows are judged by whom the user knows, too.
      this.personal.sync.store.onCommit((summary) => {
        if (changesAuthority(summary)) this.group?.sync.noteAuthorityChange();
      });
      if (this.#groupId) await this.openGroup(this.#groupId);
      if (this.#chunks) this.#serveFiles();
      await this.keepUp();
    });
    this.#lookAtRows();
  }

  /** The contents of files on this device. */
  get chunks(): HostChunkStorage {
    this.#chunks ??= testChunkStorage(this.now);
    this.#serveFiles();
    return this.#chunks;
  }

  async openGroup(groupId: string): Promise<void> {
    this.#groupId = groupId;
    this.group = await this.#open(groupId);
    for (const metaData of [notesMetaData(), votesDefinition(['poll'])]) await this.table(metaData);
  }

  /** One of the group's. */
  table(metaData: ITableMetaData): Promise<Table> {
    return this.group!.table(metaData);
  }

  /** What a host does by itself while it runs. */
  async keepUp(): Promise<void> {
    await renewInvites(this.inviteContext);
    await tidyInvites(this.inviteContext.rows);
    for (const { sync } of this.#stores()) await sync.deleteOldHistoryIfDue();
    await this.collectFiles();
  }

  /** As once a day. Nobody is waited for. */
  async collectFiles(): Promise<void> {
    if (!this.#chunks) return;
    const { state, reason } = await this.#files!.collect();
    if (state !== 'completed') throw new Error(`files are not collected: ${reason}`);
  }

  /** A host that runs looks at its clock each minute, and so just before and after. */
  async setClock(skewMs: number): Promise<void> {
    await this.#eachMinute();
    this.skewMs = skewMs;
    await this.#eachMinute();
  }

  async #eachMinute(): Promise<void> {
    await this.run(async () => {
      for (const { sync } of this.#stores()) await sync.correctClock();
    });
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
    await this.run(() => this.#moveOldVariables());
  }

  async stop(): Promise<void> {
    await this.#files?.dispose();
    this.#files = undefined;
    for (const { sync } of this.#stores()) await sync.dispose();
    this.person.close();
  }

  /** Answers how to put the device back to what it is now. */
  backUp(): () => Promise<boolean> {
    const { personal, group } = this.#disks!;
    const images = { personal: readImage(personal), group: readImage(group) };
    const known = { personal: new Set(this.#known.personal), group: new Set(this.#known.group) };
    const { identity } = this;
    return async () => {
      if (identity !== this.identity) return false;
      await this.stop();
      writeImage(personal, images.personal);
      writeImage(group, images.group);
      this.#known = { personal: new Set(known.personal), group: new Set(known.group) };
      await this.start();
      return true;
    };
  }

  /** Only the stores of the groups are left. The user signs in, and another device of theirs is near. */
  async losePersonalStore(other: Device): Promise<void> {
    await this.stop();
    writeImage(this.#disks!.personal, []);
    this.#known.personal.clear();
    const groupId = this.#groupId;
    this.#groupId = undefined;
    this.group = undefined;
    await this.start();
    await this.pullFrom(other);
    if (!groupId) return;
    await this.run(() => this.openGroup(groupId));
    await this.pullFrom(other);
  }

  /** Another machine in its place, without stores and key. The files stay: often nobody else has them. */
  async replace(): Promise<void> {
    await this.stop();
    for (const disk of Object.values(this.#disks!)) writeImage(disk, []);
    this.#known = { personal: new Set(), group: new Set() };
    this.#groupId = undefined;
    this.group = undefined;
    this.deviceId = newid();
    this.identity = this.human.identity;
    await this.start();
  }

  /** After it, nothing is left of the device. */
  async scrap(): Promise<void> {
    await this.stop().catch(() => {});
    for (const disk of Object.values(this.#disks ?? {})) returnDisk(disk);
    this.#disks = undefined;
    this.#chunks?.close();
    // What a process keeps, such as an anchor's answer, remembers the device that asked.
    this.#chunks = undefined;
    this.group = undefined;
    Object.assign(this, { person: undefined, personal: undefined });
  }

  /** With a number, the program is killed after so many commits, and the next start goes on with it. */
  async rotate(commitsBeforeKill = this.#commitsBeforeKill): Promise<void> {
    const { userId, keys, user } = this.identity;
    const next = { userId, keys: newKeys(), user };
    const issuedAt = new Date(this.now()).toISOString();
    const rotation = { oldSecretKey: keys.secretKey, newSecretKey: next.keys.secretKey, issuedAt };
    this.identity = next; // from here on the keychain has the new key
    const finish = () => this.run(() => finishRotation(this.person.userContext, rotation));
    const isFinished = await this.survives(finish, commitsBeforeKill);
    if (!isFinished) this.#rotation = rotation;
    await this.restart();
    this.identity = { ...next, user: (await Users(this.person.personal).get(userId))! };
    this.human.identity = this.identity;
  }

  /** From the cut until `survives` or `cutShort` ends. */
  get isCut(): boolean {
    return this.#commitsBeforeKill < 0;
  }

  /** Kills the program after so many commits, if the work takes as many. Start it again if this is false. */
  async survives(
    work: () => Promise<unknown>,
    commits = Number.POSITIVE_INFINITY,
  ): Promise<boolean> {
    this.#commitsBeforeKill = commits;
    try {
      await work().catch((error) => {
        if (!this.isCut) throw error;
      });
      return !this.isCut;
    } finally {
      this.#commitsBeforeKill = Number.POSITIVE_INFINITY;
    }
  }

  /**
   * Kills the program before one of its writes, or fills its disk then. Answers whether the user was told that
   * the work is done. Start it again afterwards.
   */
  async cutShort(
    work: () => Promise<unknown>,
    writes: number,
    fate: 'die' | 'fail',
  ): Promise<boolean> {
    this.#fate = fate;
    let isRefused = false;
    const refusable = () =>
      work().catch((error) => {
        isRefused = true;
        throw error;
      });
    const isWhole = await this.survives(refusable, writes);
    this.#fate = 'die';
    return fate === 'die' ? isWhole : !isRefused;
  }

  /** The anchors tell it of a newer key, and its user signs in with that. */
  async pairAgain(): Promise<void> {
    const { userId, keys } = this.identity;
    const { identity } = this.human;
    if (keys.publicKey === identity.keys.publicKey) return;
    const [oldPublicKey, newPublicKey] = [keys.publicKey, identity.keys.publicKey];
    const notice = { userId, oldPublicKey, newPublicKey, detectedAt: '' };
    await this.run(() => leaveRetiredKey({ userContext: this.person.userContext, keys }, notice));
    await this.stop();
    this.identity = identity;
    await this.start();
  }

  async lets({ deviceId, identity }: Device): Promise<boolean> {
    const { keys, userId } = this.identity;
    const rate = getTrustLevelFn({ userId, ...keys }, undefined, this.person.userContext);
    const { publicKey, publicBoxKey, name } = identity.user;
    const remote = { userId: identity.userId, publicKey, publicBoxKey, deviceId, userName: name };
    return this.run(async () => (await rate(remote, true)) >= TrustLevel.Unknown);
  }

  /** Whether it has heard by itself, and not only from an Admin, that somebody has the key of that device. */
  knowsKeyOf({ identity: { userId, keys } }: Device): Promise<boolean> {
    return this.run(async () => {
      const { userRows } = await authorityOf(this.group!.dataContext);
      const record = userRows.get(userId)?.record;
      return !!record && keySucceeds(record, keys.publicKey);
    });
  }

  /** As a member of the group, under the key that the other has now. */
  counts({ identity: { userId, keys } }: Device): Promise<boolean> {
    const { publicKey } = keys;
    return this.run(async () =>
      isGroupMember(await authorityOf(this.group!.dataContext), { userId, publicKey }),
    );
  }

  /** Reads every store that both have. False if some of that has to wait. */
  async pullFrom(other: Device, { isChecked = false } = {}): Promise<boolean> {
    let isAll = true;
    const line: Interceptor = (_name, request, pass) => other.run(() => pass(request));
    const pull = async (name: 'personal' | 'group') => {
      const [store, source] = [this[name], other[name]];
      if (!store || !source) return;
      const isOffered = await other.run(() => source.sync.mayRead(store));
      const isRead = await this.run(() => store.meet(source, isOffered, line));
      if (isChecked) await this.run(() => store.sync.repairGap(source.asPeerOf(store, line)));
      if (isRead) {
        for (const act of other.#known[name]) this.#known[name].add(act);
      } else isAll = false;
    };
    if (this.human === other.human) {
      await pull('personal');
      const { userContext } = this.person;
      await this.run(() => inheritFromRetiredKeys({ userContext, keys: this.identity.keys }));
    }
    await pull('group');
    this.#lookAtRows();
    return isAll;
  }

  #lookAtRows(): void {
    const counts = (act: Act) => act.skewMs !== 0 || this.signedAt(act.thing) >= act.signedAt;
    this.#uncounted = new Set([...this.#known.group].filter((act) => !counts(act)));
  }

  /** What becomes of the program at its next write, to a store or elsewhere. */
  readonly fateAtWrite = (isCommit = true): 'die' | 'fail' | undefined => {
    if (isCommit && this.#commitsBeforeKill >= 0) this.#commitsBeforeKill--;
    return this.isCut ? this.#fate : undefined;
  };

  #running(disk: DBServer): FaultyDisk {
    return new FaultyDisk(disk, this.fateAtWrite);
  }

  #serveFiles(): void {
    const storedGroupIds = () => (this.#groupId ? [this.#groupId] : []);
    this.#files ??= testFileService(this.person, { storage: this.#chunks, storedGroupIds });
  }

  #stores(): SyncedStore[] {
    return this.group ? [this.personal, this.group] : [this.personal];
  }

  #open(groupId: string | null): Promise<SyncedStore> {
    return SyncedStore.open({
      ...{ user: this.person, deviceId: this.deviceId, groupId },
      publicKey: this.identity.keys.publicKey,
      rules: groupAccessRules(() => this.identity.keys),
    });
  }

  /** As a newer version of the program does, which names them by an id of their own. */
  async #moveOldVariables(): Promise<void> {
    const variables = PersistentVars(this.person.personal);
    for (const row of await variables.list({ scope: 'user' })) {
      if (!isDeterministicPvarId(row.persistentVarId)) await variables.migrateLegacyId(row);
    }
  }
}

/** The signed tables of every device sign as its user. */
export function signAsActing(): void {
  installSigners((userId) => {
    const { identity } = acting.getStore()!;
    return identity.userId === userId ? identity.keys.secretKey : '';
  });
}

/** A process has one chunk store: each device finds its own there. */
export function keepFilesOfActing(): void {
  const get = (_: unknown, name: keyof ChunkStore) => {
    const { chunks } = acting.getStore()!;
    const member: unknown = chunks[name];
    return typeof member === 'function' ? member.bind(chunks) : member;
  };
  setChunkStore(new Proxy({} as ChunkStore, { get } as ProxyHandler<ChunkStore>));
}
