/*
 * Plays one machine of a random history, making the writes of its user while its program fails or
 * is killed at moments the world chooses. The plain disk outlives every run, while each start
 * wraps it in a new FaultyDisk that can die. Work reaches the store through running, which starts
 * the program again if its disk is dead, so a kill costs the write in hand and the next one finds
 * a new run. The world also supplies the time and the random choices, and is told of commits.
 */
import { createDataSourceFactory } from '../../orvel-device/store/data-source-factory';
import { UserContext } from '../../sdk/context/user-context';
import { GroupMembers } from '../../sdk/data/groups/members';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { signingStamp } from '../../sdk/data/signing/signing-stamp';
import type { Table } from '../../sdk/orm/table/table';
import type { ITableMetaData, Row, SaveOptions } from '../../sdk/orm/types';
import { deterministicPvarId, idFromKey } from '../../sdk/util/ids';
import type { DBServer } from '../../server/database/db-server';
import { testDatabase } from '../support/database';
import { SyncedStore, TEST_GROUP_ID } from '../support/synced-stores';
import { FaultyDisk, isFault } from './disk';
import { bundles, drafts, LOCAL_MARK, notesOfVersion, rulesOf, signedBy, votes } from './tables';
import type { World } from './world';

const RESTORING = { restoreIfDeleted: true, saveAsSnapshot: true };

/** Only the group's store takes part, so one personal store that stays empty serves everybody. */
const personalStore = testDatabase();
let runCount = 0;

/** A machine with a disk, a clock and a version of the program, which is started again and again. */
export class Device {
  readonly deviceId: string;
  readonly userId: string;
  readonly disk: DBServer;
  skewMs: number;
  version: number;
  readonly #world: World;
  #run: { store: SyncedStore; disk: FaultyDisk } | undefined;

  constructor(world: World, deviceId: string, userId: string, disk: DBServer) {
    this.#world = world;
    this.deviceId = deviceId;
    this.userId = userId;
    this.disk = disk;
    this.skewMs = world.smallSkewMs();
    // Version 2 can also write a colour to a note, so devices of both versions may meet in one
    // history.
    this.version = world.chance(0.3) ? 1 : 2;
  }

  /**
   * Reads the time and the skew at each call, so a changed skew takes effect in a program that
   * already runs.
   */
  readonly now = () => this.#world.time + this.skewMs;

