/*
 * Drives a group's devices through a seeded random history of writes, pulls and troubles, then
 * calms everything down and asserts that they hold the same shared data. run fixes the order: set
 * up, random steps, wait for open pulls, calm rounds until nothing more is committed, compare,
 * clean up. Pulls go on in the background, so unexpected errors are gathered in one list instead
 * of thrown; the first one stops the steps and is thrown by run. Commits handed to observe feed a
 * ledger, which at the end must find nothing lost.
 */
import assert from 'node:assert/strict';
import { HELD } from '../../orvel-device/store/change-log';
import type { CommitSummary } from '../../orvel-device/store/commit';
import type { SyncPeer } from '../../orvel-device/sync/types';
import { AccessLevel } from '../../sdk/system/levels';
import { idFromKey, idTime } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { NOTES } from '../support/notes-table';
import { type SeededRandom, seededRandom } from '../support/seeded-random';
import { changesOf, type Interceptor } from '../support/synced-stores';
import { Device } from './device';
import { fault, type Image, isFault, readImage, returnDisk, takeDisk, writeImage } from './disk';
import { Ledger } from './ledger';
import { LIAR, lie } from './liar';
import { FOUNDER, LOCAL_MARK, roleOf } from './tables';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/** Years before the real time, so that an id made under any of the wrong clocks is still valid. */
const START = 1.6e12;
const BOOKKEEPING = ['ChangeTrackingV2', 'DeviceSyncTracking', 'SyncRecoveryQueue'];

/**
 * One random history of one group's store on two to six devices. Left out, as the design leaves
 * them out: two clocks wrong by the same amount, and a store copied or purged while its clock is wrong.
 */
export class World {
  time = START;
  readonly below: SeededRandom['below'];
  readonly pick: SeededRandom['pick'];
  readonly #devices: Device[] = [];
  readonly #ledger = new Ledger();
  readonly #pulls = new Set<Promise<unknown>>();
  readonly #failures: unknown[] = [];
  #backup: { device: Device; image: Image } | undefined;
  #wasRestored = false;
  #hasLiar = false;
  #isCalm = false;
  #commitCount = 0;

  constructor(seed: number) {
    // Neighbouring seeds would otherwise begin alike.
    const random = seededRandom(Math.imul(seed, 0x9e3779b1));
    this.below = random.below;
    this.pick = random.pick;
  }

