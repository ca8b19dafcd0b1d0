import { z } from 'zod';
import type { UserContext } from '../../sdk/context/user-context';
import { chooseDataContext } from '../../sdk/contracts/router/data-context';
import {
  LOCAL_FOLDERS_CHUNK_MAX,
  LOCAL_FOLDERS_READ_RANGE_MAX,
} from '../../sdk/contracts/system/local-folders';
import type {
  GrantedPath,
  LocalFoldersEvents,
  LocalFoldersTools,
} from '../../sdk/contracts/system/local-folders-shape';
import {
  type LocalFolderGrant,
  localFolderGrantModeSchema,
} from '../../sdk/data/packages/local-folders';
import type { SqlDatabase } from '../../sdk/orm/types';
import { unlessAborted } from '../../sdk/util/abort';
import { deferred } from '../../sdk/util/deferred';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { LimitedQueue } from '../../sdk/util/limited-queue';
import { assertByteCount } from '../files/byte-count';
import type { SharerDialler } from '../files/chunk-exchange';
import { Assembly, partialNameOf } from './assembly';
import { BlockExchange } from './block-exchange';
import { BlockIndex } from './block-index';
import { BLOCK_HASH } from './blocks';
import { FolderWatch } from './folder-watch';
import { type FolderCaller, FolderGrants, mayUseGrant } from './grants';
import { Indexing } from './indexing';
import { FolderJobs, type Job } from './jobs';
import { moveEntry, trashEntry } from './moving';
import { inFolder, isSameStamp } from './open-folder';
import { listEntries, readFileRange, statEntry } from './reading';
import { failureAt, isMissing, pathToNames } from './relative-path';
import { purgeTrash } from './trash';

export interface LocalFoldersOptions {
  readonly userContext: UserContext;
  /** The personal store, which holds the grants and the index. */
  readonly db: SqlDatabase;
  readonly dialSharers: SharerDialler;
}

export type FolderEvent = LocalFoldersEvents[keyof LocalFoldersEvents];

type Input<Name extends keyof LocalFoldersTools> = Parameters<LocalFoldersTools[Name]>[0];
type Output<Name extends keyof LocalFoldersTools> = ReturnType<LocalFoldersTools[Name]>;

/** The assemblies that run at once. A package that mirrors a folder may start one for every file. */
export const ASSEMBLIES_AT_ONCE = 128;

const blocksSchema = z.array(
  z.object({
    hash: z.string().regex(BLOCK_HASH),
    size: z.number().int().min(1).max(LOCAL_FOLDERS_CHUNK_MAX),
  }),
);

/** The folders that the operator has granted, and all that callers may do in them. */
export class LocalFolders {
  readonly grants: FolderGrants;
  readonly exchange: BlockExchange;
  readonly watch: FolderWatch;
  readonly jobs = new FolderJobs();
  readonly #userContext: UserContext;
  readonly #index: BlockIndex;
  /** Changes in turn, by root, which grants can share: between a look at a path and its change comes no other. */
  readonly #changes = new KeyedQueue();
  /** Jobs that would undo each other's work: the indexings of a grant, the assemblies of a file. */
  readonly #lines = new KeyedQueue();
  readonly #assemblies = new LimitedQueue(ASSEMBLIES_AT_ONCE);