  /** The running program, which is started if it was killed. */
  async running(): Promise<SyncedStore> {
    // Starting writes too and may be hit by a fault, which leaves no run and leads to another
    // attempt. Any other error goes to the caller.
    while (!this.#run || this.#run.disk.isDead) {
      await this.stop();
      await this.#start().catch((error) => {
        if (!isFault(error)) throw error;
      });
    }
    return this.#run.store;
  }

  /** Without warning: whatever it was doing fails from here on. */
  async stop(): Promise<void> {
    const run = this.#run;
    // The order matters: the run is forgotten first, so nobody is given a store that is closing,
    // and its disk is dead before close, so closing cannot write.
    this.#run = undefined;
    if (run) run.disk.isDead = true;
    await run?.store.close();
  }

  async grant(userId: string, role: number): Promise<void> {
    const { dataContext } = await this.running();
    const row = { groupMemberId: userId, groupId: TEST_GROUP_ID, userId, role };
    await this.#sign(dataContext.tableContainer.getTable(GroupMembers.metaData), row);
  }

  /** One of the writes that people and packages make. */
  async write(): Promise<void> {
    const world = this.#world;
    // These choices are drawn whether or not the chosen write uses them. Adding or removing a draw
    // changes all that follows for the same seed.
    const token = `${world.below(1e9)}`;
    const noteId = idFromKey(world.pick(['x', 'y', 'z']));
    const notes = await this.#table(notesOfVersion(this.version));
    const note = await notes.get(noteId);
    const edit = world.pick([
      { title: token },
      { stars: world.pick([undefined, Number(token)]) },
      this.version > 1 ? { colour: token } : { title: token },
    ]);
    const setting = world.pick(['a', 'b', 'c']);
    // The weights add up to 57, of which 22 go to editing a note. That edit does nothing if the
    // note was absent when it was read above.
    await world.weighted([
      [22, () => note && this.#save(notes, { ...note, ...edit })],
      [8, () => this.#save(notes, { noteId, title: token }, RESTORING)],
      [4, () => notes.delete(noteId)],
      [
        3,
        () =>
          notes.bulkSave(
            ['x', 'y', 'w'].map((key) => ({ noteId: idFromKey(key), title: token })),
            RESTORING,
          ),
      ],
      [5, () => this.#vote(token)],
      [5, () => this.#toggleBundle(idFromKey(world.pick(['1', '2'])), token)],
      [
        4,
        () =>
          this.#set(deterministicPvarId(setting), setting, 'group', token, { weakInsert: true }),
      ],
      [
        4,
        () =>
          this.#set(
            world.pick([idFromKey('legacy'), deterministicPvarId('n')]),
            'n',
            'group',
            token,
          ),
      ],
      [1, () => this.#set(deterministicPvarId('own'), 'own', 'device', LOCAL_MARK)],
      [1, async () => (await this.#table(drafts)).save({ noteId, title: LOCAL_MARK })],
    ]);
  }

  /** Loads the package, which records those of its definitions that the store lacks. */
  async define(): Promise<void> {
    const { tableContainer } = (await this.running()).dataContext;
    for (const metaData of [notesOfVersion(this.version), bundles, votes]) {
      // The table is queried before its definition is recorded, each time on whatever run is
      // alive.
      await (await this.#table(metaData)).count();
      await tableContainer.saveTableDefinition(metaData);
    }
  }

  async #start(): Promise<void> {
    const { deviceId, userId } = this;
    const world = this.#world;
    const disk = new FaultyDisk(this.disk, (isCommit) => world.fate(isCommit));
    // A store with a group id gets the disk that may fail. The personal store, asked for without
    // one, is shared and has no faults.
    const databaseOf = (groupId?: string) => (groupId ? disk : personalStore);
    const factory = createDataSourceFactory(databaseOf, { now: this.now });
    // The counter gives each run in this process a prefix of its own, such as 3: for the third.
    const userContext = new UserContext(userId, factory, true, `${++runCount}:`);
    await userContext.loadingPromise;
    const { tableContainer } = userContext.getDataContext(TEST_GROUP_ID);
    tableContainer.registerTableDefinition({ metaData: notesOfVersion(this.version) });
    const user = {
      userId,
      userContext,
      databaseOf: () => this.disk,
      close: () => userContext.dispose(),
    };
    const store = await SyncedStore.open({ deviceId, user, rules: rulesOf(userId, world.pause) });
    store.sync.store.onCommit((summary) => world.observe(this, summary));
    // Set last, so a start that fails on the way leaves no run and running tries again.
    this.#run = { store, disk };
  }

  async #table(metaData: ITableMetaData): Promise<Table> {
    return (await this.running()).table(metaData);
  }

  async #vote(poll: string): Promise<void> {
    // The user's id is also the id of the vote, so a later vote replaces the earlier one.
    const row = { voteId: this.userId, voter: this.userId, poll, weight: 1 };
    await this.#sign(await this.#table(votes), row);
  }

  async #toggleBundle(noteId: string, title: string): Promise<void> {
    const table = await this.#table(bundles);
    await ((await table.get(noteId))
      ? table.delete(noteId)
      : this.#save(table, { noteId, title }, RESTORING));
  }

  async #set(
    persistentVarId: string,
    name: string,
    scope: string,
    value: string,
    options?: SaveOptions,
  ) {
    const { tableContainer } = (await this.running()).dataContext;
    const table = tableContainer.getTable(PersistentVars.metaData, undefined);
    const row = { persistentVarId, name, scope, value: { value }, modifiedAt: this.now() };
    await table.dataSource.save(row, { ...RESTORING, ...options }).catch((error) => {
      // The setting n is written under two ids, so a save may clash with the row of the other id.
      // That write is given up, and the history goes on.
      if (!/UNIQUE/.test(error.message)) throw error;
    });
  }

  async #sign(table: Table, row: Row): Promise<void> {
    // The stamp is merged in before signing, so the signature is made over it as well.
    const signed = signedBy(this.userId, { ...row, ...(await signingStamp(table, row)) });
    await table.dataSource.save(signed, RESTORING);
  }

  async #save(table: Table, row: Row, options?: SaveOptions): Promise<void> {
    await table.save(row, options).catch((error) => {
      // Deleted by a page that came between our read and our save.
      if (!/was deleted/.test(error.message)) throw error;
    });
  }
}
