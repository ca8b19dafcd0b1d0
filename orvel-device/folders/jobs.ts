/*
 * Runs long work in the background and keeps a record of it that can be looked up by id. `start`
 * hands the work an abort signal and a progress callback; the run changes one state object, which
 * the map exposes to whoever finds the job. Progress goes out at intervals while the work runs,
 * then a finish event, and the record stays until its time to live is over. Cancelling signals the
 * work and waits until it has stopped.
 */
import { LOCAL_FOLDERS_JOB_TTL_MS } from '../../sdk/contracts/system/local-folders';
import type { FolderJob, LocalFoldersEvents } from '../../sdk/contracts/system/local-folders-shape';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { errorMessage } from '../../sdk/util/errors';
import { newid } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { unrefTimer } from '../../sdk/util/timers';

/** What the work of a job is given. */
export interface JobControl {
  readonly signal: AbortSignal;
  addProgress(units: { done?: number; total?: number }): void;
}

export interface Job {
  readonly grant: LocalFolderGrant;
  readonly state: FolderJob;
  /** Completes when the work has stopped, and tells whether this call is what stopped it. */
  cancel(): Promise<boolean>;
}

/** The least time between two reports of progress: a folder of small files would send thousands a second. */
const PROGRESS_INTERVAL_MS = 100;

/** The index and assemble jobs that are running, or have ended within the hour. */
export class FolderJobs {
  readonly progress = new Listeners<[LocalFoldersEvents['jobProgress']]>('Error on job progress:');
  readonly finishes = new Listeners<[LocalFoldersEvents['jobFinished']]>(
    'Error on a finished job:',
  );
  readonly #jobsById = new Map<string, Job>();

  start(
    grant: LocalFolderGrant,
    kind: FolderJob['kind'],
    work: (control: JobControl) => Promise<FolderJob['result']>,
  ): string {
    const state: FolderJob = { jobId: newid(), kind, status: 'running', done: 0, total: 0 };
    const abort = new AbortController();
    const ended = this.#run(state, abort.signal, work);
    const cancel = async () => {
      // Read before the abort, so of two overlapping calls only the first can answer true. The
      // status is checked again afterwards, as work that completes in spite of the signal ends as
      // 'done'.
      const isFirst = state.status === 'running' && !abort.signal.aborted;
      abort.abort(new Error('The job was cancelled'));
      await ended;
      return isFirst && state.status === 'cancelled';
    };
    this.#jobsById.set(state.jobId, { grant, state, cancel });
    return state.jobId;
  }

  find(jobId: string): Job | undefined {
    return this.#jobsById.get(jobId);
  }

  async cancelAll(grantId?: string): Promise<void> {
    // Ended jobs are among these; cancelling one changes no status.
    const jobs = [...this.#jobsById.values()].filter(
      ({ grant }) => !grantId || grant.grantId === grantId,
    );
    await Promise.all(jobs.map((job) => job.cancel()));
  }

  async #run(
    state: FolderJob,
    signal: AbortSignal,
    work: (control: JobControl) => Promise<FolderJob['result']>,
  ): Promise<void> {
    const { jobId } = state;
    let reportTimer: NodeJS.Timeout | undefined;
    const report = () => {
      clearTimeout(reportTimer);
      reportTimer = undefined;
      this.progress.notify({ jobId, done: state.done, total: state.total });
    };
    const addProgress: JobControl['addProgress'] = ({ done = 0, total = 0 }) => {
      state.done += done;
      state.total += total;
      // A pending timer is kept, so three files done while it waits give one report, with all
      // three counted.
      reportTimer ??= setTimeout(report, PROGRESS_INTERVAL_MS);
    };
    try {
      state.result = await work({ signal, addProgress });
      state.status = 'done';
    } catch (error) {
      // Once aborted, whatever the work throws counts as the cancellation, not as an error.
      state.status = signal.aborted ? 'cancelled' : 'error';
      if (!signal.aborted) state.error = errorMessage(error);
    }
    // Sends the counts that still wait for the timer, so the last progress comes before the
    // finish.
    if (reportTimer) report();
    this.finishes.notify({
      jobId,
      status: state.status,
      ...(state.error && { error: state.error }),
    });
    unrefTimer(setTimeout(() => this.#jobsById.delete(jobId), LOCAL_FOLDERS_JOB_TTL_MS));
  }
}
