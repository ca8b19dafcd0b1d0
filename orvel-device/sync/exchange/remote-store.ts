import type { CountChangesRequest } from '../../../sdk/data/changes/count-changes';
import { groupMembersTableName } from '../../../sdk/data/groups/members';
import { idTime } from '../../../sdk/util/ids';
import { type Change, makeChange } from '../../store/change';
import {
  isWithinLimits,
  type LimitOptions,
  MAX_VALUE_BYTES,
  maxValueBytes,
} from '../../store/change-limits';
import type { SyncPeer } from '../types';
import { isOfferedChange, type OfferedChange } from './offered-change';
import {
  answerSchemas,
  ask,
  type CountAnswer,
  changesToBytes,
  type GetAnswer,
  type ListAnswer,
  MAX_ANSWER_BYTES,
  MAX_PAGE_SIZE,
} from './protocol';
import { countFitting } from './serve-changes';

/** The most that is fetched of one record, whose changes may have several long values. */
const MAX_FETCHED_BYTES = 2 * MAX_VALUE_BYTES;

/** One store of another device, as the calls show it. Nothing leaves here unparsed. */
export class RemoteStore {
  readonly peer: SyncPeer;
  readonly #store: string;
  /** Whether the device is the user's own, from which larger values are taken. */
  readonly isOwn: boolean;

  constructor(peer: SyncPeer, storeId: string, { isOwn = false } = {}) {
    this.peer = peer;
    this.#store = storeId;
    this.isOwn = isOwn;
  }

  list(after: number, limit: number, idsOnly: boolean): Promise<ListAnswer> {
    const request = { store: this.#store, after, limit, idsOnly };
    return ask(this.peer, 'sync.list', request, answerSchemas.list);
  }

  count(request: CountChangesRequest): Promise<CountAnswer> {
    return ask(this.peer, 'sync.count', { ...request, store: this.#store }, answerSchemas.count);
  }

  /** Fetches the changes that are active there, one answer at a time. */
  async *get(ids: readonly string[]): AsyncGenerator<OfferedChange[]> {
    for await (const { changes } of this.#lookUp(ids)) yield this.parse(changes);
  }

  /** Answers which of the changes are neither active there nor deletes that wait for their row. */
  async filterToLacking(ids: readonly string[]): Promise<string[]> {
    const lacking = new Set(ids);
    for await (const { changes, waitingDeleteIds } of this.#lookUp(ids)) {
      for (const { changeId } of this.parse(changes)) lacking.delete(changeId);
      for (const changeId of waitingDeleteIds ?? []) lacking.delete(changeId);
    }
    return [...lacking];
  }

  async activeChangesOf(tableName: string, recordId: string): Promise<Change[]> {
    const isAsked = (change: OfferedChange) =>
      change.tableName === tableName && change.recordId === recordId;
    return this.#complete((await this.#offeredFor(tableName, recordId)).filter(isAsked));
  }

  /** Asks what ended our own membership in a group that we may not read there: see `removed-member.ts`. */
  async endOfOwnRole(groupMemberId: string, shown: readonly Change[]): Promise<Change[]> {
    const grants = changesToBytes(shown);
    return this.#complete(await this.#offeredFor(groupMembersTableName, groupMemberId, { grants }));
  }

  parse(offered: readonly unknown[]): OfferedChange[] {
    const changes = offered.filter(isOfferedChange);
    const malformed = offered.length - changes.length;
    if (malformed > 0) {
      console.warn(`Left out ${malformed} malformed changes from device ${this.peer.deviceId}`);
    }
    return changes;
  }

  /** Fetches the value that was too long to come along, and gives each change its true id. */
  async complete(
    page: readonly OfferedChange[],
    options?: Pick<LimitOptions, 'isSigned'>,
  ): Promise<Change[]> {
    // All that a page brings for one record is read and written in one go.
    if (countFitting(page) < page.length) throw new Error('The offered changes are too long');
    return this.#complete(page, options);
  }

  async #complete(
    offered: readonly OfferedChange[],
    { isSigned }: Pick<LimitOptions, 'isSigned'> = {},
  ): Promise<Change[]> {
    const limits = { isShared: !this.isOwn, isSigned };
    const longBytes = offered.reduce((sum, { valueBytes }) => sum + (valueBytes ?? 0), 0);
    if (longBytes > MAX_FETCHED_BYTES) throw new Error('The offered changes are too long');
    const changes: Change[] = [];
    for (const change of offered) {
      const { changeId, valueBytes, value = null } = change;
      const isTooLong = (valueBytes ?? 0) > maxValueBytes(change.tableName, limits);
      const isFetched = valueBytes && !isTooLong;
      const whole = isFetched ? await this.#fetchValue(changeId, valueBytes) : value;
      if (whole === undefined) continue;
      if (!isTooLong && isWithinLimits({ ...change, value: whole }, limits))
        changes.push(offeredToChange(change, whole));
      else console.warn(`Left out an oversized change from device ${this.peer.deviceId}`);
    }
    return changes;
  }

  async #offeredFor(
    tableName: string,
    recordId: string,
    alongside?: { grants: Uint8Array },
  ): Promise<OfferedChange[]> {
    const request = { store: this.#store, tableName, recordId, ...alongside };
    const { changes } = await ask(this.peer, 'sync.record', request, answerSchemas.record);
    return this.parse(changes);
  }

  async *#lookUp(ids: readonly string[]): AsyncGenerator<GetAnswer> {
    for (let start = 0; start < ids.length; ) {
      const request = { store: this.#store, ids: ids.slice(start, start + MAX_PAGE_SIZE) };
      const answer = await ask(this.peer, 'sync.get', request, answerSchemas.get);
      start += Math.min(answer.looked, request.ids.length);
      yield answer;
    }
  }

  /** Fetches a long value in pieces. Answers nothing when the change was superseded meanwhile. */
  async #fetchValue(id: string, length: number): Promise<string | undefined> {
    const pieces: Uint8Array[] = [];
    for (let from = 0; from < length; ) {
      const request = { store: this.#store, id, from };
      const { bytes } = await ask(this.peer, 'sync.get', request, answerSchemas.piece);
      if (!bytes?.length) return undefined;
      // The bound on what is fetched goes by the lengths that were announced.
      if (bytes.length !== Math.min(length - from, MAX_ANSWER_BYTES)) {
        throw new Error('Malformed sync.get answer');
      }
      pieces.push(bytes.slice()); // a view would keep the whole answer, however it was padded
      from += bytes.length;
    }
    return Buffer.concat(pieces).toString();
  }
}

/** The change as it is stored here, without the transaction: by that a store knows what was written on its own device. */
function offeredToChange(offered: OfferedChange, value: string | null): Change {
  const { changeId, tableName, recordId, op, path, createdAt } = offered;
  return makeChange({ tableName, recordId, op, path, value, createdAt }, idTime(changeId), null);
}
