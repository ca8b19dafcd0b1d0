import type { DataContext } from '../../context/data-context';
import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import { deterministicGroupMemberId } from '../../util/ids';
import { pausingEvery } from '../../util/timers';
import { countedKey } from '../authority/counted-key';
import {
  countedVersions,
  type Membership,
  type MembershipVersion,
  type Roles,
} from '../authority/counted-memberships';
import { followerOf } from '../authority/followers';
import { leadersOf } from '../authority/leaders';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { isGivenByLink, timeOfChangeTo } from '../signing/signed-after';
import { asSigned, MemberKeys } from './member-keys';
import type { MembershipChange } from './members';
import { endsInviteAlone, isEndOfInvite, isOver, isRemoval } from './membership';
import { type GroupMember, latestOfEach } from './signed-membership';
import { versionsSourceOf } from './versions-source';

/** A member whose role rests on words that would count no more, or would come to count. */
export interface ChangedMember {
  readonly row: GroupMember;
  /** What the signed-in user has to say of them. Without that, what is left stands. */
  readonly role: GroupMemberRole | undefined;
  /** Theirs, as far as anybody but those who go can tell. */
  readonly key: string | undefined;
  /** When the last of these words was said. */
  readonly saidAt: number;
  /** Whether that was the end of an invite or a lower link, which had nothing to do with what the member has. */
  readonly isBesideInvite: boolean;
  /** Whoever has given them what they have. */
  readonly granter: GroupMember | undefined;
}

type MembershipsByUserId = ReadonlyMap<string, Membership>;
type Said = Pick<MembershipVersion, 'deleted' | 'role' | 'signedAt'>;

/** Somebody whom those who go had let in, and of whom others have said more since. If that falls, the grant counts again. */
export interface GuestOfOthers {
  readonly row: GroupMember;
  readonly grant: MembershipVersion;
  readonly isOut: boolean;
}

interface FoundMember extends ChangedMember {
  /** Who has said what they have, and what is left. */
  readonly signingKeys: readonly (string | undefined)[];
  /** Whether others come to lead, or lead no more, once the user has said it. */
  readonly altersLeaders: boolean;
}

export interface Settlement {
  /** The date of the change. Otherwise it comes last. */
  readonly signedAt?: number;
  /** Whoever has nothing else goes, and the rest have what is left. Otherwise, all keep what they have. */
  readonly letsGo?: boolean;
  /** Whether what was said last of a member falls without a word for it. */
  readonly isInVain?: (row: GroupMember) => boolean;
}

export interface Changes {
  readonly members: readonly ChangedMember[];
  readonly others: readonly GuestOfOthers[];
  /** The same by the user's own word. That may only tell what an invite in vain had left of it. */
  readonly resting: readonly GroupMember[];
  /** The keys of those who would lose the say of an Admin, the one whose role changes among them. */
  readonly formerLeaders: readonly string[];
  /** Whether the signed-in user would have less to say. */
  readonly endsOwnRole: boolean;
  /** The date at which the change holds. */
  readonly signedAt: number;
}

const { Admin, None } = GroupMemberRole;
const REMOVED = { role: None, deleted: true } as const;
const MEMBERS_IN_A_TURN = 50;

/**
 * What the signed-in user would change for others by that change. Whoever leads follows from all memberships together, and
 * so does this: the words of one person may rest on those of many others.
 */
export async function changesFor(
  group: DataContext,
  change: MembershipChange,
  settlement: Settlement,
): Promise<Changes> {
  const forecast = await Forecast.of(group, settlement);
  let signedAt = forecast.say(change, settlement.signedAt);
  const settled: ChangedMember[] = [];
  for (;;) {
    const { endsOwnRole, found, others, resting } = await forecast.compare();
    const pending = found.filter(({ altersLeaders }) => altersLeaders);
    if (pending.length === 0) {
      const latest = forecast.latestWordOn(change.userId);
      if (latest && latest.signedAt > signedAt) {
        // It counted for nothing until now, and comes to count by what the user says of its signer.
        signedAt = forecast.say(change, timeOfChangeTo(latest));
        continue;
      }
      const members = [...settled, ...found];
      const formerLeaders = forecast.formerLeaders();
      return { members, others, resting, endsOwnRole, formerLeaders, signedAt };
    }
    // What the user says of these decides in turn about what they have said. First come those who rest on none of the others.
    const keys = new Set(pending.map(({ key }) => key));
    const first = pending.filter(
      ({ key, signingKeys }) => !signingKeys.some((other) => other !== key && keys.has(other)),
    );
    for (const member of first.length > 0 ? first : pending) {
      const { key: publicKey, role = None, row, saidAt } = member;
      forecast.say({ userId: row.userId, role, publicKey, deleted: role === None }, saidAt + 1);
      settled.push(member);
    }
  }
}

