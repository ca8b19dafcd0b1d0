import { type GroupMember, groupMembersTableName } from '../../../sdk/data/groups/members';
import { isEndOfInvite, isOver } from '../../../sdk/data/groups/membership';
import {
  nameOfWord,
  type SignedMembership,
  signedMembershipIn,
} from '../../../sdk/data/groups/signed-membership';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { groupBy, uniqueBy } from '../../../sdk/util/group-by';
import { pausingEvery } from '../../../sdk/util/timers';
import { foldIfPossible } from '../../store/active-set';
import type { Change } from '../../store/change';
import { CHANGE_COLUMNS, HELD } from '../../store/change-log';
import type { TrackedStore } from '../../store/tracked-store';

/** A forged signature takes longer to refuse than a known one to recognise. */
export const VERSIONS_IN_A_TURN = 50;
const RECORDS_AT_ONCE = 1000;
/** Every Writer can add to them without end. */
const MAX_REPLACED = 100;

const REPLACED = `SELECT ${CHANGE_COLUMNS}, value FROM ChangeTrackingV2
  WHERE tableName = '${groupMembersTableName}' AND recordId = ? AND supersededAt < ${HELD}
    AND op = 'set' AND value IS NOT NULL
  ORDER BY createdAt DESC LIMIT ${MAX_REPLACED}`;

/** A properly signed version of a membership, and the change that brought it. */
export interface SignedVersion extends SignedMembership {
  readonly changeId: string;
  readonly recordId: string;
  readonly createdAt: number;
}

const versionsByStore = new WeakMap<TrackedStore, MembershipVersions>();

/** Every version of a group's memberships in its store, whether or not it counts. */
export class MembershipVersions {
  /** A member has one row at most. It counts under any id, or an old grant could come back past it. */
  readonly byUserId = new Map<string, readonly SignedVersion[]>();
  /** Of everybody whom any version makes an Admin, or more. */
  readonly userIdsOfAdmins = new Set<string>();
  /** Of everybody who was ever made one, as far as the store can tell: see `mayHaveMadeAdmin`. */
  readonly userIdsEverAdmin = new Set<string>();
  /** Of everybody whom one version removes, or once did, and another gives a role. */
  readonly userIdsOfReturned = new Set<string>();
  /** By every key for which a role has ever counted here, who had it. An Admin can give several the same. */
  readonly userIdsByKey = new Map<string, Set<string>>();
  /** Of everybody who has ever signed one, with whatever right. */
  readonly signingKeys = new Set<string>();
  /** Rises with every record that is read. */
  revision = 0;
  readonly #store: TrackedStore;
  readonly #byRecordId = new Map<string, readonly SignedVersion[]>();
  /** What signers have replaced by their next word, where a removal or the role of an Admin is among it. */
  readonly #replacedByRecordId = new Map<string, readonly SignedVersion[]>();
  /** Of the records with an accepted version. */
  readonly #acceptedIds = new Set<string>();
  readonly #unreadIds: Set<string>;

  /** Reads what was written since the last call. */
  static async of(store: TrackedStore): Promise<MembershipVersions> {
    const versions = versionsByStore.get(store) ?? new MembershipVersions(store);
    versionsByStore.set(store, versions);
    await versions.#read();
    return versions;
  }

  private constructor(store: TrackedStore) {
    this.#store = store;
    const pages = store.log.recordIdPages(groupMembersTableName, RECORDS_AT_ONCE);
    this.#unreadIds = new Set([...pages].flat());
    store.onCommit(({ recordIdsByTableName }) => {
      const written = recordIdsByTableName.get(groupMembersTableName) ?? [];
      for (const recordId of written) this.#unreadIds.add(recordId);
    });
  }

  ofRecord(recordId: string): readonly SignedVersion[] {
    return this.#byRecordId.get(recordId) ?? [];
  }

  /** The member's row, and what others have said at the same time. */
  standing({ groupMemberId, signedAt }: GroupMember): readonly SignedVersion[] {
    return this.ofRecord(groupMemberId).filter((version) => version.signedAt === signedAt);
  }

