import type { IsolatedPackageHealth } from '../sdk/package-runtime/runtime';
import { unlessAborted } from '../sdk/util/abort';
import { errorMessage } from '../sdk/util/errors';
import { withTimeout } from '../sdk/util/timers';
import type { IsolateLimits } from './limits';
import type { WorkerProcess } from './process/worker-process';

export interface PackageHealth extends IsolatedPackageHealth {
  /** "idle": not started yet, or without code. "down": it restarts at the next call, or by itself. */
  status: 'idle' | 'starting' | 'running' | 'down';
  processId?: number;
}

export interface SupervisorOptions {
  limits: IsolateLimits;
  /** Starts a worker, and gives it with what to evaluate. Nothing for a package without code. */
  launch(): Promise<Launched | undefined>;
  /** The start hooks' time begins only now, since their host calls wait for it. */
  activated: Promise<void>;
  onHealthChange(): void;
}

export interface Launched {
  worker: WorkerProcess;
  script: Parameters<WorkerProcess['evaluate']>[0];
}

/** Says that a call has not begun, and belongs to whichever build follows. */
export class RetiredBuildError extends Error {
  constructor() {
    super('The package was replaced or removed');
  }
}

interface Start {
  evaluated: Promise<unknown>;
  /** Resolves also when only the start hooks failed: the worker then runs all the same. */
  settled: Promise<void>;
}

/** Keeps one worker running for one build of a package, and tells how it fares. */
export class Supervisor {
  readonly #options: SupervisorOptions;
  readonly #retirement = new AbortController();
  readonly #retired = this.#retirement.signal;
  #health: PackageHealth = { status: 'idle' };
  #start?: Start;
  /** The latest worker, from its launch on. */
  #worker?: WorkerProcess;
  #restartTimer?: NodeJS.Timeout;
  #failuresInARow = 0;

  constructor(options: SupervisorOptions) {
    this.#options = options;
  }

  get health(): PackageHealth {
    return this.#health;
  }

  get runningWorker(): WorkerProcess | undefined {
    const isRunning = this.#health.status === 'running' && !this.#retired.aborted;
    return isRunning && !this.#worker?.endReason ? this.#worker : undefined;
  }

  /** Starts a worker unless there is one, and resolves once it has evaluated the source. */
  async whenEvaluated(): Promise<void> {
    await this.#ensureStart().evaluated;
  }

  /** Starts a worker unless there is one, and gives it once its start hooks are over. */
  async whenRunning(): Promise<WorkerProcess | undefined> {
    await this.#ensureStart().settled;
    this.#retired.throwIfAborted();
    return this.#worker;
  }

  /** Takes no more calls. Resolves when the worker has stopped. */
  async retire(): Promise<void> {
    this.#retirement.abort(new RetiredBuildError());
    clearTimeout(this.#restartTimer);
    await this.#worker?.stop();
  }

  #ensureStart(): Start {
    this.#retired.throwIfAborted();
    if (this.#start) return this.#start;
    clearTimeout(this.#restartTimer);
    const evaluated = unlessAborted(this.#evaluate(), this.#retired);
    const settled = evaluated.then((begun) => this.#awaitStartHooks(begun));
    settled.catch((error) => this.#goDown(error));
    this.#start = { evaluated, settled };
    this.#report({ ...this.#health, status: 'starting' });
    return this.#start;
  }

  async #evaluate() {
    const launched = await this.#options.launch();
    if (!launched) return undefined;
    const { worker, script } = launched;
    this.#worker = worker;
    try {
      this.#retired.throwIfAborted();
      return { worker, ...(await worker.evaluate(script)) };
    } catch (error) {
      worker.kill(errorMessage(error));
      throw error;
    }
  }

  async #awaitStartHooks(begun?: { worker: WorkerProcess; started: Promise<unknown> }) {
    if (!begun) return this.#report({ status: 'idle' });
    const { worker, started } = begun;
    const { startTimeoutMs, steadyRunMs } = this.#options.limits;
    const running = { status: 'running', processId: worker.processId } as const;
    await unlessAborted(this.#options.activated, this.#retired);
    try {
      const late = `The package's start hooks did not finish in ${startTimeoutMs} ms`;
      await withTimeout(unlessAborted(started, this.#retired), startTimeoutMs, late);
      this.#report(running);
    } catch (error) {
      this.#retired.throwIfAborted();
      if (worker.endReason) throw worker.endReason;
      this.#report({ ...running, lastWorkerError: describe(error) });
      worker.killIfStuck();
      started.then(() => this.#report(running)).catch(() => {}); // hooks that were only late
    }
    const runningSince = performance.now();
    void worker.ended.then((reason) => {
      if (performance.now() - runningSince >= steadyRunMs) this.#failuresInARow = 0;
      this.#goDown(reason);
    });
  }

  #goDown(error: unknown): void {
    if (this.#retired.aborted) return;
    this.#worker?.report(errorMessage(error)); // the next start clears it from the health
    this.#start = undefined;
    const { restartDelaysMs } = this.#options.limits;
    const delayMs = restartDelaysMs[this.#failuresInARow++] ?? restartDelaysMs.at(-1);
    this.#restartTimer = setTimeout(() => this.#ensureStart(), delayMs).unref();
    this.#report({ status: 'down', lastWorkerError: describe(error) });
  }

  #report(health: PackageHealth): void {
    if (this.#retired.aborted) return;
    this.#health = health;
    this.#options.onHealthChange();
  }
}

function describe(error: unknown) {
  return { message: errorMessage(error), at: Date.now() };
}
