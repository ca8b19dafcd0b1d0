import { dataContextOfTable } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature } from '../../crypto/signatures';
import { escapeFilterText } from '../../orm/query/filter-operands';
import { recordIdOf } from '../../orm/record-id';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type {
  DataFilter,
  DeleteOptions,
  SaveOptions,
  UniqueConflictResolution,
} from '../../orm/types';
import { isAsked } from '../../orm/unasked';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { deterministicGroupMemberId } from '../../util/ids';
import { followerOf } from '../authority/followers';
import { chainOfGrants } from '../authority/grant-chain';
import {
  groupSigner,
  isFounder,
  readmitsFounder,
  roleInGroupAuthority,
} from '../authority/queries';
import { groupMembersTableName } from '../authority/tables';
import { rowSignerSlot } from '../signing/row-signer-slot';
import {
  timeAfterChangesTo,
  timeOfChangeTo,
  timeOfDecision,
  timeOfRenewedRemoval,
  timeSaid,
} from '../signing/signed-after';
import {
  checkOwnSave,
  type RowSigner,
  signAsStored,
  signedInUserId,
  stampSignAndSave,
  type Unsigned,
} from '../signing/signed-save';
import { currentWriteTime } from '../signing/signing-stamp';
import { defineSystemTable } from '../system-table';
import { ENDS_OWN_ROLE, settleApprovals, takesApprovals } from './approvals';
import { gainsNothing } from './changed-by';
import { isForSignersKey, isOver, markedAsReturn } from './membership';
import { type GroupMember, groupMemberSchema } from './signed-membership';
import { pastVersionsOf, versionsOf, versionsSourceOf } from './versions-source';

export { type GroupMember, groupMemberSchema, groupMembersTableName };

const signerSlot = rowSignerSlot<RowSigner<GroupMember>>(
  '@orvel-app/orvel-sdk/group-member-signing',
  'Group member signing must be enabled to sign and save group members. Call GroupMembersTable.enableGroupMemberSigning(fn) to enable it.',
);

/** For whoever is about to give a role to somebody whom the group knows by a key that may not be lost. */
export function otherKeyQuestion(name: string): string {
  return `${name} has another key now than the one that was let into the group. Somebody may be posing as them. Have they told you that they recovered their account, and should this key get the role?`;
}

const FOUNDER_STAYS =
  "The founder's role cannot change, for all others in the group rest on it. To be rid of the group, the founder can remove it from their own list.";

export type MembershipChange = Pick<GroupMember, 'userId' | 'role' | 'publicKey' | 'deleted'>;

export interface MembershipSaveOptions extends SaveOptions {
  /**
   * The person who signs was told that members or apps go with this member's role, and agreed.
   * Otherwise they stay, on the word of the one who signs.
   */
  endsApprovals?: boolean;
  /** Set by `settleApprovals`, which has dealt with them already. */
  isSettled?: boolean;
}

/** Each row grants a role to a user's key, under the signature of a member who may grant it. */
export class GroupMembersTable extends Table<GroupMember> {
  /** Set in the window, where the host applies the rules. */
  static isPassthrough = false;

  override async save(member: GroupMember, options?: SaveOptions): Promise<GroupMember> {
    if (GroupMembersTable.isPassthrough) return super.save(member, options);
    if (member.groupId === (await signedInUserId(this))) {
      throw new Error('Group members cannot be added to personal user contexts');
    }
    await checkOwnSave(this, member);
    return super.save(member, options);
  }