  /**
   * With the other records of the same members: which of them has the row follows from all together. Where nothing was
   * accepted there is none, and any Writer can make thousands of those.
   */
  withOtherRecords(recordIds: readonly string[], arrivals: readonly Change[]): string[] {
    const arrived = arrivals.map((change) => String(foldIfPossible([change])?.userId));
    const stored = recordIds.flatMap((id) => this.ofRecord(id).map(({ userId }) => userId));
    const others = [...new Set([...arrived, ...stored])]
      .flatMap((userId) => this.byUserId.get(userId) ?? [])
      .map(({ recordId }) => recordId)
      .filter((recordId) => this.#acceptedIds.has(recordId));
    return [...new Set([...recordIds, ...others])];
  }

  /**
   * All that was said of somebody, also what its signer has replaced since. The two devices of a user speak with one
   * voice, and the later word may come from the one that had not heard of the earlier.
   */
  historyOf(userId: string): readonly SignedVersion[] {
    const latest = this.byUserId.get(userId) ?? [];
    const recordIds = [...new Set(latest.map(({ recordId }) => recordId))];
    const replaced = recordIds.flatMap((id) => this.#replacedByRecordId.get(id) ?? []);
    const said = [...latest, ...replaced.filter((version) => version.userId === userId)];
    const asTheyCame = said.sort((a, b) => (a.changeId < b.changeId ? -1 : 1));
    return uniqueBy(asTheyCame, (word) => nameOfWord(word, word.signingKey, word.grantedKey));
  }

  async #read(): Promise<void> {
    const { groupId, log } = this.#store;
    const pause = pausingEvery(VERSIONS_IN_A_TURN);
    for (const recordId of this.#unreadIds) {
      this.#unreadIds.delete(recordId);
      const { active, held } = log.liveChangesOf(groupMembersTableName, recordId);
      const accepted = signedVersionsIn(active, groupId);
      for (const { grantedKey, userId } of accepted) {
        if (!grantedKey) continue;
        const userIds = this.userIdsByKey.get(grantedKey) ?? new Set();
        this.userIdsByKey.set(grantedKey, userIds.add(userId));
      }
      putIf(accepted.length > 0, this.#acceptedIds, recordId);
      this.#readReplaced(recordId, active);
      this.#replace(recordId, [...accepted, ...signedVersionsIn(held, groupId)]);
      await pause();
    }
  }

  #readReplaced(recordId: string, active: readonly Change[]): void {
    const { db, groupId } = this.#store;
    const changes = db.allSync<Change>(REPLACED, [recordId]);
    const isTelling = (change: Change) => {
      const row = foldIfPossible([change]) as GroupMember | undefined;
      return row !== undefined && (isOver(row) || mayHaveMadeAdmin(row));
    };
    if ([...changes, ...active].some(isTelling)) {
      this.#replacedByRecordId.set(recordId, signedVersionsIn(changes, groupId));
    } else this.#replacedByRecordId.delete(recordId);
  }

  #replace(recordId: string, versions: readonly SignedVersion[]): void {
    const before = new Set(this.ofRecord(recordId));
    this.#byRecordId.set(recordId, versions);
    this.revision++;
    for (const { signingKey } of versions) this.signingKeys.add(signingKey);
    const versionsByUserId = groupBy(versions, ({ userId }) => userId);
    const formerUserIds = [...before].map(({ userId }) => userId);
    for (const userId of new Set([...formerUserIds, ...versionsByUserId.keys()])) {
      const others = (this.byUserId.get(userId) ?? []).filter((other) => !before.has(other));
      const all = [...others, ...(versionsByUserId.get(userId) ?? [])];
      this.byUserId.set(userId, all);
      const history = this.historyOf(userId);
      const isAdmin = ({ role }: SignedVersion) => role >= GroupMemberRole.Admin;
      putIf(all.some(isAdmin), this.userIdsOfAdmins, userId);
      putIf(history.some(mayHaveMadeAdmin), this.userIdsEverAdmin, userId);
      putIf(!all.every(isOver) && history.some(isOver), this.userIdsOfReturned, userId);
    }
  }
}

/** The end of an invite is dated like the grant that it has replaced, and does not tell its role. */
export function mayHaveMadeAdmin(version: Pick<GroupMember, 'deleted' | 'role'>): boolean {
  return version.role >= GroupMemberRole.Admin || isEndOfInvite(version);
}

function putIf(isIn: boolean, ids: Set<string>, id: string): void {
  if (isIn) ids.add(id);
  else ids.delete(id);
}

export function signedVersionsIn(
  changes: readonly Change[],
  groupId: string | undefined,
): SignedVersion[] {
  return changes.flatMap((change) => signedVersionIn(change, groupId) ?? []);
}

function signedVersionIn(change: Change, groupId: string | undefined): SignedVersion | undefined {
  const { changeId, createdAt, recordId } = change;
  const row = foldIfPossible([change]);
  const version = row?.groupMemberId === recordId && signedMembershipIn(row, groupId);
  if (!version || version.signedAt !== createdAt) return undefined;
  return { ...version, changeId, recordId, createdAt };
}