  async run(): Promise<void> {
    try {
      await this.#begin();
      for (let steps = 30 + this.below(90); steps > 0 && this.#failures.length === 0; steps--) {
        this.time += this.below(this.chance(0.05) ? HOUR_MS : 3000);
        await this.#surviving(this.chance(0.12) ? this.#trouble() : this.#work());
      }
      // A pull still under way could add a failure, so the list is read only once the pulls have
      // ended.
      await this.#finishPulls();
      if (this.#failures.length === 0) await this.#calmDown();
      if (this.#failures.length > 0) throw this.#failures[0];
      this.#assertConverged();
    } finally {
      // An error may have left the try block with pulls open. They end first, then all devices
      // stop, and only then do the disks go back, since a device may be reading from another one.
      await this.#finishPulls();
      for (const device of this.#devices) await device.stop();
      for (const { disk } of this.#devices) returnDisk(disk);
    }
  }

  chance(probability: number): boolean {
    return this.below(1_000_000) < probability * 1_000_000;
  }

  /**
   * Draws below the sum of the weights and subtracts them in turn until the rest is negative. With
   * weights 25, 20 and 12, a draw of 47 goes to 22, 2 and -10, so the third action runs; a draw of
   * 25 goes to 0 and -20 and picks the second.
   */
  async weighted(choices: [weight: number, action: () => unknown][]): Promise<void> {
    let left = this.below(choices.reduce((sum, [weight]) => sum + weight, 0));
    for (const [weight, action] of choices) {
      left -= weight;
      if (left < 0) return void (await action());
    }
  }

  /**
   * From two minutes slow to just under two minutes fast. Two such clocks are less than four
   * minutes apart, within the five that #reaches allows.
   */
  smallSkewMs(): number {
    return this.below(4 * MINUTE_MS) - 2 * MINUTE_MS;
  }

  /** Lets other work run, for a few turns or for none. */
  readonly pause = async (): Promise<void> => {
    while (!this.#isCalm && this.chance(0.4)) await nextTurn();
  };

  fate(isCommit: boolean): 'fail' | 'die' | undefined {
    if (this.#isCalm || !this.chance(isCommit ? 0.03 : 0.003)) return undefined;
    return this.pick(['fail', 'die']);
  }

  observe(device: Device, { recordIdsByTableName, isLocal }: CommitSummary): void {
    // Counts only commits that touched a record, since #calmDown takes an unchanged count for
    // rest.
    if (recordIdsByTableName.size > 0) this.#commitCount++;
    try {
      for (const [tableName, recordIds] of recordIdsByTableName) {
        for (const id of recordIds) this.#ledger.observe(device.disk, tableName, id, isLocal);
      }
      // Small skews keep clocks less than four minutes apart, so twenty minutes ahead is more than
      // ordinary skew explains.
      const isFar = (time: number) => time > device.now() + 20 * MINUTE_MS;
      if (!isLocal) return;
      this.#ledger.keepOnly(
        this.#devices.map(({ disk }) => disk),
        ({ changeId, createdAt, tableName, recordId }) =>
          (isFar(createdAt) || isFar(idTime(changeId))) &&
          recordIdsByTableName.get(tableName)?.has(recordId) === true,
      );
    } catch (error) {
      this.#failures.push(error);
    }
  }

  async #begin(): Promise<void> {
    this.#hasLiar = this.chance(0.3);
    for (let index = 0, count = 2 + this.below(4); index < count; index++) {
      // Three times in ten a device gets a user drawn from the numbers up to its own, so one
      // person may own several devices. Device 0 can only draw 0, which makes it the founder's.
      const userId = idFromKey(`user ${this.chance(0.3) ? this.below(index + 1) : index}`);
      this.#devices.push(new Device(this, idFromKey(`device ${index}`), userId, await takeDisk()));
    }
    await this.#surviving(this.#grantEverybody());
  }

  async #grantEverybody(): Promise<void> {
    // The set spares a user with several devices a second grant. All grants are written on device
    // 0, the founder's, because the membership check refuses a row signed by anybody else.
    for (const userId of new Set([LIAR.userId, ...this.#devices.map((device) => device.userId)])) {
      if (userId !== FOUNDER) await this.#devices[0]!.grant(userId, AccessLevel.Writer);
    }
  }

  /** Pulls are not waited for, so that everything else happens in the middle of them. */
  async #work(): Promise<void> {
    const device = this.pick(this.#devices);
    const store = await device.running();
    if (this.chance(0.5)) {
      const other = this.pick(this.#devices);
      if (!this.#reaches(device, other)) return;
      const peer = await this.#peer(device, other, this.#hasLiar && this.chance(0.3));
      // #surviving never rejects, so neither does `pull`. The finally callback runs later, when
      // the constant is set, and takes the finished pull out of the set.
      const pull = this.#surviving(store.sync.pull(peer)).finally(() => this.#pulls.delete(pull));
      this.#pulls.add(pull);
      await (this.chance(0.5) ? pull : nextTurn());
    } else if ((await roleOf(store.dataContext, device.userId)) >= AccessLevel.Writer) {
      await device.write();
    }
  }

  async #trouble(): Promise<void> {
    const device = this.pick(this.#devices);
    const role = this.pick([AccessLevel.Reader, AccessLevel.Writer]);
    const { sync } = await device.running();
    // The check comes after the open pulls, as they may bring in changes dated ahead of this
    // clock.
    const quietly = (action: () => unknown) => async () => {
      await this.#finishPulls();
      if (!this.#isAhead(device)) await action();
    };
    const keepingRows = (action: () => Promise<void>) =>
      quietly(async () => {
        // Defining and settling may write rows themselves, so the picture to compare with is taken
        // afterwards.
        await device.define();
        await sync.settle();
        const before = rowsOn(device);
        await action();
        assert.deepEqual(rowsOn(device), before);
      });
    await this.weighted([
      [25, () => device.userId !== FOUNDER && this.#devices[0]!.grant(device.userId, role)],
      [20, () => this.#changeClock(device)],
      [12, () => device.stop()],
      [8, keepingRows(() => sync.compactDatabase(device.now() - this.below(HOUR_MS)))],
      [6, () => sync.resetDeviceSyncInfo()],
      [6, keepingRows(() => sync.resetChangeTracking())],
      [5, () => this.#upgrade(device)],
      [6, () => this.#deleteStore(device)],
      [4, quietly(() => this.#copy(device))],
      [8, quietly(() => this.#backUpOrRestore(device))],
    ]);
  }

  async #changeClock(device: Device): Promise<void> {
    await this.#finishPulls();
    // This step never puts a second clock hours wrong: a call that finds such a clock rights it,
    // and only otherwise is the picked one put wrong.
    const wrong = this.#devices.find(({ skewMs }) => Math.abs(skewMs) > HOUR_MS);
    if (wrong) wrong.skewMs = this.smallSkewMs();
    else device.skewMs = this.pick([2, 700, 8760, -2, -8760]) * HOUR_MS;
  }

  async #upgrade(device: Device): Promise<void> {
    await device.stop();
    device.version = 2;
  }

  async #deleteStore(device: Device): Promise<void> {
    const others = this.#devices.filter((other) => this.#reaches(device, other));
    const peers: SyncPeer[] = [];
    for (const other of others) peers.push(await this.#peer(device, other, false));
    await (await device.running()).sync.deleteLocalDatabase(peers).catch((error) => {
      if (!/None of your other/.test(error.message)) throw error;
    });
  }

  /** A folder copied to a second machine, which then has the first one's device id. */
  async #copy({ deviceId, userId, disk }: Device): Promise<void> {
    if (this.#devices.length === 6) return;
    const copy = new Device(this, deviceId, userId, await takeDisk());
    writeImage(copy.disk, readImage(disk));
    this.#devices.push(copy);
  }

  async #backUpOrRestore(device: Device): Promise<void> {
    const backup = this.#backup;
    // The first call takes an image and the next one uses it up, so backups and restores
    // alternate. A restore goes to the device that was backed up, not to the one just picked.
    this.#backup = backup ? undefined : { device, image: readImage(device.disk) };
    if (!backup) return;
    await backup.device.stop();
    writeImage(backup.device.disk, backup.image);
    this.#wasRestored = true;
    this.#ledger.takeBack(backup.device.disk);
    this.#ledger.keepOnly(
      this.#devices.map(({ disk }) => disk),
      () => true,
    );
  }

  /** All clocks right, everybody a Writer on the newest version, no faults, and the liar gone. */
  async #calmDown(): Promise<void> {
    // Set first, since it turns off pauses, faults, broken links and small pages for everything
    // below.
    this.#isCalm = true;
    for (const device of this.#devices) {
      device.skewMs = this.smallSkewMs();
      if (device.version < 2) await this.#upgrade(device);
    }
    // Runs at least four rounds, then until a whole round commits nothing. If the count is 210
    // when a round begins and 213 after it, another follows; if that one leaves 213, the loop
    // ends.
    for (let round = 0, before = -1; round < 4 || before !== this.#commitCount; round++) {
      assert.ok(round < 30, 'the devices never come to rest');
      before = this.#commitCount;
      this.time += HOUR_MS;
      if (round === 1) await this.#grantEverybody();
      for (const device of this.#devices) {
        if (round === 1) await device.define();
        for (const other of this.#devices.filter((one) => this.#reaches(device, one))) {
          const { sync } = await device.running();
          const peer = await this.#peer(device, other, false);
          await sync.pull(peer);
          // Whoever was half-way through reading a store that went back needs the daily check.
          if (this.#wasRestored && round > 1) await sync.repairGap(peer);
        }
      }
    }
  }

  #assertConverged(): void {
    const [first, ...others] = this.#devices;
    for (const device of others) {
      // Comparing with the first device is enough, as equality carries over between any two. Local
      // rows are left out, since they stay on their own device.
      assert.deepEqual(rowsOn(device, true), rowsOn(first!, true));
      assert.deepEqual(activeIdsOn(device), activeIdsOn(first!));
    }
    for (const device of this.#devices) {
      // A held delete is not passed on, so it gets only as far as the devices that meet.
      for (const other of this.#devices.filter((one) => this.#reaches(device, one))) {
        assert.deepEqual(deletesLackingOn(device, other), []);
      }
    }
    this.#ledger.assertNothingLost(first!.disk);
    const sql = 'SELECT versionNumber FROM TableDefinitions WHERE name = ?';
    assert.equal(first!.disk.getSync(sql, [NOTES])?.versionNumber, 2);
  }

  /** Pages of a few changes, so that every history has many page ends; links break at any call. */
  async #peer(caller: Device, other: Device, isLiar: boolean): Promise<SyncPeer> {
    const intercept: Interceptor = async (name, request, pass) => {
      await this.pause();
      if (!this.#isCalm && this.chance(0.04)) throw fault();
      const isSmall = name === 'sync.list' && !this.#isCalm;
      const answer = await pass(isSmall ? { ...request, limit: 1 + this.below(8) } : request);
      // Checked before lie changes the answer, so this judges what the store itself served.
      assert.ok(
        !JSON.stringify(changesOf(answer)).includes(LOCAL_MARK),
        'something local was served',
      );
      await this.pause();
      return isLiar ? lie(this, answer, other.now()) : answer;
    };
    const peer = (await other.running()).asPeerOf(await caller.running(), intercept);
    // The liar's identity replaces that of the other device, so the caller attributes the altered
    // answers to LIAR.
    return isLiar ? { ...peer, ...LIAR } : peer;
  }

  /** The handshake compares clocks. */
  #reaches(one: Device, other: Device): boolean {
    // Equal ids rule out the device itself and also a copied store, so original and copy agree
    // only through others.
    return one.deviceId !== other.deviceId && Math.abs(one.skewMs - other.skewMs) <= 5 * MINUTE_MS;
  }

  #isAhead({ disk, skewMs, now }: Device): boolean {
    const latest = disk.getSync<{ changeId: string | null; createdAt: number | null }>(
      'SELECT max(changeId) AS changeId, max(createdAt) AS createdAt FROM ChangeTrackingV2',
    );
    // An empty log gives nulls, hence the fallbacks. A change more than ten minutes ahead of the
    // clock counts, as does a clock more than an hour wrong, even one that is slow.
    const time = Math.max(idTime(latest?.changeId ?? '0'), latest?.createdAt ?? 0);
    return Math.abs(skewMs) > HOUR_MS || time > now() + 10 * MINUTE_MS;
  }

  async #finishPulls(): Promise<void> {
    await Promise.all(this.#pulls);
  }

  /** What an injected fault, or the end of a program, breaks off is simply not done. */
  async #surviving(work: Promise<unknown>): Promise<void> {
    await work.catch((error) => {
      const hasEnded = /no longer synchronised|not shared/.test(error.message);
      if (!isFault(error) && !hasEnded) this.#failures.push(error);
    });
  }
}

function rowsOn({ disk }: Device, isSharedOnly = false) {
  // Rows marked local are shown by default, so #trouble checks that its actions keep those too.
  const isShown = (row: object) => !isSharedOnly || !JSON.stringify(row).includes(LOCAL_MARK);
  return readImage(disk)
    .filter(({ name }) => !BOOKKEEPING.includes(name) && name !== 'TableDefinitions')
    .flatMap(({ name, rows }) => rows.filter(isShown).map((row) => ({ table: name, ...row })));
}

/** The active changes, without deletes that need their row to be judged: where that never came, these are held. */
function activeIdsOn({ disk }: Device) {
  return disk.allSync(
    `SELECT changeId, tableName, recordId, op, path FROM ChangeTrackingV2
    WHERE supersededAt IS NULL AND (op != 'delete' OR tableName IN (?, ?)) ORDER BY changeId`,
    [NOTES, 'PersistentVars'],
  );
}

/** The active deletes of `other` that could not stop a stale row on `device`, not even as held ones. */
function deletesLackingOn(device: Device, other: Device) {
  // A delete made at 5000 is matched by one of the same record here from 5000 or later, if that is
  // active or held; one superseded in any other way does not count.
  const sql = `SELECT 1 FROM ChangeTrackingV2 WHERE tableName = ? AND recordId = ? AND op = 'delete'
    AND createdAt >= ? AND (supersededAt IS NULL OR supersededAt = ${HELD})`;
  return other.disk
    .allSync("SELECT * FROM ChangeTrackingV2 WHERE op = 'delete' AND supersededAt IS NULL")
    .filter((one) => !device.disk.getSync(sql, [one.tableName, one.recordId, one.createdAt]));
}
