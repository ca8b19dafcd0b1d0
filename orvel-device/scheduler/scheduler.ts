import type { UserContext } from '../../sdk/context/user-context';
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import { chooseDataContext } from '../../sdk/contracts/router/data-context';
import {
  type ListedSchedule,
  SCHEDULER_MAX_DELAY_MS,
  type ScheduleRequest,
} from '../../sdk/contracts/system/scheduler';
import { Packages } from '../../sdk/data/packages/packages';
import { databaseOfStore } from '../../sdk/data/store-database';
import { coalesce } from '../../sdk/util/coalesce';
import { errorMessage } from '../../sdk/util/errors';
import { newid } from '../../sdk/util/ids';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { toJSONString } from '../../sdk/util/serial-json';
import { nextTurn, unrefTimer } from '../../sdk/util/timers';
import { type Schedule, Schedules } from './schedules';
import { findVersion, wakeTool } from './wake-tool';

/** A package has its own schedules in each store that it runs in. */
export type ScheduleOwner = Pick<Schedule, 'packageId' | 'dataContextId'>;
export type Scheduling = ScheduleRequest & Pick<Schedule, 'callerUserId'>;

/** The most runs at once for each package: after a month off, much may be overdue. */
const MOST_RUNS_AT_ONCE = 8;
/** A page of schedules lies in memory with their payloads, and a package can make any number of them. */
const MOST_PAYLOAD_CHARS = 1024 * 1024;
const READ_AT_ONCE = 20;
/** Others have chosen a group's package, and its schedules fill the personal store of its user. */
const MOST_GROUP_BYTES = 16 * 1024 ** 2;
/** About what a row and its index entries take beside the payload. */
const ROW_BYTES = 1024;
const PAYLOAD_BYTES = `SELECT total(octet_length(payload)) AS bytes FROM Schedules
  WHERE packageId = $packageId AND dataContextId = $dataContextId`;
/** Timers stand still while the machine sleeps, and do not follow a clock that is set. */
const LONGEST_WAIT_MS = 60_000;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 3_600_000;
/** An uninstalled package may come back, and a restored group gets its packages only as it syncs. */
const KEPT_WITHOUT_PACKAGE_MS = 30 * 86_400_000;

const schedulersByUserContext = new WeakMap<UserContext, Scheduler>();

/** The user's scheduler. Before its start and after its end it takes schedules all the same, and keeps them. */
export function schedulerOf(userContext: UserContext): Scheduler {
  const scheduler = schedulersByUserContext.get(userContext) ?? new Scheduler(userContext);
  schedulersByUserContext.set(userContext, scheduler);
  return scheduler;
}

/** Starts the user's scheduler, which holds what is overdue until `caughtUp`. */
export function startScheduler(userContext: UserContext, caughtUp?: Promise<void>): Promise<void> {
  return schedulerOf(userContext).start(caughtUp);
}

/** Completes once the tools that are running have ended. */
export function disposeScheduler(userContext: UserContext): Promise<void> {
  return schedulerOf(userContext).dispose();
}

/** Wakes the tools of packages, each at least once: a row goes only after its tool has run. */
class Scheduler {
  readonly #userContext: UserContext;
  readonly #schedules: ReturnType<typeof Schedules>;
  readonly #inserts = new KeyedQueue();
  readonly #runsByScheduleId = new Map<string, { packageId: string; ended: Promise<void> }>();
  /** Schedules whose outcome could not be written, as on a full disk. None runs again before the next start. */
  readonly #stuckIds = new Set<string>();
  #state: 'new' | 'running' | 'disposed' = 'new';
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** The time of the start or of waking from sleep, while what came due before it has to wait. */
  #heldBefore: number | undefined;

