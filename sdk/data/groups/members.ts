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
import { ASKED } from '../../orm/unasked';
import { GroupMemberRole } from '../../system/levels';
import { deterministicGroupMemberId } from '../../util/ids';
import { followerOf } from '../authority/followers';
import { versionsAmong } from '../authority/member-keys';
import { isFounder, readmitsFounder, roleInGroupAuthority } from '../authority/queries';
import { groupMembersTableName } from '../authority/tables';
import { validVersions } from '../authority/valid-versions';
import { rowSignerSlot } from '../signing/row-signer-slot';
import {
  checkOwnSave,
  type RowSigner,
  signedInUserId,
  stampAndSign,
  type Unsigned,
} from '../signing/signed-save';
import { currentWriteTime } from '../signing/signing-stamp';
import { defineSystemTable } from '../system-table';
import { ENDS_OWN_ROLE, endsOwnRole, settleApprovals } from './approvals';
import { isEndOfInvite, isForSignersKey, isOver, roleGivenBy } from './membership';
import {
  type Decision,
  decisionOf,
  type GroupMember,
  groupMemberSchema,
} from './signed-membership';
import { versionsOf, versionsSourceOf } from './versions-source';

export { type GroupMember, groupMemberSchema, groupMembersTableName };

const signerSlot = rowSignerSlot<RowSigner<GroupMember>>(
  '@orvel-app/orvel-sdk/group-member-signing',
  'Group member signing must be enabled to sign and save group members. Call GroupMembersTable.enableGroupMemberSigning(fn) to enable it.',
);

/** Asks whoever gives a role to somebody with a new key, though the group knows another that may not be lost. */
export function otherKeyQuestion(name: string): string {
  return `${name} has another key now than the one that was let into the group. Somebody may be posing as them. Have they told you that they recovered their account, and should this key get the role?`;
}

const FOUNDER_STAYS =
  "The founder's role cannot change, for all others in the group rest on it. To be rid of the group, the founder can remove it from their own list.";

export interface MembershipSaveOptions extends SaveOptions {
  /** The invite that lets the member in. One that decides on nobody, such as an open link, yields to any decision. */
  invite?: { readonly id?: string; readonly isOffer?: boolean };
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

  /** Signs what the user decides now. Answers the version that stands then. */
  @ProxyClientTableMethodCalls()
  async signAndSave(
    member: Unsigned<GroupMember>,
    { invite }: MembershipSaveOptions = {},
  ): Promise<GroupMember> {
    if (await this.#demotesFounder(member)) throw new Error(FOUNDER_STAYS);
    const decided = await this.#decide(member, invite);
    if (this.groupId && !invite?.isOffer) {
      const group = await dataContextOfTable(this);
      if (await endsOwnRole(group, decided)) throw new Error(ENDS_OWN_ROLE);
      await settleApprovals(group, decided);
    }
    return this.repeat(decided);
  }

  /** Signs what somebody has decided, as they have decided it, whenever that was. */
  async repeat(decided: GroupMember): Promise<GroupMember> {
    const stored = await this.findOne(membershipFilter(decided));
    const groupMemberId = stored?.groupMemberId ?? decided.groupMemberId; // perhaps another by now
    const now = await currentWriteTime(this.dataSource, groupMemberId);
    const writtenAt = Math.max(now, decisionOf(decided).at); // the decision may be dated by a clock ahead of ours
    const row = { ...decided, groupMemberId };
    const signed = await stampAndSign(this, signMembership, row, { writtenAt }, stored);

    const valid = await this.#validAmong([...(await versionsOf(this, stored)), signed]);
    const latest = valid.at(-1);
    const source = versionsSourceOf(this);
    if (source && latest && latest !== signed && valid.includes(signed)) {
      await source.addVersion(signed, latest);
      return latest;
    }
    const options = { ...ASKED, restoreIfDeleted: true, saveAsSnapshot: true };
    return this.save(signed, { ...options, writtenAt: signed.signedAt });
  }

  /** Ends what the signed-in user has given by an invite. What else was given stays. */
  async endInvite(
    { groupId, userId, publicKey }: Pick<GroupMember, 'groupId' | 'userId' | 'publicKey'>,
    inviteId: string,
  ): Promise<void> {
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    const end = { role: GroupMemberRole.None, deleted: true, signature: '' };
    const decision = { inviteId, change: 0, at: Date.now() };
    await this.repeat({ groupMemberId, groupId, userId, publicKey, ...end, decision });
  }

  /** The role that counts. The window asks the host, which has checked every signature already. */
  @ProxyClientTableMethodCalls()
  async roleOf(userId: string): Promise<GroupMemberRole> {
    if (!this.groupId) return GroupMemberRole.None;
    return roleInGroupAuthority(await followerOf(await dataContextOfTable(this)).current(), userId);
  }

  /** Everybody whose role counts, the founder first. A blocked user has `None`. */
  @ProxyClientTableMethodCalls()
  async validRoles(): Promise<[userId: string, role: GroupMemberRole][]> {
    if (!this.groupId) return [];
    return [...(await followerOf(await dataContextOfTable(this)).current()).roles];
  }

  /** A delete carries no signature, so a removal is a signed row that says so. */
  override async delete(idOrMember: string | GroupMember, options?: DeleteOptions): Promise<void> {
    if (GroupMembersTable.isPassthrough) return super.delete(idOrMember, options);
    const stored = await this.get(recordIdOf(idOrMember, this.primaryKeyName));
    if (!stored) return;
    await this.signAndSave({ ...stored, deleted: true, role: GroupMemberRole.None }, options);
  }

  /** Merges two rows by which two people have given the same. Of one signer's, only the latest counts on any device. */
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

  /** The row with what is decided by it now: see `membership.ts`. */
  async #decide(
    member: Unsigned<GroupMember>,
    invite?: MembershipSaveOptions['invite'],
  ): Promise<GroupMember> {
    const stored =
      (await this.get(member.groupMemberId)) ?? (await this.findOne(membershipFilter(member)));
    const publicKey = await this.#keyToGrant(member, stored);
    const { Admin, None } = GroupMemberRole;
    const { keys, roles } = await followerOf(await dataContextOfTable(this)).current();
    const held = keys.get(member.userId) === publicKey ? (roles.get(member.userId) ?? None) : None;
    const before = decisionOf(stored ?? {});
    const versions = (await versionsOf(this, stored)).filter((version) => !isEndOfInvite(version));
    const known = versions.map(decisionOf);
    const latest = Math.max(...known.map(({ at }) => at));
    const now = Math.ceil(await currentWriteTime(this.dataSource, member.groupMemberId));
    let decision: Decision;
    if (stored && held > None && !isOver(member) && !invite) {
      // What an Admin's guest has signed about them is valid once that guest stays without them.
      const changes = known.filter(({ at }) => at === latest).map(({ change }) => change);
      decision = { ...before, at: latest, change: Math.max(...changes) + 1 };
    } else {
      const at = invite?.isOffer ? 0 : Math.max(now, latest + 1);
      decision = { ...(invite?.id && { inviteId: invite.id }), change: 0, at };
    }
    if (roleGivenBy(member) >= Admin) {
      const since = held >= Admin ? (before.leaderSince ?? before.at) : now;
      decision = { ...decision, leaderSince: since };
    }
    const isLeaving = isOver(member) && member.userId === (await signedInUserId(this));
    if (isLeaving && held >= Admin) decision = { ...decision, leftAs: held };
    return { ...member, signature: '', ...(publicKey && { publicKey }), decision };
  }

