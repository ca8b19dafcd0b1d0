import type { gitContract } from '../../packages/git/src/package';
import { COMMIT, gitContractId, REF_NAME } from '../../packages/git/src/protocol';
import type { ConsumerTable } from '../../sdk/contracts/consumer/members';
import type { FilesTools } from '../../sdk/contracts/system/file-contents';
import type { ShapeOf } from '../../sdk/define/declare/contract';
import { FILES_MAX_FILE_BYTES, readWholeFile, saveWholeFile } from '../../sdk/define/whole-file';
import { filesContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { printWarning } from '../output';
import type { Session } from '../session';
import {
  createPack,
  isAncestor,
  presentObjects,
  resolveObject,
  storePacks,
  wholeObjects,
} from './local-repository';

/** The largest pack that is kept as a row: while that travels, the other rows wait. */
const MAX_ROW_BYTES = 4 * 1024 * 1024;

/** One by one, the pushes of a year took minutes. */
const MAX_STORED_AT_ONCE = 100;

type GitShape = ShapeOf<typeof gitContract>;
type GitTools = GitShape['tools'];
type Packs = ConsumerTable<GitShape['tables']['Packs']>;
type Listing = Awaited<ReturnType<GitTools['git-read-repository']>>;
type Bundle = Listing['bundles'][number];
type PushedRef = Parameters<GitTools['git-record-push']>[0]['refs'][number];

interface Push {
  bundle: Bundle;
  pack: Uint8Array;
}

interface Failure {
  bundle: Bundle;
  reason: string;
}

export interface PushRequest {
  /** Empty to delete the ref. */
  source: string;
  name: string;
  isForced: boolean;
}

/** A repository that the Git package keeps, as it stood when it was opened. */
export class RemoteRepository {
  readonly refs: Listing['refs'];
  /** Tips that a push may leave behind, as Git has compared them with what its user last fetched. */
  readonly leasedTips = new Set<string>();
  readonly #repositoryId: string;
  readonly #bundles: readonly Bundle[];
  readonly #git: GitTools;
  readonly #packs: Packs;
  readonly #files: FilesTools;

  static async open(session: Session, repositoryId: string): Promise<RemoteRepository> {
    const git = session.tools<GitTools>(gitContractId);
    const listing = await git['git-read-repository']({ repositoryId });
    return new RemoteRepository(session, repositoryId, listing);
  }

  /** Takes only well-formed refs: the group's Admins may have written the package that answers. */
  private constructor(session: Session, repositoryId: string, listing: Listing) {
    const isRef = ([name, commit]: [string, string]) => REF_NAME.test(name) && COMMIT.test(commit);
    this.refs = Object.fromEntries(Object.entries(listing.refs).filter(isRef));
    this.#repositoryId = repositoryId;
    this.#bundles = listing.bundles.map((bundle) => ({
      ...bundle,
      updates: bundle.updates.filter(({ commit }) => !commit || COMMIT.test(commit)),
    }));
    this.#git = session.tools(gitContractId);
    this.#packs = session.contract(gitContractId).table('Packs') as Packs;
    this.#files = session.tools(filesContractId);
  }

  /** Fetches all that there is, and answers the refs that are whole here: Git takes all of them or none. */
  async fetch(): Promise<Listing['refs']> {
    const reason = await this.#takeBundles();
    const whole = await wholeObjects(Object.values(this.refs));
    const refs = Object.entries(this.refs).filter(([, commit]) => whole.has(commit));
    const missing = Object.keys(this.refs).filter((name) => !whole.has(this.refs[name] ?? ''));
    if (missing.length === 0) return this.refs;
    const why = reason ?? 'not all of its pushes have reached this device';
    const text = `Could not fetch ${missing.join(', ')}: ${why}`;
    if (refs.length === 0) throw new Error(text);
    printWarning(text);
    return Object.fromEntries(refs);
  }

  /** Answers the reason for each ref that was refused. */
  async push(requests: readonly PushRequest[]): Promise<Map<string, string>> {
    const refusals = new Map<string, string>();
    const known = await wholeObjects([...(await presentObjects(Object.values(this.refs)))]);
    const refs: PushedRef[] = [];
    for (const request of requests) {
      const pushed = await this.#judge(request, known);
      if (typeof pushed === 'string') refusals.set(request.name, pushed);
      else refs.push(pushed);
    }
    if (refs.length === 0) return refusals;
    try {
      const commits = refs.flatMap(({ commit }) => commit ?? []);
      const pack = await createPack(commits, [...known]);
      const kept = pack && (await this.#keep(pack));
      await this.#git['git-record-push']({ repositoryId: this.#repositoryId, ...kept, refs });
    } catch (error) {
      for (const { name } of refs) refusals.set(name, errorMessage(error));
    }
    return refusals;
  }

  /** Stores the objects of the bundles that are missing here. Answers why the first could not be taken: later ones build on it. */
  async #takeBundles(): Promise<string | undefined> {
    const tipsOf = ({ updates }: Bundle) => updates.flatMap(({ commit }) => commit ?? []);
    const present = await presentObjects(this.#bundles.flatMap(tipsOf));
    let failures: Failure[] = [];
    let waiting = this.#bundles.filter((bundle) => tipsOf(bundle).some((tip) => !present.has(tip)));
    // Bundles sort by their makers' clocks, so one may come before another that it builds on.
    for (let before = -1; waiting.length !== before; ) {
      before = waiting.length;
      failures = await this.#take(waiting);
      waiting = failures.map(({ bundle }) => bundle);
    }
    return failures[0]?.reason;
  }

  /**
   * Stores usual pushes together, and large ones one by one: many of these would fill the memory, and take longer to
   * unpack than to store.
   */
  async #take(bundles: readonly Bundle[]): Promise<Failure[]> {
    const failures: Failure[] = [];
    let pushes: Push[] = [];
    let bytes = 0;
    async function storeRead(): Promise<void> {
      failures.push(...(await storePushes(pushes)));
      pushes = [];
      bytes = 0;
    }
    for (const bundle of bundles) {
      try {
        const pack = await this.#packOf(bundle);
        if (!pack) continue;
        const isFull = pushes.length === MAX_STORED_AT_ONCE || bytes + pack.length > MAX_ROW_BYTES;
        if (isFull) await storeRead();
        pushes.push({ bundle, pack });
        bytes += pack.length;
      } catch (error) {
        await storeRead();
        failures.push({ bundle, reason: errorMessage(error) });
      }
    }
    await storeRead();
    return failures;
  }

  /** Answers nothing while the push's row has not reached this device. */
  async #packOf({ bundleId, fileId }: Bundle): Promise<Uint8Array | undefined> {
    if (fileId) {
      const limit = { maxBytes: FILES_MAX_FILE_BYTES };
      return (await readWholeFile(this.#files.read, fileId, limit)).bytes;
    }
    const row = await this.#packs.get(bundleId);
    return row && Buffer.from(row.objects, 'base64');
  }

  /** Usual pushes are kept as rows, which reach every device by themselves. Files reach only those that ask. */
  async #keep(pack: Uint8Array) {
    if (pack.length <= MAX_ROW_BYTES) return { objects: Buffer.from(pack).toString('base64') };
    printWarning('This push is large: keep Orvel running until another device has fetched it.');
    const { fileId } = await saveWholeFile(this.#files, { name: 'push.pack', bytes: pack });
    return { fileId };
  }

  /** What to record for the ref, or why not, in the words to which Git adds its own advice. */
  async #judge(
    { source, name, isForced }: PushRequest,
    known: ReadonlySet<string>,
  ): Promise<PushedRef | string> {
    const current = this.refs[name];
    if (!source) return { name, supersedes: current ? [current] : [] };
    const commit = await resolveObject(source);
    if (!commit) return `${source} is no object`;
    const supersedes = current && (isForced || this.leasedTips.has(current)) ? [current] : [];
    for (const [tipName, tip] of Object.entries(this.refs)) {
      const isOfThisRef = tipName === name || tipName.startsWith(`${name}-diverged-`);
      if (isOfThisRef && known.has(tip) && (await isAncestor(tip, commit))) supersedes.push(tip);
    }
    if (!current || supersedes.includes(current)) return { name, commit, supersedes };
    return known.has(current) ? 'non-fast forward' : 'fetch first';
  }
}

/** Stores all together, or if that fails each half by itself, until those that fail are alone. */
async function storePushes(pushes: readonly Push[]): Promise<Failure[]> {
  const [push] = pushes;
  if (!push) return [];
  try {
    await storePacks(pushes.map(({ pack }) => pack));
    return [];
  } catch (error) {
    if (pushes.length === 1) return [{ bundle: push.bundle, reason: errorMessage(error) }];
    const middle = pushes.length / 2;
    const failures = await storePushes(pushes.slice(0, middle));
    return [...failures, ...(await storePushes(pushes.slice(middle)))];
  }
}