  @ProxyClientTableMethodCalls()
  async signAndSave(
    member: Unsigned<GroupMember>,
    { endsApprovals, isSettled, ...options }: MembershipSaveOptions = {},
  ): Promise<GroupMember> {
    if (await this.#demotesFounder(member)) throw new Error(FOUNDER_STAYS);
    if (!isSettled && (await this.endsOwnRole(member))) throw new Error(ENDS_OWN_ROLE);
    const stored =
      (await this.get(member.groupMemberId)) ?? (await this.findOne(membershipFilter(member)));
    const publicKey = await this.#keyToGrant(member, stored);
    const { groupMemberId } = stored ?? member; // the row may have come under another id since
    const version = { signature: '', ...member, groupMemberId, ...(publicKey && { publicKey }) };
    // A person may know of all that was said. The program only signs again what stands.
    const isOfProgram = stored && !isAsked(options);
    const known = isOfProgram ? [stored] : await this.#heededVersions(stored);
    const grant = markedAsReturn(version, known);
    const signedAt = options.writtenAt ?? (await this.#dateOf(grant, stored));
    const mustSettle = this.groupId !== undefined && !isSettled;
    const settledAt =
      mustSettle &&
      (await settleApprovals(await dataContextOfTable(this), member, { endsApprovals, signedAt }));
    const writtenAt = settledAt || signedAt;
    const saveOptions = { restoreIfDeleted: true, ...options, writtenAt };
    return stampSignAndSave(this, signMembership, grant, saveOptions, stored);
  }

  /** The role that counts. The window asks the host, which has checked every signature already. */
  @ProxyClientTableMethodCalls()
  async roleOf(userId: string): Promise<GroupMemberRole> {
    if (!this.groupId) return GroupMemberRole.None;
    return roleInGroupAuthority(await followerOf(await dataContextOfTable(this)).current(), userId);
  }

  /** Everybody whose role counts, the founder first. A blocked user has `None`. */
  @ProxyClientTableMethodCalls()
  async countedRoles(): Promise<[userId: string, role: GroupMemberRole][]> {
    if (!this.groupId) return [];
    return [...(await followerOf(await dataContextOfTable(this)).current()).roles];
  }

  /**
   * Whether it would cost the signed-in user their own role to sign this change: a role counts while
   * its granter's does, and two that rest on each other are both gone.
   */
  @ProxyClientTableMethodCalls()
  async endsOwnRole(change: MembershipChange): Promise<boolean> {
    const { userId, role } = change;
    const ownUserId = await signedInUserId(this);
    const isLeaving = userId === ownUserId && role <= GroupMemberRole.None;
    if (!this.groupId || isLeaving) return false;
    const group = await dataContextOfTable(this);
    const authority = await followerOf(group).current();
    const held = authority.roles.get(userId) ?? GroupMemberRole.None;
    if (isFounder(authority, ownUserId) || held < GroupMemberRole.Admin) return false;
    if (readmitsFounder(authority, change)) return false;
    const admins = await this.list({
      deleted: { $ne: true },
      role: { $gte: GroupMemberRole.Admin },
    });
    const adminsByUserId = new Map(admins.map((admin) => [admin.userId, admin]));
    // Others may have let them in as well.
    const mayRest = chainOfGrants(ownUserId, adminsByUserId, authority).has(userId);
    return mayRest && gainsNothing(group, change);
  }

  /** Whether members or apps would go with the role that this change takes away. */
  @ProxyClientTableMethodCalls()
  async takesApprovals(change: MembershipChange): Promise<boolean> {
    return !!this.groupId && takesApprovals(await dataContextOfTable(this), change);
  }

  /** A delete carries no signature, so a removal is a signed row that says so. */
  override async delete(idOrMember: string | GroupMember, options?: DeleteOptions): Promise<void> {
    if (GroupMembersTable.isPassthrough) return super.delete(idOrMember, options);
    const stored = await this.get(recordIdOf(idOrMember, this.primaryKeyName));
    if (!stored) return;
    await this.signAndSave({ ...stored, deleted: true, role: GroupMemberRole.None }, options);
  }

  /** Merges what two people have said alike. Of what one has said, only the last counts on any device. */
  override resolveUniqueConflict(
    first: GroupMember,
    second: GroupMember,
  ): UniqueConflictResolution<GroupMember> | undefined {
    const [signer, otherSigner] = [first, second].map(getPublicKeyFromObjectSignature);
    const isOneRow = first.groupMemberId === second.groupMemberId;
    if (isOneRow || signer === otherSigner || !isSameGrant(first, second)) return undefined;
    const ids = [first.groupMemberId, second.groupMemberId].sort();
    const derivedId = deterministicGroupMemberId(first.groupId, first.userId);
    const winnerId = ids.includes(derivedId) ? derivedId : ids[0];
    const [winner, loser] = first.groupMemberId === winnerId ? [first, second] : [second, first];
    return { winner, loserId: loser.groupMemberId };
  }

  static enableGroupMemberSigning(signer: RowSigner<GroupMember>): void {
    signerSlot.set(signer);
  }

  override async insert(_member: GroupMember): Promise<GroupMember> {
    throw new Error('GroupMembersTable forbids insert; use save()');
  }

  override async update(_member: GroupMember): Promise<GroupMember> {
    throw new Error('GroupMembersTable forbids update; use save()');
  }

  /**
   * Signs the removal of somebody again whom another role has brought back unheard. What they have signed since is
   * not kept, as with the first removal. It comes after the stored row, and after what was said at `saidAt`.
   */
  async renewRemoval(stored: GroupMember, saidAt = 0): Promise<GroupMember | undefined> {
    const known = await versionsOf(this, stored);
    const isBlocked = known.some((version) => isOver(version) && !version.deleted);
    const removal = { ...stored, deleted: !isBlocked, role: GroupMemberRole.None };
    if (await this.endsOwnRole(removal)) return undefined; // others sign it too
    const latestAt = Math.max(stored.signedAt ?? 0, saidAt);
    const writtenAt = timeOfRenewedRemoval({ signedAt: latestAt });
    return stampSignAndSave(this, signMembership, removal, { writtenAt }, stored);
  }

  /**
   * Replaces a version of the user's own that others have followed with theirs, which go on standing. Only once those
   * end, it says whether the member is still let in.
   */
  async signBeneath(
    own: GroupMember,
    said: Pick<GroupMember, 'deleted' | 'publicKey' | 'role'>,
    signedAt: number,
  ): Promise<void> {
    const stored = await this.findOne(membershipFilter(own));
    if (signedAt >= (stored?.signedAt ?? 0)) return;
    const { deleted: _, ...grant } = own;
    const signed = await signAsStored(this, signMembership, { ...grant, ...said, signedAt });
    await versionsSourceOf(this)?.addEarlierVersion(signed);
  }

  /**
   * To let somebody in, or to end their membership, is dated now. Another role is dated soon after the grant that it
   * changes, or it would bring back somebody whose removal its signer has not heard of. Of two that change the same
   * grant, the lower role counts.
   *
   * Of Admins who remove each other the one who has led for longest stays. So a new one comes after the others, which
   * may be after such a removal. That is then signed again: see `isBackUnheard`.
   */
  async #dateOf(
    { groupMemberId, userId, role, publicKey, deleted }: Unsigned<GroupMember>,
    stored: GroupMember | undefined,
  ): Promise<number | undefined> {
    if (!this.groupId) return undefined;
    const { Admin, None } = GroupMemberRole;
    const { keys, roles } = await followerOf(await dataContextOfTable(this)).current();
    const held = roles.get(userId) ?? None;
    const isSameMember = held > None && keys.get(userId) === publicKey;
    const isChange = isSameMember && !isOver({ role, deleted }) && role !== held;
    const isAdmin = { role: { $gte: Admin } };
    if (stored && isChange) {
      const admins = role >= Admin && held < Admin ? await this.list(isAdmin) : [];
      // What a link gives can bear the date of one that is used in fifty years, and no device takes a role of then.
      const adminsSince = admins.map(({ signedAt = 0 }) => ({
        signedAt: Math.max(signedAt, Math.min(timeSaid({ signedAt }), Date.now())),
      }));
      return timeOfChangeTo(stored, ...adminsSince);
    }
    const isEndOfInvite = { deleted: true, role: { $gt: None } }; // which may have been that of an Admin
    const admins = await this.list({ $or: [isAdmin, isEndOfInvite] });
    const now = await currentWriteTime(this.dataSource, groupMemberId);
    // Others may know of a removal, which a role that seems to follow the appointment of an Admin does not end.
    if (!stored) return timeOfDecision(now, admins);
    const past = await pastVersionsOf(this, groupMemberId);
    const earliest = Math.max(now, timeAfterChangesTo(stored));
    return timeOfDecision(earliest, [stored, ...past, ...admins]);
  }

  /** All that stands or was said by those who are Admins: whoever was one before can add a version of any date. */
  async #heededVersions(stored: GroupMember | undefined): Promise<GroupMember[]> {
    const versions = await versionsOf(this, stored);
    if (!this.groupId) return versions;
    const authority = await followerOf(await dataContextOfTable(this)).current();
    return versions.filter(
      (version) =>
        version === stored ||
        mayGrant(groupSigner(authority, version)?.signerRole ?? 0, version.role),
    );
  }