  /** The versions of one row that count by the roles in force. The last of them stands. */
  async #validAmong(versions: readonly GroupMember[]): Promise<GroupMember[]> {
    if (!this.groupId) return [];
    const authority = await followerOf(await dataContextOfTable(this)).current();
    const signers = [...authority.signersByKey];
    const roles = new Map(signers.map(([key, { signerRole }]) => [key, signerRole]));
    return validVersions(versionsAmong(versions, authority), roles).map(({ row }) => row);
  }

  /** Whether the row would end the founder's role: they would go from everybody's list, and count all the same. */
  async #demotesFounder(member: Unsigned<GroupMember>): Promise<boolean> {
    const { userId, role, deleted } = member;
    if (!this.groupId || (role === GroupMemberRole.Founder && !deleted)) return false;
    const authority = await followerOf(await dataContextOfTable(this)).current();
    return isFounder(authority, userId) && !readmitsFounder(authority, member);
  }

  async #keyToGrant(
    { groupId, userId, publicKey, ...content }: Unsigned<GroupMember>,
    stored: GroupMember | undefined,
  ): Promise<string | undefined> {
    const { userContext } = await dataContextOfTable(this);
    const group = await followerOf(userContext.getDataContext(groupId)).current();
    if (isOver(content)) {
      // A farewell is told by its key, and the row may name an earlier one: see `hasLeft`.
      const signingKey = userId === userContext.userId ? group.keys.get(userId) : undefined;
      return signingKey ?? publicKey ?? stored?.publicKey;
    }
    // A founder's profile does not tell the key: after a return, the group still keeps the one of the key that is lost.
    const profile = userId === group.founderUserId ? undefined : group.users.get(userId);
    const knownKey = publicKey ?? group.keys.get(userId) ?? profile?.publicKey ?? stored?.publicKey;
    if (knownKey) return knownKey;
    throw new Error(
      `No signed profile for user ${userId} on this device: pass the member's publicKey`,
    );
  }
}

/**
 * Whoever signs for another never names their own key as that member's, or it would pass for the member's own version. An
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

/** The user's row in the group, also once they have been removed. */
export function membershipOf(group: DataContext, userId: string): Promise<GroupMember | undefined> {
  const groupId = group.dataContextId;
  return GroupMembers(group).findOne(membershipFilter({ groupId, userId }));
}

export function isSameGrant(a: GroupMember, b: GroupMember): boolean {
  return (
    a.groupId === b.groupId &&
    a.userId === b.userId &&
    a.role === b.role &&
    a.publicKey === b.publicKey &&
    !a.deleted === !b.deleted
  );
}