/**
 * Whether that change would count for nothing, or cost the signed-in user their own role: they may have it only by what that
 * member has said, or by what would come to count again without them.
 */
export async function gainsNothing(group: DataContext, change: MembershipChange): Promise<boolean> {
  return (await Forecast.of(group, {})).gainsNothingBy(change);
}

/** Who has which role now, and who would once the signed-in user has said more. */
class Forecast {
  readonly #authority: GroupAuthority;
  readonly #keys: MemberKeys;
  readonly #ownId: string;
  readonly #ownKey: string;
  readonly #settlement: Settlement;
  readonly #rowsByUserId: ReadonlyMap<string, GroupMember>;
  readonly #versionsByUserId: MembershipsByUserId;
  /** What everybody has said last, as it is stored. */
  readonly #saidByUserId: ReadonlyMap<string, readonly GroupMember[]>;
  readonly #leaders: Roles;
  #leaderKeys: ReadonlySet<string> | undefined;
  #laterLeaders: Roles;
  /** Of those of whom the user says something. */
  readonly #laterByUserId = new Map<string, Membership>();

  static async of(group: DataContext, settlement: Settlement): Promise<Forecast> {
    const authority = await followerOf(group).current();
    const { members } = authorityTables(group);
    const me = await group.userContext.getMe();
    const rows = await members.list({ groupId: group.dataContextId });
    const said = (await versionsSourceOf(members)?.getLatestVersions()) ?? rows;
    const saidByUserId = groupBy(said, ({ userId }) => userId);
    const versionsByUserId = new Map<string, Membership>();
    const pause = pausingEvery(MEMBERS_IN_A_TURN);
    for (const [userId, said] of saidByUserId) {
      await pause();
      const signed = asSigned(said, authority);
      versionsByUserId.set(userId, latestOfEach(signed.sort(compareSignedAt)));
    }
    return new Forecast(
      group,
      authority,
      me?.publicKey ?? '',
      settlement,
      new Map(rows.map((row) => [row.userId, row])),
      versionsByUserId,
      saidByUserId,
    );
  }

  private constructor(
    group: DataContext,
    authority: GroupAuthority,
    ownKey: string,
    settlement: Settlement,
    rowsByUserId: ReadonlyMap<string, GroupMember>,
    versionsByUserId: MembershipsByUserId,
    saidByUserId: ReadonlyMap<string, readonly GroupMember[]>,
  ) {
    this.#authority = authority;
    this.#keys = new MemberKeys(group, authority);
    this.#ownId = group.userContext.userId;
    this.#ownKey = ownKey;
    this.#settlement = settlement;
    this.#rowsByUserId = rowsByUserId;
    this.#versionsByUserId = versionsByUserId;
    this.#saidByUserId = saidByUserId;
    this.#leaders = this.#leadersBy(versionsByUserId);
    this.#laterLeaders = this.#leaders;
  }