  /** The row would go from everybody's list, and the role would count all the same. */
  async #demotesFounder(member: Unsigned<GroupMember>): Promise<boolean> {
    const { userId, role, deleted } = member;
    if (!this.groupId || (role === GroupMemberRole.Founder && !deleted)) return false;
    const authority = await followerOf(await dataContextOfTable(this)).current();
    return isFounder(authority, userId) && !readmitsFounder(authority, member);
  }

  async #keyToGrant(
    { groupId, userId, publicKey, ...said }: Unsigned<GroupMember>,
    stored: GroupMember | undefined,
  ): Promise<string | undefined> {
    const { userContext } = await dataContextOfTable(this);
    const group = await followerOf(userContext.getDataContext(groupId)).current();
    if (isOver(said)) {
      // A farewell is told by its key, and the row may name an earlier one: see `hasLeft`.
      const signingKey = userId === userContext.userId ? group.keys.get(userId) : undefined;
      return signingKey ?? publicKey ?? stored?.publicKey;
    }
    // Of a founder who has returned, the group keeps the profile of the key that is lost.
    const profile = userId === group.founderUserId ? undefined : group.users.get(userId);
    const knownKey = publicKey ?? group.keys.get(userId) ?? profile?.publicKey ?? stored?.publicKey;
    const ownKey = group.keys.get(userContext.userId);
    if (knownKey && (knownKey !== ownKey || userId === userContext.userId)) return knownKey;
    // Another Admin has put the user's own key on that row: see `signMembership`.
    const heeded = knownKey ? await this.#heededVersions(stored) : [];
    const isForOtherKey = ({ publicKey: key }: GroupMember) => !!key && key !== ownKey;
    const earlier = heeded.filter(isForOtherKey).toSorted(compareSignedAt).at(-1);
    if (earlier) return earlier.publicKey;
    if (knownKey) return knownKey;
    throw new Error(
      `No signed profile for user ${userId} on this device: pass the member's publicKey`,
    );
  }
}