  readonly #review = coalesce(() =>
    this.#runDue().catch((error) => {
      console.error('Could not read the schedules:', error);
      this.#reviewIn(LONGEST_WAIT_MS);
    }),
  );

  constructor(userContext: UserContext) {
    this.#userContext = userContext;
    this.#schedules = Schedules(userContext.userDataContext);
  }

  /** Never fails, and does not wait for the tools that are overdue. */
  async start(caughtUp = Promise.resolve()): Promise<void> {
    if (this.#state !== 'new') return;
    this.#state = 'running';
    this.holdOverdue(caughtUp);
    await this.#review();
  }

  /**
   * Lets what is due by now wait for `caughtUp`, after a time in which this device was off or asleep: a reminder should know
   * what was done on another device meanwhile.
   */
  holdOverdue(caughtUp: Promise<void>): void {
    this.#heldBefore = Date.now();
    const release = () => {
      this.#heldBefore = undefined;
      void this.#review();
    };
    caughtUp.then(release, release);
  }

  async schedule(owner: ScheduleOwner, request: Scheduling): Promise<string> {
    const { at, contractId, version, toolName, payload, callerUserId } = request;
    if (!Number.isFinite(at) || at > Date.now() + SCHEDULER_MAX_DELAY_MS) {
      throw new Error('A schedule needs a time that is at most 366 days ahead');
    }
    this.#assertOwnTool(owner, request);
    const payloadText = payload === undefined ? undefined : toJSONString(payload);
    if (payloadText && payloadText.length > MOST_PAYLOAD_CHARS) {
      throw new Error(
        "A schedule's payload is too long: keep it in a table, and give the row's id",
      );
    }
    const scheduleId = newid();
    // One after another, or many that are under way would each find enough room.
    await this.#inserts.run(owner.packageId, async () => {
      await this.#assertHasRoom(owner, payloadText);
      await this.#schedules.insert({
        scheduleId,
        ...owner,
        contractId,
        version,
        toolName,
        payload: payloadText,
        at,
        dueAt: at,
        misses: 0,
        callerUserId,
      });
    });
    void this.#review();
    return scheduleId;
  }

  async cancel(owner: ScheduleOwner, scheduleId: string): Promise<boolean> {
    const { packageId, dataContextId } = (await this.#schedules.get(scheduleId)) ?? {};
    if (packageId !== owner.packageId || dataContextId !== owner.dataContextId) return false;
    await this.#schedules.delete(scheduleId);
    return true;
  }

  async list(owner: ScheduleOwner): Promise<ListedSchedule[]> {
    const listed: ListedSchedule[] = [];
    const rows = this.#schedules.cursor(owner, { sortBy: ['at'], pageSize: READ_AT_ONCE });
    for await (const { scheduleId, contractId, version, toolName, at } of rows) {
      listed.push({ scheduleId, contractId, version, toolName, at });
    }
    return listed;
  }

  async dispose(): Promise<void> {
    this.#state = 'disposed';
    clearTimeout(this.#timer);
    await Promise.all([...this.#runsByScheduleId.values()].map(({ ended }) => ended));
  }

  #assertOwnTool({ packageId, dataContextId }: ScheduleOwner, request: ScheduleRequest): void {
    const loader = packageLoaderOf(chooseDataContext(this.#userContext, dataContextId));
    if (findVersion(loader, packageId, request) !== undefined) return;
    const { contractId, version, toolName } = request;
    throw new Error(
      `Permission denied: package ${packageId} does not provide tool '${toolName}' of ${contractId} v${version}`,
    );
  }

  async #assertHasRoom({ packageId, dataContextId }: ScheduleOwner, payload = ''): Promise<void> {
    const { userId, userDataContext } = this.#userContext;
    if (dataContextId === userId) return;
    const owner = { packageId, dataContextId };
    const rows = await this.#schedules.count(owner);
    const database = databaseOfStore(userDataContext);
    const stored = await database.get<{ bytes: number }>(PAYLOAD_BYTES, owner);
    const payloadBytes = (stored?.bytes ?? 0) + Buffer.byteLength(payload);
    if ((rows + 1) * ROW_BYTES + payloadBytes > MOST_GROUP_BYTES)
      throw new Error("The schedules of a group's package can hold at most 16 MiB together");
  }

  async #runDue(): Promise<void> {
    while (this.#state === 'running') {
      const next = await this.#findNext();
      if (!next || this.#state !== 'running') return;
      const { scheduleId, packageId, dueAt } = next;
      const delayMs = dueAt - Date.now();
      if (delayMs > 0) return this.#reviewIn(Math.min(delayMs, LONGEST_WAIT_MS));
      this.#runsByScheduleId.set(scheduleId, { packageId, ended: this.#run(next) });
    }
  }

  /** The earliest schedule that is not running, of a package that has room for another run. */
  async #findNext(): Promise<Schedule | undefined> {
    const running = [...this.#runsByScheduleId.values()].map(({ packageId }) => packageId);
    const isFull = (id: string) =>
      running.filter((each) => each === id).length >= MOST_RUNS_AT_ONCE;
    const [next] = await this.#schedules.list(
      {
        scheduleId: { $nin: [...this.#runsByScheduleId.keys(), ...this.#stuckIds] },
        packageId: { $nin: [...new Set(running)].filter(isFull) },
        ...(this.#heldBefore && { dueAt: { $gte: this.#heldBefore } }),
      },
      { sortBy: ['dueAt'], pageSize: 1 },
    );
    return next;
  }

  #reviewIn(delayMs: number): void {
    clearTimeout(this.#timer);
    if (this.#state === 'running') this.#timer = unrefTimer(setTimeout(this.#review, delayMs));
  }

  async #run(schedule: Schedule): Promise<void> {
    const { scheduleId } = schedule;
    try {
      await this.#wake(schedule);
    } catch (error) {
      this.#stuckIds.add(scheduleId);
      console.error(`Could not store the outcome of schedule ${scheduleId}:`, error);
    }
    await nextTurn(); // or a long backlog would hold up everything else
    this.#runsByScheduleId.delete(scheduleId);
    void this.#review();
  }

  async #wake(schedule: Schedule): Promise<void> {
    const { scheduleId, toolName, packageId } = schedule;
    const outcome = await wakeTool(this.#userContext, schedule);
    if (outcome.kind === 'missed') return this.#postpone(schedule, outcome.error);
    if (outcome.kind === 'failed') {
      console.error(
        `Scheduled tool ${toolName} of package ${packageId} failed: ${errorMessage(outcome.error)}`,
      );
      if (this.#state === 'disposed') return; // the exit may have stopped its package under it
    }
    await this.#schedules.delete(scheduleId);
  }

  /** Puts off a schedule that nobody can run, and deletes it a month after its time if its package is gone. */
  async #postpone(schedule: Schedule, error: unknown): Promise<void> {
    const { scheduleId, dataContextId, toolName, packageId, at, misses } = schedule;
    const { userId, userDataContext, groupDataContexts } = this.#userContext;
    const store = dataContextId === userId ? userDataContext : groupDataContexts.get(dataContextId);
    const installed = store && (await Packages(store).get(packageId));
    if (store && !installed && Date.now() - at > KEPT_WITHOUT_PACKAGE_MS) {
      await this.#schedules.delete(scheduleId);
      return;
    }
    if (misses === 0 && installed && !installed.disabled) {
      console.warn(
        `Scheduled tool ${toolName} of package ${packageId} has to wait: ${errorMessage(error)}`,
      );
    }
    const dueAt = Date.now() + Math.min(FIRST_RETRY_MS * 2 ** misses, LONGEST_RETRY_MS);
    await this.#schedules.update({ ...schedule, dueAt, misses: misses + 1 });
  }
}
