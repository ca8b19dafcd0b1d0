import { groupMembersTableName } from '../../../sdk/data/groups/members';
import {
  type SignedMembership,
  signedMembershipIn,
} from '../../../sdk/data/groups/signed-membership';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { pausingEvery } from '../../../sdk/util/timers';
import { foldIfPossible } from '../../store/active-set';
import type { Change } from '../../store/change';
import type { TrackedStore } from '../../store/tracked-store';

/** A forged signature takes longer to refuse than a known one to recognise. */
export const VERSIONS_IN_A_TURN = 50;
const RECORDS_AT_ONCE = 1000;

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
  /** Everybody whom any version makes an Admin or more, or by which they were one. */
  readonly userIdsOfAdmins = new Set<string>();
  /** Who had each key for which a role was ever valid here: several, if an Admin has given them the same. */
  readonly userIdsByKey = new Map<string, Set<string>>();
  /** The keys of everybody who has ever signed a version, with whatever right. */
  readonly signingKeys = new Set<string>();
  /** Rises with every record that is read. */
  revision = 0;
  readonly #store: TrackedStore;
  readonly #byRecordId = new Map<string, readonly SignedVersion[]>();
  /** The records with an accepted version. */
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

  /**
   * Adds the other records of the same members, since only all together tell which of them has a member's row. Records
   * without an accepted version never have it, and are left out: any Writer can make thousands.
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
      this.#replace(recordId, [...accepted, ...signedVersionsIn(held, groupId)]);
      await pause();
    }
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
      const wasAdmin = ({ decision, role }: SignedVersion) =>
        role >= GroupMemberRole.Admin || decision.leaderSince !== undefined;
      putIf(all.some(wasAdmin), this.userIdsOfAdmins, userId);
    }
  }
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
