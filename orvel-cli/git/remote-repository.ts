import type { gitContract } from '../../packages/git/src/package';
import { COMMIT, gitContractId, REF_NAME } from '../../packages/git/src/protocol';
import type { FilesTools } from '../../sdk/contracts/system/file-contents';
import type { ShapeOf } from '../../sdk/define/declare/contract';
import { lazyMembers } from '../../sdk/define/lazy-members';
import { FILES_MAX_FILE_BYTES, readWholeFile, saveWholeFile } from '../../sdk/define/whole-file';
import { filesContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { printWarning } from '../output';
import type { Session } from '../session';
import {
  createBundle,
  isAncestor,
  presentObjects,
  resolveObject,
  unbundle,
  wholeObjects,
} from './local-repository';

type GitTools = ShapeOf<typeof gitContract>['tools'];
type Listing = Awaited<ReturnType<GitTools['git-read-repository']>>;
type PushedRef = Parameters<GitTools['git-record-push']>[0]['refs'][number];

export interface PushRequest {
  /** Empty to delete the ref. */
  source: string;
  name: string;
  isForced: boolean;
}

/** A repository that the Git package keeps, as it stood when it was opened. */
export class RemoteRepository {
  readonly refs: Listing['refs'];
  readonly #repositoryId: string;
  readonly #bundles: Listing['bundles'];
  readonly #git: GitTools;
  readonly #files: FilesTools;

  static async open(session: Session, repositoryId: string): Promise<RemoteRepository> {
    const toolsOf = <Tools>(contractId: string) => {
      const members = session.contract(contractId);
      return lazyMembers((name) => members.tool(name)) as Tools;
    };
    const git = toolsOf<GitTools>(gitContractId);
    const listing = await git['git-read-repository']({ repositoryId });
    return new RemoteRepository(repositoryId, listing, git, toolsOf(filesContractId));
  }

  /** Takes only well-formed refs: the group's Admins may have written the package that answers. */
  private constructor(repositoryId: string, listing: Listing, git: GitTools, files: FilesTools) {
    const isRef = ([name, commit]: [string, string]) => REF_NAME.test(name) && COMMIT.test(commit);
    this.refs = Object.fromEntries(Object.entries(listing.refs).filter(isRef));
    this.#repositoryId = repositoryId;
    this.#bundles = listing.bundles.map((bundle) => ({
      ...bundle,
      updates: bundle.updates.filter(({ commit }) => !commit || COMMIT.test(commit)),
    }));
    this.#git = git;
    this.#files = files;
  }

  /** Fetches all that there is, and answers the refs that are whole here: Git takes all of them or none. */
  async fetch(): Promise<Listing['refs']> {
    const reasons = await this.#takeBundles();
    const refs = Object.entries(this.refs);
    const whole = await wholeObjects(Object.values(this.refs));
    const missing = refs
      .filter(([, commit]) => !whole.has(commit))
      .map(([name, commit]) => {
        const reason = reasons.get(commit) ?? 'not all of its pushes have reached this device';
        return `Could not fetch ${name}: ${reason}`;
      });
    if (missing.length > 0 && missing.length === refs.length) throw new Error(missing.join('\n'));
    for (const line of missing) printWarning(line);
    return Object.fromEntries(refs.filter(([, commit]) => whole.has(commit)));
  }

  /** Answers the reason for each ref that was refused. */
  async push(requests: readonly PushRequest[]): Promise<Map<string, string>> {
    const refusals = new Map<string, string>();
    const known = await presentObjects(Object.values(this.refs));
    const refs: PushedRef[] = [];
    for (const request of requests) {
      const pushed = await this.#judge(request, known);
      if (typeof pushed === 'string') refusals.set(request.name, pushed);
      else refs.push(pushed);
    }
    if (refs.length === 0) return refusals;
    try {
      const bytes = await createBundle(
        refs.flatMap(({ commit }) => commit ?? []),
        [...known],
      );
      const file = bytes && (await saveWholeFile(this.#files, { name: 'push.bundle', bytes }));
      await this.#git['git-record-push']({
        repositoryId: this.#repositoryId,
        fileId: file?.fileId,
        refs,
      });
    } catch (error) {
      for (const { name } of refs) refusals.set(name, errorMessage(error));
    }
    return refusals;
  }

  /** Stores the objects of the bundles that are missing here. Answers why a commit's bundle could not be taken. */
  async #takeBundles(): Promise<Map<string, string>> {
    const tipsOf = ({ updates }: Listing['bundles'][number]) =>
      updates.flatMap(({ commit }) => commit ?? []);
    const present = await presentObjects(this.#bundles.flatMap(tipsOf));
    const reasons = new Map<string, string>();
    let waiting = this.#bundles.filter((bundle) => tipsOf(bundle).some((tip) => !present.has(tip)));
    // Bundles sort by their makers' clocks, so one may come before another that it builds on.
    for (let before = -1; waiting.length !== before; ) {
      before = waiting.length;
      const failed: typeof waiting = [];
      for (const bundle of waiting) {
        await this.#take(bundle.fileId).catch((error) => {
          for (const tip of tipsOf(bundle)) reasons.set(tip, errorMessage(error));
          failed.push(bundle);
        });
      }
      waiting = failed;
    }
    return reasons;
  }

  async #take(fileId: string | undefined): Promise<void> {
    if (!fileId) return;
    const { bytes } = await readWholeFile(this.#files.read, fileId, {
      maxBytes: FILES_MAX_FILE_BYTES,
    });
    await unbundle(bytes);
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
    const supersedes = current && isForced ? [current] : [];
    for (const [tipName, tip] of Object.entries(this.refs)) {
      const isOfThisRef = tipName === name || tipName.startsWith(`${name}-diverged-`);
      if (isOfThisRef && known.has(tip) && (await isAncestor(tip, commit))) supersedes.push(tip);
    }
    if (!current || supersedes.includes(current)) return { name, commit, supersedes };
    return known.has(current) ? 'non-fast forward' : 'fetch first';
  }
}
