import { signedByKey } from '../../../sdk/crypto/signatures';
import {
  authorityOf,
  type GroupAuthority,
  readmitsFounder,
} from '../../../sdk/data/authority/authority';
import { countedKey } from '../../../sdk/data/authority/counted-key';
import {
  countedVersions,
  leadersOf,
  type MembershipVersion,
  possibleLeadersOf,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import {
  type GroupMember,
  GroupMembers,
  type GroupMembersTable,
  groupMembersTableName,
  membershipFilter,
} from '../../../sdk/data/groups/members';
import { isBackUnheard, isOver } from '../../../sdk/data/groups/membership';
import { MembershipHistory } from '../../../sdk/data/groups/membership-history';
import type { Row } from '../../../sdk/orm/types';
import { UNASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { pausingEvery } from '../../../sdk/util/timers';
import { type Change, compareChanges } from '../../store/change';
import { pastVersionsOf } from '../../store/past-versions';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';
import { heardUpTo } from './heard-since';
import {
  MembershipVersions,
  type SignedVersion,
  signedVersionsIn,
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

type GroupStore = Pick<SyncContext, 'dataContext' | 'store'>;

/** The same for as long as no membership is written. */
const leadersAtLastLook = new WeakMap<TrackedStore, Roles>();

/**
 * Signs removals again that somebody has undone unheard, or that rest on the word of somebody who has left: see
 * `findBackUnheard` and `findLeavers`. Each Admin's device does so once it knows of both, and has heard another Admin's
 * since, see `heardUpTo`. What they sign follows what it ends, so all say the same.
 */
export async function renewRemovals(context: SyncContext): Promise<void> {
  const { dataContext, store } = context;
  const { userContext, dataContextId: groupId } = dataContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (!store.groupId || userContext.groupDataContexts.get(groupId) !== dataContext) return;
  if ((await MembershipVersions.of(store)).userIdsOfReturned.size === 0) return;
  const { authority, leaders } = await Memberships.of(context, []);
  const ownRole = authority.roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (ownRole < GroupMemberRole.Admin || leadersAtLastLook.get(store) === leaders) return;
  const members = GroupMembers(dataContext);
  const membershipOf = (userId: string) => members.findOne(membershipFilter({ groupId, userId }));
  const known = await MembershipVersions.of(store);
  const cameAt = (word?: SignedVersion) => (word ? store.log.appliedAtOf(word.changeId) : 0);
  const heardUpToFor = (signingKey: string) =>
    heardUpTo(context, signingKey, leaders.get(signingKey) ?? GroupMemberRole.None);
  let isDone = true;
  for (const userId of await findBackUnheard(context)) {
    const removals = (known.byUserId.get(userId) ?? []).filter(isOver);
    const removal = removals.toSorted(compareChanges).at(-1);
    if (removal && cameAt(removal) > (await heardUpToFor(removal.signingKey))) {
      isDone = false;
      continue;
    }
    await context.exclusively(async () => {
      const member = await membershipOf(userId);
      if (member && ownRole >= member.role && !isOver(member)) await members.renewRemoval(member);
    });
  }
  for (const farewell of await findLeavers(context)) {
    const { signingKey: key, userId } = farewell;
    if (ownRole < (leaders.get(key) ?? GroupMemberRole.None)) continue;
    const heardAt = await heardUpToFor(key);
    const isHeard = ({ groupMemberId }: GroupMember) => {
      const words = known.ofRecord(groupMemberId).filter(({ signingKey }) => signingKey === key);
      return cameAt(farewell) <= heardAt || words.every((word) => cameAt(word) <= heardAt);
    };
    await context.exclusively(async () => {
      const member = await membershipOf(userId);
      if (!member || signedByKey(member) !== key) return;
      if (!(await endWordOf(member, members, authority, isHeard))) isDone = false;
    });
  }
  if (isDone) leadersAtLastLook.set(store, leaders);
}

/**
 * An Admin's word outlives their farewell, so that whomever they had removed stays out. They could go on removing
 * others with it. So we sign for those removals, and then for theirs. Of those who are in the group, whoever was let in
 * by others stays, in the role that the leaver has given them. Answers whether that is all: what `isHeard` does not
 * pass has to wait.
 */
async function endWordOf(
  leaver: GroupMember,
  members: GroupMembersTable,
  authority: GroupAuthority,
  isHeard: (row: GroupMember) => boolean,
): Promise<boolean> {
  const key = signedByKey(leaver);
  const isInByOthers = async (row: GroupMember) => {
    const versions = await pastVersionsOf(members, row.groupMemberId);
    return new MembershipHistory(versions, { authority }).givenBeside() !== undefined;
  };
  let isWhole = true;
  for (const row of await members.list({ groupId: leaver.groupId })) {
    if (signedByKey(row) !== key || row.userId === leaver.userId) continue;
    if (!isHeard(row)) {
      isWhole = false;
      continue;
    }
    const isKept = !isOver(row) && (await isInByOthers(row));
    // Without rows of their own, whatever these people had been before would come to count again.
    await (isKept ? members.signAndSave(row, UNASKED) : members.renewRemoval(row));
  }
  if (isWhole) await members.renewRemoval(leaver);
  return isWhole;
}

/** Whoever has given up their role by their own word, which still counts: see `endWordOf`. */
async function findLeavers(group: GroupStore): Promise<SignedVersion[]> {
  const { byUserId, userIdsOfAdmins } = await MembershipVersions.of(group.store);
  const { authority, leaders } = await Memberships.of(group, []);
  return [...userIdsOfAdmins].flatMap((userId) => {
    const versions = membershipAmong(byUserId.get(userId) ?? [], authority);
    const latest = countedVersions(versions, leaders).at(-1);
    const isOwn = latest !== undefined && latest.key === latest.signingKey;
    return isOwn && !authority.signersByKey.has(latest.signingKey) ? latest : [];
  });
}

/** The members who are back only because somebody who had not heard of their removal has made them an Admin. */
export async function findBackUnheard(group: GroupStore): Promise<string[]> {
  const known = await MembershipVersions.of(group.store);
  const { byUserId, userIdsOfAdmins, userIdsOfReturned } = known;
  if (userIdsOfReturned.size === 0) return [];
  const { authority, leaders } = await Memberships.of(group, []);
  const countedOf = (userId: string) =>
    countedVersions(membershipAmong(byUserId.get(userId) ?? [], authority), leaders);
  const adminsSince = [...userIdsOfAdmins]
    .flatMap(countedOf)
    .filter(({ role }) => role >= GroupMemberRole.Admin)
    .map(({ signedAt }) => signedAt);
  return [...userIdsOfReturned].filter((userId) => {
    const counted = countedOf(userId);
    const present = counted.at(-1)?.role ?? GroupMemberRole.None;
    // An Admin could date the removal of an Owner from before they were one, and have us sign it.
    const byEquals = counted.filter(({ signingKey }) => (leaders.get(signingKey) ?? 0) >= present);
    return isBackUnheard(byEquals, adminsSince);
  });
}

type KnownVersion = SignedVersion & MembershipVersion;

/** Both by key. */
interface Leadership {
  readonly leaders: Roles;
  readonly possibleLeaders: Roles;
}

const latestLeaderships = new WeakMap<GroupAuthority, Leadership & { revision: number }>();

/** Who leads a group, and what the changes that are just being judged come to under them. */
export class Memberships {
  readonly authority: GroupAuthority;
  /** By key. */
  readonly leaders: Roles;
  readonly #possibleLeaders: Roles;
  readonly #versionsById = new Map<string, KnownVersion>();
  readonly #countedIds: ReadonlySet<string>;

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
    const membershipOf = (userId: string) => {
      const versions = [
        ...(known.byUserId.get(userId) ?? []),
        ...(judgedByUserId.get(userId) ?? []),
      ];
      return membershipAmong([...new Set(versions)], authority);
    };
    const computeLeadership = () => {
      const userIds = new Set([...known.userIdsOfAdmins, ...judgedByUserId.keys()]);
      return leadershipOf(authority, [...userIds].map(membershipOf));
    };
    const leadership =
      arrived.length > 0
        ? computeLeadership()
        : knownLeadership(authority, known.revision, computeLeadership);
    return new Memberships(authority, [...judgedByUserId.keys()].map(membershipOf), leadership);
  }

  private constructor(
    authority: GroupAuthority,
    memberships: readonly (readonly KnownVersion[])[],
    { leaders, possibleLeaders }: Leadership,
  ) {
    this.authority = authority;
    this.leaders = leaders;
    this.#possibleLeaders = possibleLeaders;
    for (const version of memberships.flat()) this.#versionsById.set(version.changeId, version);
    const counted = memberships.flatMap((versions) => countedVersions(versions, this.leaders));
    this.#countedIds = new Set(counted.map(({ changeId }) => changeId));
  }

  /** Whether that version of a membership counts. The last one that does stands. */
  counts({ changeId }: Change): boolean {
    return this.#countedIds.has(changeId);
  }

  /**
   * Whether a version that does not count must be kept and passed on all the same. Its signer may come
   * to have a say once others lose theirs, and devices agree only if they go by the same versions.
   */
  mayComeToCount({ changeId, createdAt, tableName }: Change, row: Row): boolean {
    // An old row of theirs, or one from another group, must not take the place of a newer one.
    const isOfThisGroup = (row.signedContextId ?? row.groupId) === this.authority.groupId;
    if (!isOfThisGroup || row.signedAt !== createdAt) return false;
    const version = this.#versionsById.get(changeId);
    const isMembership = tableName === groupMembersTableName;
    const signingKey = isMembership ? version?.signingKey : signedByKey(row);
    return mayGrant(this.#possibleLeaders.get(signingKey ?? '') ?? 0, version?.role ?? 0);
  }
}

function leadershipOf(
  { founderKey }: GroupAuthority,
  memberships: readonly (readonly KnownVersion[])[],
): Leadership {
  return {
    leaders: leadersOf(founderKey, memberships),
    possibleLeaders: possibleLeadersOf(founderKey, memberships),
  };
}

/** The same for as long as no membership is written, and asked for by each table and page. */
function knownLeadership(
  authority: GroupAuthority,
  revision: number,
  compute: () => Leadership,
): Leadership {
  const latest = latestLeaderships.get(authority);
  if (latest?.revision === revision) return latest;
  const leadership = { revision, ...compute() };
  latestLeaderships.set(authority, leadership);
  return leadership;
}

/** One member's versions, earliest first, and of each voice only the latest, as in the store. */
function membershipAmong(
  versions: readonly SignedVersion[],
  authority: GroupAuthority,
): KnownVersion[] {
  const latestByVoice = new Map<string, SignedVersion>();
  for (const version of withoutForeign(versions, authority).toSorted(compareChanges)) {
    latestByVoice.delete(version.voice); // moves it to the end
    latestByVoice.set(version.voice, version);
  }
  return [...latestByVoice.values()].map((version) => ({
    ...version,
    key: countedKey(version.grantedKey, authority.userRows.get(version.userId)),
  }));
}

/** Only the founder writes the founder's row, until others let them in again under another key. */
function withoutForeign(
  versions: readonly SignedVersion[],
  authority: GroupAuthority,
): readonly SignedVersion[] {
  const { founderKey, founderUserId } = authority;
  if (versions[0]?.userId !== founderUserId) return versions;
  const readmissions = versions.filter(({ grantedKey, userId }) =>
    readmitsFounder(authority, { userId, publicKey: grantedKey }),
  );
  return readmissions.length > 0
    ? readmissions
    : versions.filter(({ signingKey }) => signingKey === founderKey);
}