  constructor({ userContext, db, dialSharers }: LocalFoldersOptions) {
    this.#userContext = userContext;
    this.grants = new FolderGrants(userContext.userDataContext);
    this.#index = new BlockIndex(userContext.userDataContext, db);
    this.exchange = new BlockExchange(this.grants, this.#index, dialSharers);
    this.watch = new FolderWatch(this.grants);
  }

  /** Grants a folder, on the operator's word alone. `pickFolder` is asked when the request names none. */
  async requestGrant(
    request: Input<'requestGrant'>,
    pickFolder: () => Promise<string | undefined>,
  ): Output<'requestGrant'> {
    if (!localFolderGrantModeSchema.safeParse(request.mode).success) {
      throw new Error('mode must be "read" or "readwrite"');
    }
    chooseDataContext(this.#userContext, request.groupId);
    const path = request.absolutePath ?? (await pickFolder());
    if (path === undefined) throw new Error('The choice of a folder was cancelled');
    const grant = await this.grants.add(request, path);
    await this.watch.followGrants();
    return asTold(grant);
  }

  async listGrants(caller: FolderCaller): Output<'listGrants'> {
    const grants = await this.grants.active();
    return { grants: grants.filter((grant) => mayUseGrant(caller, grant)).map(asTold) };
  }

  async revokeGrant(
    { grantId }: Input<'revokeGrant'>,
    caller: FolderCaller,
  ): Output<'revokeGrant'> {
    await this.grants.revoke(caller, grantId);
    await Promise.all([this.jobs.cancelAll(grantId), this.watch.followGrants()]);
    await this.#index.forgetUnder(grantId, '');
    return { revoked: true };
  }

  async list(
    { grantId, relPath = '', recursive = false }: Input<'list'>,
    caller: FolderCaller,
  ): Output<'list'> {
    const grant = await this.grants.require(caller, grantId, 'read');
    return { entries: await at(relPath, listEntries(grant, relPath, recursive)) };
  }

  async stat({ grantId, relPath }: Input<'stat'>, caller: FolderCaller): Output<'stat'> {
    const grant = await this.grants.require(caller, grantId, 'read');
    return at(relPath, statEntry(grant, relPath));
  }

  async readRange(
    { grantId, relPath, offset, length }: Input<'readRange'>,
    caller: FolderCaller,
  ): Output<'readRange'> {
    const grant = await this.grants.require(caller, grantId, 'read');
    assertByteCount('offset', offset);
    assertByteCount('length', length);
    const capped = Math.min(length, LOCAL_FOLDERS_READ_RANGE_MAX);
    const bytes = await at(relPath, readFileRange(grant, relPath, offset, capped));
    return { dataBase64: bytes.toString('base64'), bytesRead: bytes.length };
  }

  async index({ grantId, relPath = '' }: Input<'index'>, caller: FolderCaller): Output<'index'> {
    await this.#assertWritable({ grantId, relPath }, caller);
    // The grant is checked last, or a revocation could come between the check and the job that it must cancel.
    const grant = await this.grants.require(caller, grantId, 'write');
    const queue: Queue = (task) => this.#lines.run(grantId, task);
    const jobId = this.jobs.start(grant, 'index', (job) =>
      inLine(queue, job.signal, () =>
        at(relPath, new Indexing(grant, this.#index, job).run(relPath)),
      ),
    );
    return { jobId };
  }

  async getFileBlocks(
    { grantId, relPath }: Input<'getFileBlocks'>,
    caller: FolderCaller,
  ): Output<'getFileBlocks'> {
    const grant = await this.grants.require(caller, grantId, 'read');
    const file = await this.#index.fileAt(grantId, pathToNames(relPath).join('/'));
    const entry = file && (await statEntry(grant, relPath).catch(() => undefined));
    // The file has changed since, or the row is of another whose name is composed differently.
    if (!file || !entry || !isSameStamp(file, entry)) return { indexed: false, blocks: [] };
    return { indexed: true, size: file.size, mtimeMs: file.mtimeMs, blocks: file.blocks };
  }

  async assemble(input: Input<'assemble'>, caller: FolderCaller): Output<'assemble'> {
    const { grantId, relPath, mtimeMs = 0 } = input;
    const { data: blocks } = blocksSchema.safeParse(input.blocks);
    if (!blocks) {
      throw new Error(
        `Each block needs a hexadecimal SHA-256 hash and a size from 1 to ${LOCAL_FOLDERS_CHUNK_MAX}`,
      );
    }
    if (!Number.isFinite(mtimeMs) || mtimeMs < 0) throw new Error('mtimeMs must not be negative');
    if ((await this.#assertWritable(input, caller))?.isDirectory()) {
      throw new Error(`"${relPath}": it is a folder`);
    }
    const grant = await this.grants.require(caller, grantId, 'write');
    const { grants, exchange } = this;
    const services = { grants, exchange, index: this.#index, inTurn: this.#inTurn.bind(this) };
    const line = `${grant.absolutePath}/${partialNameOf(relPath)}`;
    const queue: Queue = (task) => this.#lines.run(line, () => this.#assemblies.run(task));
    const jobId = this.jobs.start(grant, 'assemble', (job) =>
      inLine(queue, job.signal, () =>
        at(relPath, new Assembly(services, grant, { ...input, blocks }, job).run()),
      ),
    );
    return { jobId };
  }

  async getJob({ jobId }: Input<'getJob'>, caller: FolderCaller): Output<'getJob'> {
    return { ...(await this.#requireJob(jobId, caller)).state };
  }

  async cancelJob({ jobId }: Input<'cancelJob'>, caller: FolderCaller): Output<'cancelJob'> {
    return { cancelled: await (await this.#requireJob(jobId, caller)).cancel() };
  }

  async move({ grantId, from, to }: Input<'move'>, caller: FolderCaller): Output<'move'> {
    const grant = await this.grants.require(caller, grantId, 'write');
    const moving = this.#inTurn(grant, () => moveEntry(grant, this.#index, from, to));
    await at(`${from} → ${to}`, moving);
    return { moved: true };
  }

  async trash({ grantId, relPath }: Input<'trash'>, caller: FolderCaller): Output<'trash'> {
    const grant = await this.grants.require(caller, grantId, 'write');
    const trashing = this.#inTurn(grant, () => trashEntry(grant, this.#index, relPath));
    return { trashed: true, trashPath: await at(relPath, trashing) };
  }

  async purgeTrash(
    { grantId, olderThanDays }: Input<'purgeTrash'>,
    caller: FolderCaller,
  ): Output<'purgeTrash'> {
    const grant = await this.grants.require(caller, grantId, 'write');
    if (!(olderThanDays >= 0)) throw new Error('olderThanDays must not be negative');
    const purging = this.#inTurn(grant, () => purgeTrash(grant, olderThanDays));
    return { removed: await at('trash', purging) };
  }

  /** A package hears only of its own grants and their jobs. */
  async mayHear(event: FolderEvent, caller: FolderCaller): Promise<boolean> {
    const grant =
      'jobId' in event
        ? this.jobs.find(event.jobId)?.grant
        : await this.grants.find(caller, event.grantId);
    return grant !== undefined && mayUseGrant(caller, grant);
  }

  /** Await it before the stores are closed. */
  async dispose(): Promise<void> {
    this.exchange.dispose();
    await Promise.all([this.jobs.cancelAll(), this.watch.dispose(), this.#changes.idle()]);
  }

  /** Answers what stands at the path. Fails the call, not a job that has fetched a whole file. */
  async #assertWritable({ grantId, relPath }: GrantedPath, caller: FolderCaller) {
    const grant = await this.grants.require(caller, grantId, 'write');
    const names = pathToNames(relPath);
    const name = names.pop() ?? '.';
    try {
      return await inFolder(grant, names, async (folder) => folder.stat(await folder.spell(name)));
    } catch (error) {
      if (!isMissing(error)) throw failureAt(relPath, error);
      return undefined;
    }
  }

  async #requireJob(jobId: string, caller: FolderCaller): Promise<Job> {
    const job = this.jobs.find(jobId);
    if (!job || !mayUseGrant(caller, job.grant)) throw new Error(`There is no job ${jobId}`);
    return job;
  }

  /** The grant is looked at again: it may have been revoked while the change waited. */
  #inTurn<Result>(grant: LocalFolderGrant, change: () => Promise<Result>): Promise<Result> {
    return this.#changes.run(grant.absolutePath, async () => {
      await this.grants.require({}, grant.grantId, 'write');
      return change();
    });
  }
}

/** The grant as callers see it: whether a disk is mounted at its folder is for the host alone. */
function asTold({ isMountPoint, ...grant }: LocalFolderGrant): LocalFolderGrant {
  return grant;
}

type Queue = <Result>(task: () => Promise<Result>) => Promise<Result>;

/** Runs a job's work in its queue. A job that is cancelled while it waits ends at once. */
async function inLine<Result>(
  queue: Queue,
  signal: AbortSignal,
  work: () => Promise<Result>,
): Promise<Result> {
  const turn = deferred<void>();
  const outcome = queue(() => {
    turn.resolve();
    signal.throwIfAborted();
    return work();
  });
  outcome.catch(() => {}); // nobody waits for it after a cancel
  await unlessAborted(turn.promise, signal);
  return outcome;
}

function at<Result>(relPath: string, work: Promise<Result>): Promise<Result> {
  return work.catch((error) => Promise.reject(failureAt(relPath, error)));
}
