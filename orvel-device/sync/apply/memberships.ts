import { signedByKey } from '../../../sdk/crypto/signatures';
import { authorityOf, type GroupAuthority } from '../../../sdk/data/authority/authority';
import { leadersOf, possibleLeadersOf } from '../../../sdk/data/authority/leaders';
import { withMemberKeys } from '../../../sdk/data/authority/member-keys';
import {
  type MembershipVersion,
  type Roles,
  validVersions,
} from '../../../sdk/data/authority/valid-versions';
import { groupMembersTableName } from '../../../sdk/data/groups/members';
import { latestVersions } from '../../../sdk/data/groups/versions';
import type { Row } from '../../../sdk/orm/types';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { pausingEvery } from '../../../sdk/util/timers';
import { compareVersions } from '../../store/active-set';
import type { Change } from '../../store/change';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';
import { nextKeysIn } from './held-profiles';
import {
  MembershipVersions,
  type SignedVersion,
  signedVersionsIn,
  VERSIONS_IN_A_TURN,
} from './membership-versions';

/** Somebody who decides, or did, who may do what. */
export interface GroupLeader {
  readonly key: string;
  /** The role that follows from all memberships together. */
  readonly role: GroupMemberRole;
  /** The role that the stored rows give. It differs from the other until those are written again. */
  readonly roleInForce: GroupMemberRole;
}

/** The group's Admins and founder. While these and their roles stay the same, so does what counts of any row. */
export async function leadersOfGroup(context: SyncContext): Promise<GroupLeader[]> {
  const { authority, leaders } = await Memberships.of(context, []);
  const { Admin, None } = GroupMemberRole;
  const keysInForce = [...authority.signersByKey].flatMap(([key, { signerRole }]) =>
    signerRole >= Admin ? key : [],
  );
  return [...new Set([...leaders.keys(), ...keysInForce])].sort().map((key) => {
    const roleInForce = authority.signersByKey.get(key)?.signerRole ?? None;
    return { key, role: leaders.get(key) ?? None, roleInForce };
  });
}

export type GroupStore = Pick<SyncContext, 'dataContext' | 'store'>;

type KnownVersion = SignedVersion & MembershipVersion;

/** The roles of a group's leaders, and of all who may yet turn out to be one, by their keys. */
interface Leadership {
  readonly leaders: Roles;
  readonly possibleLeaders: Roles;
  /** The one of the versions from which they follow. */
  readonly revision: number;
}

/** The leadership under each authority. Kept, since every table of every page asks for it. */
const latestLeaderships = new WeakMap<GroupAuthority, Leadership>();

/** Who leads a group, and what the changes that are just being judged come to under them. */
export class Memberships {
  readonly authority: GroupAuthority;
  /** The leaders' roles, by their keys. */
  readonly leaders: Roles;
  readonly #possibleLeaders: Roles;
  readonly #known: MembershipVersions;
  readonly #store: TrackedStore;
  #nextKeys: ReturnType<typeof nextKeysIn> | undefined;
  readonly #versionsById = new Map<string, KnownVersion>();
  /** The place of each valid version among those of its member. */
  readonly #placesByChangeId = new Map<string, number>();
  /** The one record of each user that has their row: others may bear their id too. */
  readonly #recordIdsByUserId = new Map<string, string>();

  static async of(
    { dataContext, store }: GroupStore,
    verdicts: readonly Verdict[],
  ): Promise<Memberships> {
    const authority = await authorityOf(dataContext);
    const known = await MembershipVersions.of(store);
    const arrived: SignedVersion[] = [];
    const pause = pausingEvery(VERSIONS_IN_A_TURN);
    for (const change of verdicts.flatMap(({ arrivals }) => arrivals)) {
      if (change.tableName !== groupMembersTableName) break;
      await pause();
      arrived.push(...signedVersionsIn([change], store.groupId));
    }
    const judged = verdicts.flatMap(({ record }) => known.ofRecord(record.recordId));
    const judgedByUserId = groupBy([...judged, ...arrived], ({ userId }) => userId);
    const versionsOfMember = (userId: string) => {
      const versions = [
        ...(known.byUserId.get(userId) ?? []),
        ...(judgedByUserId.get(userId) ?? []),
      ];
      return membershipAmong([...new Set(versions)], authority);
    };
    const computeLeadership = (): Leadership => {
      const userIds = new Set([...known.userIdsOfAdmins, ...judgedByUserId.keys()]);
      const all = [...userIds].map(versionsOfMember);
      const { founderKey } = authority;
      const possibleLeaders = possibleLeadersOf(founderKey, all);
      return { leaders: leadersOf(founderKey, all), possibleLeaders, revision: known.revision };
    };
    let leadership = arrived.length === 0 ? latestLeaderships.get(authority) : undefined;
    if (leadership?.revision !== known.revision) leadership = computeLeadership();
    if (arrived.length === 0) latestLeaderships.set(authority, leadership);
    const memberships = [...judgedByUserId.keys()].map(versionsOfMember);
    return new Memberships(store, authority, known, memberships, leadership);
  }

