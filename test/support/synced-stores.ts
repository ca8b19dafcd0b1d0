import { installHostCodecs } from '../../orvel-device/native/codecs';
import { type Change, type ChangeContent, makeChange } from '../../orvel-device/store/change';
import { CHANGE_COLUMNS, HELD } from '../../orvel-device/store/change-log';
import { changesToBytes } from '../../orvel-device/sync/exchange/protocol';
import type { SyncLink } from '../../orvel-device/sync/exchange/sync-link';
import { StoreSync } from '../../orvel-device/sync/store-sync';
import type { SyncEngine } from '../../orvel-device/sync/sync-engine';
import type { SyncCall, SyncPeer, SyncRules } from '../../orvel-device/sync/types';
import type { DataContext } from '../../sdk/context/data-context';
import { txDecode, txEncode } from '../../sdk/crypto/payload';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import { type GroupMember, groupMembersTableName } from '../../sdk/data/groups/members';
import type { Table } from '../../sdk/orm/table/table';
import type { ITableMetaData, Row } from '../../sdk/orm/types';
import { AccessLevel } from '../../sdk/system/levels';
import { idFromKey, MAX_ID, newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import '../../sdk/write-checks/built-in-checks';
import { tableWriteCheckFor } from '../../sdk/write-checks/signed-tables';
import { openTestUser, type TestUser, type TestUserOptions } from './user-context';

installHostCodecs();

export const TEST_GROUP_ID = idFromKey('synced group');

/** Everybody is a Writer, and every key the user's own. */
export const OPEN_SYNC_RULES: SyncRules = {
  accessLevelOf: async () => AccessLevel.Writer,
  isOwnKey: () => true,
  writeCheckFor: tableWriteCheckFor,
};

export interface SyncedStoreOptions extends TestUserOptions {
  deviceId?: string;
  publicKey?: string;
  /** `TEST_GROUP_ID` unless given; null for the personal store. */
  groupId?: string | null;
  rules?: Partial<SyncRules>;
  /** Stores that are open already, such as a `Person`'s. */
  user?: TestUser;
}

/** Stands between a caller and the store that answers, to watch, delay, fail or forge. */
export type Interceptor = (
  name: SyncCall,
  request: Row,
  pass: (request?: Row) => Promise<Row>,
) => Promise<unknown>;

/** One device's copy of one encrypted store. It has no timers: it pulls when a test says so. */
export class SyncedStore implements DeviceIdentity {
  readonly deviceId: string;
  readonly userId: string;
  readonly publicKey: string;
  readonly user: TestUser;
  readonly dataContext: DataContext;
  readonly sync: StoreSync;
  readonly #options: SyncedStoreOptions;

  static async open(given: SyncedStoreOptions = {}): Promise<SyncedStore> {
    const options = { deviceId: newid(), userId: newid(), storeId: newid(), ...given };
    const { groupId = TEST_GROUP_ID, rules } = options;
    const user = options.user ?? (await openTestUser(options));
    const dataContext = user.userContext.getDataContext(groupId ?? undefined);
    const sync = await StoreSync.open(dataContext, { ...OPEN_SYNC_RULES, ...rules });
    return new SyncedStore(options, user, dataContext, sync);
  }

  private constructor(
    options: SyncedStoreOptions & { deviceId: string },
    user: TestUser,
    dataContext: DataContext,
    sync: StoreSync,
  ) {
    this.#options = options;
    this.deviceId = options.deviceId;
    this.userId = user.userId;
    this.publicKey = options.publicKey ?? `key of ${user.userId}`;
    this.user = user;
    this.dataContext = dataContext;
    this.sync = sync;
  }

  /** The table from code, with its definition recorded for other devices. */
  async table<T extends Row = Row>(metaData: ITableMetaData): Promise<Table<T>> {
    const table = this.dataContext.tableContainer.getTable<T>(metaData);
    await this.dataContext.tableContainer.whenDefinitionsRecorded();
    return table;
  }

  /** This store as `caller` reaches it. */
  asPeerOf(caller: SyncedStore, intercept?: Interceptor): SyncPeer {
    return peerAnswering(this, (name, request) => {
      const pass = async (passed = request) =>
        Object(await this.sync.answer(caller.asPeerOf(this), name, passed));
      return intercept ? intercept(name, request, pass) : pass();
    });
  }

  pullFrom(other: SyncedStore, intercept?: Interceptor): Promise<boolean> {
    return this.sync.pull(other.asPeerOf(this, intercept));
  }

  /**
   * As a connected host does: see `SyncLink`. Reads the other copy, or asks for what keeps the two apart. Answers
   * false if some of it has to wait.
   */
  async meet(other: SyncedStore, isOffered: boolean, intercept?: Interceptor): Promise<boolean> {
    const peer = other.asPeerOf(this, intercept);
    const offers = await this.sync.mayRead(peer);
    if (offers && isOffered) return this.sync.pull(peer);
    if (isOffered) {
      await this.sync.fetchRekeyedProfile(peer);
      await this.sync.fetchLostGrants(peer);
    } else if (offers) await this.sync.fetchEndOfOwnRole(peer).catch(() => {});
    return false;
  }

  /** Pulls from a device that offers exactly these, well-formed or not. */
  receive(changes: readonly unknown[], sender: Partial<DeviceIdentity> = {}): Promise<boolean> {
    const identity = { deviceId: newid(), userId: newid(), publicKey: '', ...sender };
    return this.sync.pull(
      peerAnswering(identity, async (_name, { after }) => ({
        changes: changesToBytes(after === 1 ? [] : changes),
        through: 1,
      })),
    );
  }

  /** The stored changes of a table, or of all, in the order in which they were applied. */
  changes(state: 'active' | 'held' | 'superseded', tableName?: string): Change[] {
    const condition = { active: 'IS NULL', held: `= ${HELD}`, superseded: `< ${HELD}` }[state];
    return this.sync.store.db.allSync<Change>(
      `SELECT ${CHANGE_COLUMNS}, value FROM ChangeTrackingV2
      WHERE supersededAt ${condition} AND tableName = coalesce(?, tableName) ORDER BY appliedAt`,
      [tableName ?? null],
    );
  }

  async digest() {
    return (await this.sync.countChanges({ before: MAX_ID })).counts;
  }

  /** The same device on the same files, with nothing left in memory. */
  async restart(changes: SyncedStoreOptions = {}): Promise<SyncedStore> {
    await this.close();
    return SyncedStore.open({ ...this.#options, ...changes });
  }

  async close(): Promise<void> {
    await this.sync.dispose();
    this.user.close();
  }
}

/** Lets every store pull from every other until none of them learns anything. */
export async function converge(...stores: SyncedStore[]): Promise<void> {
  const state = () => stores.map(({ sync }) => sync.store.log.latestAppliedAt()).join();
  for (let before = ''; before !== state(); ) {
    before = state();
    for (const store of stores) {
      for (const other of stores) if (other !== store) await store.pullFrom(other);
    }
  }
}

/** A change as another device might send it. By default it sets a whole row, now. */
export function forgeChange(
  content: Pick<ChangeContent, 'tableName' | 'recordId'> &
    Partial<Omit<ChangeContent, 'value'>> & { value?: unknown },
  madeAt = Date.now(),
): Change {
  const value = content.value === undefined ? null : JSON.stringify(content.value);
  return makeChange({ op: 'set', path: '/', createdAt: madeAt, ...content, value }, madeAt, null);
}

/** What its signer says of a membership, as anybody might pass it on. */
export function membershipChange(value: GroupMember): Change {
  const about = { tableName: groupMembersTableName, recordId: value.groupMemberId };
  return forgeChange({ ...about, value, createdAt: value.signedAt });
}

/** The changes that an answer carries. */
export function changesOf({ changes }: Row): Change[] {
  return changes instanceof Uint8Array ? JSON.parse(Buffer.from(changes).toString()) : [];
}

export interface EngineEnd extends DeviceIdentity {
  readonly engine: SyncEngine;
}

/** Joins two engines as a connection would. Answers the link of each; disposing one ends its side. */
export function connectEngines(
  one: EngineEnd,
  other: EngineEnd,
  onCall?: (name: SyncCall, request: Row, from: EngineEnd) => void | Promise<void>,
): [SyncLink, SyncLink] {
  const connect = (from: EngineEnd, to: EngineEnd, side: 0 | 1): SyncLink =>
    from.engine.connect(
      peerAnswering(to, async (name, request) => {
        await onCall?.(name, request, from);
        await nextTurn();
        return links[side].answer(name, request);
      }),
    );
  const links: [SyncLink, SyncLink] = [connect(one, other, 1), connect(other, one, 0)];
  return links;
}

/** Requests and answers pass the encoding of a real link, so that no object is shared. */
export function peerAnswering(
  { deviceId, userId, publicKey }: DeviceIdentity,
  answer: (name: SyncCall, request: Row) => Promise<unknown>,
): SyncPeer {
  const overWire = (value: unknown) => txDecode(txEncode(value, { binaryBytes: true }));
  const call = async (name: SyncCall, request: unknown) =>
    overWire(await answer(name, Object(overWire(request))));
  return { deviceId, userId, publicKey, call, turn: nextTurn, pause: nextTurn };
}
