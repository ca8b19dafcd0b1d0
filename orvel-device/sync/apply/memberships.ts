import { signedByKey } from '../../../sdk/crypto/signatures';
import { type GroupAuthority, getGroupAuthority } from '../../../sdk/data/authority/authority';
import {
  countedVersions,
  leadersOf,
  type MembershipVersion,
  possibleLeadersOf,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import { holderOfKey } from '../../../sdk/data/authority/queries';
import { countedKey } from '../../../sdk/data/authority/verified-rows';
import { groupMembersTableName } from '../../../sdk/data/groups/members';
import type { Row } from '../../../sdk/orm/types';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { pausingEvery } from '../../../sdk/util/timers';
import { type Change, compareChanges } from '../../store/change';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';
import {
  MembershipVersions,
  type SignedVersion,
  signedVersionIn,
  VERSIONS_IN_A_TURN,
} from './membership-versions';

/** Somebody who has, or had, a say in who may do what. */
export interface GroupLeader {
  readonly key: string;
  /** As it follows from all memberships together. */
  readonly role: GroupMemberRole;
  /** As the stored rows have it. The two differ until those are written again. */
  readonly roleInForce: GroupMemberRole;
}

/** As long as they stay the same, no version of any row comes to stand or to fall. */
export async function leadersOfGroup(context: SyncContext): Promise<GroupLeader[]> {
  const { authority, leaders } = await Memberships.of(context);
  return [...leaders]
    .map(([key, role]) => {
      const roleInForce = holderOfKey(authority, key)?.signerRole ?? GroupMemberRole.None;
      return { key, role, roleInForce };
    })
    .sort((a, b) => (a.key < b.key ? -1 : 1));
}

type KnownVersion = SignedVersion & MembershipVersion;

/** A group's memberships, as its store and the versions that are just arriving make them. */
export class Memberships {
  readonly authority: GroupAuthority;
  /** By key. */
  readonly leaders: Roles;
  readonly #possibleLeaders: Roles;
  readonly #known: MembershipVersions;
  readonly #arrivingByUserId: ReadonlyMap<string, readonly SignedVersion[]>;
  readonly #versionsByUserId = new Map<string, readonly KnownVersion[]>();
  readonly #countedIdsByUserId = new Map<string, ReadonlySet<string>>();

  static async of(
    { dataContext, store }: SyncContext,
    verdicts: readonly Verdict[] = [],
  ): Promise<Memberships> {
    const arriving: SignedVersion[] = [];
    const pause = pausingEvery(VERSIONS_IN_A_TURN);
    for (const change of verdicts.flatMap(({ arrivals }) => arrivals)) {
      if (change.tableName !== groupMembersTableName) break;
      await pause();
      const version = signedVersionIn(change, store.groupId);
      if (version) arriving.push(version);
    }
    const authority = await getGroupAuthority(dataContext.userContext, dataContext.dataContextId);
    return new Memberships(await MembershipVersions.of(store), arriving, authority);
  }

  private constructor(
    known: MembershipVersions,
    arriving: readonly SignedVersion[],
    authority: GroupAuthority,
  ) {
    this.authority = authority;
    this.#known = known;
    this.#arrivingByUserId = groupBy(arriving, ({ userId }) => userId);
    const userIds = new Set([...known.userIdsOfAdmins, ...this.#arrivingByUserId.keys()]);
    const contested = [...userIds].map((userId) => this.#versionsOf(userId));
    const founderKey = authority.keys.get(authority.founderUserId ?? '');
    this.leaders = leadersOf(founderKey, contested);
    this.#possibleLeaders = possibleLeadersOf(founderKey, contested);
  }

  /** Whether that version of a membership counts. The last one that does stands. */
  counts({ changeId }: Change, row: Row): boolean {
    const userId = String(row.userId);
    const countedIds =
      this.#countedIdsByUserId.get(userId) ??
      new Set(countedVersions(this.#versionsOf(userId), this.leaders).map((it) => it.changeId));
    this.#countedIdsByUserId.set(userId, countedIds);
    return countedIds.has(changeId);
  }

  /**
   * Whether a version that does not count must be kept and passed on all the same. Its signer may come
   * to have a say once others lose theirs, and devices agree only if they go by the same versions.
   */
  mayComeToCount({ changeId, createdAt, tableName }: Change, row: Row): boolean {
    const { groupId } = this.authority;
    const version =
      tableName === groupMembersTableName
        ? this.#versionsOf(String(row.userId)).find((known) => known.changeId === changeId)
        : { role: GroupMemberRole.None, signingKey: signedByKey(row) };
    // An old row of theirs, or one from another group, must not take the place of a newer one.
    const isGenuine =
      row.signedAt === createdAt && (row.signedContextId ?? row.groupId) === groupId;
    const signerRole = this.#possibleLeaders.get(version?.signingKey ?? '') ?? GroupMemberRole.None;
    return !!version && isGenuine && signerRole >= Math.max(GroupMemberRole.Admin, version.role);
  }

  #versionsOf(userId: string): readonly KnownVersion[] {
    const versions = this.#versionsByUserId.get(userId) ?? this.#latestOf(userId);
    this.#versionsByUserId.set(userId, versions);
    return versions;
  }

  /** One member's versions, earliest first, and of each voice only the latest, as in the store. */
  #latestOf(userId: string): KnownVersion[] {
    const { founderUserId, keys, users } = this.authority;
    const known = this.#known.byUserId.get(userId) ?? [];
    const latestByVoice = new Map<string, SignedVersion>();
    for (const version of [...known, ...(this.#arrivingByUserId.get(userId) ?? [])].sort(
      compareChanges,
    )) {
      // Only the founder writes the founder's row.
      if (userId === founderUserId && version.signingKey !== keys.get(userId)) continue;
      latestByVoice.delete(version.voice); // moves it to the end
      latestByVoice.set(version.voice, version);
    }
    return [...latestByVoice.values()].map((version) => ({
      ...version,
      key: countedKey(version.grantedKey, users.get(userId)),
    }));
  }
}