  gainsNothingBy(change: MembershipChange): boolean {
    const { userId } = change;
    if (this.#losesRoleWithout(new Map(this.#versionsByUserId), [userId])) return true;
    this.say(change);
    const later = new Map([...this.#versionsByUserId, ...this.#laterByUserId]);
    const laterLeaders = this.#leadersBy(later);
    const latest = countedVersions(later.get(userId) ?? [], laterLeaders).at(-1);
    if (latest && latest.signingKey !== this.#ownKey) return true;
    // Whoever that member had removed may be back, and the user may have their role from nobody else.
    const isBack = ([, versions]: [string, Membership]) =>
      roleIn(countedVersions(versions, this.#leaders).at(-1)) < Admin &&
      roleIn(countedVersions(versions, laterLeaders).at(-1)) >= Admin;
    const backIds = [...later].filter(isBack).map(([id]) => id);
    return backIds.length > 0 && this.#losesRoleWithout(later, [userId, ...backIds]);
  }

  #losesRoleWithout(
    versionsByUserId: Map<string, Membership>,
    userIds: readonly string[],
  ): boolean {
    for (const userId of userIds) versionsByUserId.delete(userId);
    const leaders = this.#leadersBy(versionsByUserId);
    return (leaders.get(this.#ownKey) ?? None) < (this.#leaders.get(this.#ownKey) ?? Admin);
  }

  #leadersBy(memberships: MembershipsByUserId): Roles {
    return leadersOf(this.#authority.founderKey, [...memberships.values()]);
  }

  /** Answers when it is said. */
  say({ userId, publicKey, role, deleted }: MembershipChange, time?: number): number {
    const versions = this.#versionsByUserId.get(userId) ?? [];
    const key = countedKey(publicKey, this.#authority.userRows.get(userId)) ?? versions.at(-1)?.key;
    const signedAt = time ?? Math.max(Date.now(), ...versions.map((one) => one.signedAt + 1));
    const word = { userId, role, deleted, key, signedAt, signingKey: this.#ownKey };
    const said = [...versions, word];
    this.#laterByUserId.set(userId, latestOfEach(said.sort(compareSignedAt)));
    return signedAt;
  }

  /** What stands of somebody of whom the user has said something. */
  latestWordOn(userId: string): MembershipVersion | undefined {
    return countedVersions(this.#laterByUserId.get(userId) ?? [], this.#laterLeaders).at(-1);
  }

  /** Finds everybody else whose role rests on other words then. */
  async compare(): Promise<
    Pick<Changes, 'endsOwnRole' | 'others' | 'resting'> & { found: FoundMember[] }
  > {
    const later = new Map([...this.#versionsByUserId, ...this.#laterByUserId]);
    this.#laterLeaders = this.#leadersBy(later);
    this.#leaderKeys ??= this.#keys.ofLeaders(this.#leaders);
    const laterLeaderKeys = this.#keys.ofLeaders(this.#laterLeaders);
    const found: FoundMember[] = [];
    const others: GuestOfOthers[] = [];
    const resting: GroupMember[] = [];
    let endsOwnRole = false;
    const pause = pausingEvery(MEMBERS_IN_A_TURN);
    for (const [userId, row] of this.#rowsByUserId) {
      await pause();
      if (this.#laterByUserId.has(userId)) continue;
      const versions = this.#versionsByUserId.get(userId) ?? [];
      const counted = countedVersions(versions, this.#leaders);
      const before = counted.at(-1);
      const countedLater = countedVersions(versions, this.#laterLeaders);
      const left = countedLater.at(-1);
      if (userId === this.#ownId) {
        endsOwnRole = roleIn(left) < roleIn(before); // nobody signs for themselves
        continue;
      }
      const first = () => this.#keys.firstSaidOf(this.#saidByUserId.get(userId) ?? []);
      const said = { userId, latest: versions, counted, countedLater, first };
      const key = await this.#keys.keyOf(said, {
        leaders: this.#leaderKeys,
        laterLeaders: laterLeaderKeys,
      });
      if (this.#wouldReturn(userId, counted, countedLater)) {
        found.push(this.#changed({ ...row, ...REMOVED }, key, before, left, false));
        continue;
      }
      const isLasting = this.#isLasting(counted, countedLater);
      const hasOtherKey = before && !isOver(before) && key !== before.key;
      if (before !== left || hasOtherKey || !isLasting) {
        found.push(this.#changed(row, key, before, left, isLasting));
        continue;
      }
      const grant = counted.findLast((word) => !isOver(word) && word !== before);
      const hasFallen = grant && !countedLater.includes(grant) && grant.key !== grant.signingKey;
      if (!hasFallen || !before || before.signingKey === before.key) continue;
      if (before.signingKey !== this.#ownKey) others.push({ row, grant, isOut: isOver(before) });
      else if (!isOver(before)) resting.push(row);
    }
    return { found: [...found, ...(await this.#findUnseen())], others, resting, endsOwnRole };
  }

  /**
   * Whether somebody who is out would be back without a word for it: they had gone with a leaver who is let in again now, or
   * have declined to come back after a removal that falls.
   */
  #wouldReturn(userId: string, counted: Membership, countedLater: Membership): boolean {
    const { roles } = this.#authority;
    const before = counted.at(-1);
    if (roles.get(userId) || !before) return false;
    if (!isOver(before)) {
      const hasReturned = ([id, versions]: [string, Membership]) =>
        !roles.get(id) && versions.some(({ key }) => key === before.signingKey);
      return roleIn(countedLater.at(-1)) > None && [...this.#laterByUserId].some(hasReturned);
    }
    return endsInviteAlone(before) && counted.some(isRemoval) && !countedLater.some(isRemoval);
  }

  /** Without a row, as nothing that was said of them has ever counted. Nobody has seen them as members, so they stay out. */
  async #findUnseen(): Promise<FoundMember[]> {
    const { founderUserId, groupId = '' } = this.#authority;
    const found: FoundMember[] = [];
    const pause = pausingEvery(MEMBERS_IN_A_TURN);
    for (const [userId, versions] of this.#versionsByUserId) {
      await pause();
      if (this.#rowsByUserId.has(userId) || this.#laterByUserId.has(userId)) continue;
      const before = countedVersions(versions, this.#leaders).at(-1);
      const left = countedVersions(versions, this.#laterLeaders).at(-1);
      const comesIn = roleIn(before) === None && roleIn(left) > None;
      if (!comesIn || userId === founderUserId || userId === this.#ownId) continue;
      const groupMemberId = deterministicGroupMemberId(groupId, userId);
      const removal = { groupMemberId, groupId, userId, ...REMOVED, signature: '' };
      found.push(this.#changed(removal, left?.key, before, left, true));
    }
    return found;
  }

  /**
   * Whether what is left of a member stays so. Somebody may just be removing another Admin who has said the same as those who
   * go now, and see that the word of these is left. So only those of the user and the founder last.
   */
  #isLasting(counted: Membership, countedLater: Membership): boolean {
    const left = countedLater.at(-1);
    const isIn = roleIn(left) > None;
    const saysSame = (word: MembershipVersion) => roleIn(word) > None === isIn;
    const hasFallen = counted.some((word) => saysSame(word) && !countedLater.includes(word));
    if (!hasFallen || (isIn && this.#settlement.letsGo)) return true;
    const signers = [this.#ownKey, this.#authority.founderKey];
    const lasting = countedLater.findLast(
      (word) => !saysSame(word) || signers.includes(word.signingKey),
    );
    return roleIn(lasting) === roleIn(left) && (!isIn || lasting?.key === left?.key);
  }

  formerLeaders(): readonly string[] {
    const isFormer = ([key, role]: [string, GroupMemberRole]) =>
      role >= Admin && (this.#laterLeaders.get(key) ?? None) < Admin;
    return [...this.#leaders].filter(isFormer).map(([key]) => key);
  }

  #changed(
    row: GroupMember,
    key: string | undefined,
    before: MembershipVersion | undefined,
    after: MembershipVersion | undefined,
    isLasting: boolean,
  ): FoundMember {
    const role = this.#roleToSay(row, key, before, after, isLasting);
    const granter = this.#authority.signersByKey.get(before?.signingKey ?? '')?.signer ?? '';
    const saidAt = Math.max(row.signedAt ?? 0, before?.signedAt ?? 0, after?.signedAt ?? 0);
    return {
      row,
      role,
      key,
      saidAt,
      isBesideInvite: after?.signedAt === saidAt && (isEndOfInvite(after) || isGivenByLink(after)),
      granter: this.#rowsByUserId.get(granter),
      signingKeys: [before?.signingKey, after?.signingKey],
      altersLeaders:
        role !== undefined &&
        (role !== roleIn(after) || key !== after?.key) &&
        Math.max(role, roleIn(after)) >= Admin,
    };
  }

  /**
   * So that nobody is back or gets more. Where a removal falls together with the word that had let the member in again, what
   * others had given before stands: they are in already.
   */
  #roleToSay(
    row: GroupMember,
    key: string | undefined,
    before: MembershipVersion | undefined,
    after: MembershipVersion | undefined,
    isLasting: boolean,
  ): GroupMemberRole | undefined {
    const { isInVain, letsGo } = this.#settlement;
    if (isInVain?.(row)) return undefined;
    const left = roleIn(after);
    if (isOver(row) || (left === None && letsGo)) return None;
    // Whoever has left may have given more than anybody could check yet: see `withoutRolesBy`.
    const shown = this.#authority.roles.get(row.userId) ?? None;
    const held = Math.min(roleIn(before), row.role, shown);
    const role = (letsGo ? Math.min(held, left) : held) as GroupMemberRole;
    const isLeft = isLasting && role === left && key === after?.key;
    return !key || role === None || isLeft ? undefined : role;
  }
}

/** Earliest first. Of those with one date, the lower role counts. */
function compareSignedAt(a: Said, b: Said): number {
  return a.signedAt - b.signedAt || roleIn(b) - roleIn(a);
}

function roleIn(version: Said | undefined): GroupMemberRole {
  return version && !isOver(version) ? version.role : None;
}