function compareSignedAt(a: GroupMember, b: GroupMember): number {
  return (a.signedAt ?? 0) - (b.signedAt ?? 0);
}

/**
 * Whoever signs for another never names their own key as that member's, or it would pass for the member's own word. An
 * Admin may have put it on their row, so that their removal is taken for a farewell.
 */
function signMembership(member: GroupMember, userId: string): GroupMember {
  const sign = signerSlot.get();
  const signed = sign(member, userId);
  if (member.userId === userId || !isForSignersKey(signed)) return signed;
  const { publicKey: _, ...others } = member;
  return sign(others, userId);
}

export const GroupMembers = defineSystemTable({
  name: groupMembersTableName,
  description: 'group membership associations',
  schema: groupMemberSchema,
  primaryKeyName: 'groupMemberId',
  indexes: [{ fields: ['groupId', 'userId'], unique: true }],
  tableClass: GroupMembersTable,
});

/** Finds the membership of that user in that group, whatever its id. */
export function membershipFilter(member: Pick<GroupMember, 'groupId' | 'userId'>): DataFilter {
  return { groupId: escapeFilterText(member.groupId), userId: escapeFilterText(member.userId) };
}

/** Their row, also once they have been removed. */
export function membershipOf(group: DataContext, userId: string): Promise<GroupMember | undefined> {
  const groupId = group.dataContextId;
  return GroupMembers(group).findOne(membershipFilter({ groupId, userId }));
}

/** Whether two rows of one member say the same. */
export function isSameGrant(a: GroupMember, b: GroupMember): boolean {
  return (
    a.groupId === b.groupId &&
    a.userId === b.userId &&
    a.role === b.role &&
    a.publicKey === b.publicKey &&
    !a.deleted === !b.deleted
  );
}