  private constructor(
    store: TrackedStore,
    authority: GroupAuthority,
    known: MembershipVersions,
    memberships: readonly (readonly KnownVersion[])[],
    { leaders, possibleLeaders }: Leadership,
  ) {
    this.#store = store;
    this.authority = authority;
    this.#known = known;
    this.leaders = leaders;
    this.#possibleLeaders = possibleLeaders;
    for (const version of memberships.flat()) this.#versionsById.set(version.changeId, version);
    for (const versions of memberships) {
      for (const [place, version] of validVersions(versions, leaders).entries()) {
        this.#placesByChangeId.set(version.changeId, place);
        this.#recordIdsByUserId.set(version.userId, version.recordId); // the last one's in the end
      }
    }
  }

  /** The place of a valid version of a membership among the others. The last one stands. */
  placeOf({ changeId }: Change): number | undefined {
    return this.#placesByChangeId.get(changeId);
  }

  /**
   * Whether the member's row has another id. An Admin can put in somebody under any, and only the record with the
   * latest valid version has a row.
   */
  isElsewhere({ groupMemberId, userId }: Row): boolean {
    return (this.#recordIdsByUserId.get(String(userId)) ?? groupMemberId) !== groupMemberId;
  }

  /**
   * Whether the change is what a member has signed about somebody else. Most likely they had not heard that they are no
   * Admin any more, so the user is not asked about it.
   */
  isByMember(change: Change, row: Row): boolean {
    if (change.tableName !== groupMembersTableName || !this.#isOfItsTime(change, row)) return false;
    const signers = this.#signersOf(row);
    return signers !== undefined && !signers.has(String(row.userId));
  }

  /**
   * Whether a former Admin has signed the row about somebody who was let in by others. Whoever makes them an Admin
   * again must know of that. All else that Readers sign would only fill the store.
   */
  isByFormerAdmin(row: Row): boolean {
    if (!this.#recordIdsByUserId.has(String(row.userId))) return false;
    const signers = this.#signersOf(row) ?? [];
    return [...signers].some((userId) => this.#known.userIdsOfAdmins.has(userId));
  }

  /** The users whose key has signed the row, also if that is an Admin's next key, which does not count yet. */
  #signersOf(row: Row): ReadonlySet<string> | undefined {
    const key = signedByKey(row) ?? '';
    this.#nextKeys ??= nextKeysIn(this.#store);
    return this.#known.userIdsByKey.get(key) ?? this.#nextKeys.get(key);
  }

  /**
   * Whether a version that is not valid must be kept and passed on all the same. Its signer may come to have the role for
   * it once others lose theirs, and devices agree only if they go by the same versions.
   */
  mayComeToCount(change: Change, row: Row): boolean {
    if (!this.#isOfItsTime(change, row)) return false;
    const version = this.#versionsById.get(change.changeId);
    const isMembership = change.tableName === groupMembersTableName;
    const signingKey = isMembership ? version?.signingKey : signedByKey(row);
    return mayGrant(this.#possibleLeaders.get(signingKey ?? '') ?? 0, version?.role ?? 0);
  }

  /** Whether the row was signed for this group and when the change says: an old one must not pass for a newer. */
  #isOfItsTime({ createdAt }: Change, row: Row): boolean {
    const isOfThisGroup = (row.signedContextId ?? row.groupId) === this.authority.groupId;
    return isOfThisGroup && row.signedAt === createdAt;
  }
}

/** One member's versions, of each signer the latest on each subject, in the order in which they count. */
export function membershipAmong(
  versions: readonly SignedVersion[],
  authority: GroupAuthority,
): KnownVersion[] {
  return latestVersions(withMemberKeys(versions.toSorted(compareVersions), authority));
}
