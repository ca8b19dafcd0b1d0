import { signedByKey } from '../../../sdk/crypto/signatures';
import { countedVersions, type Roles } from '../../../sdk/data/authority/counted-memberships';
import { afterGranter } from '../../../sdk/data/groups/approvals';
import { type GroupMember, GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { isBackUnheard, isEndOfInvite, isOver } from '../../../sdk/data/groups/membership';
import { MembershipHistory } from '../../../sdk/data/groups/membership-history';
import { pastVersionsOf } from '../../../sdk/data/groups/versions-source';
import { UNASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { heardUpTo } from './heard-since';
import { MembershipVersions, mayHaveMadeAdmin, type SignedVersion } from './membership-versions';
import {
  type GroupStore,
  historyAmong,
  isByLeader,
  Memberships,
  membershipAmong,
} from './memberships';
import { keepRemovedByAbsent, noteRenewal, type Renewer, takeBackRenewals } from './vain-words';

// Two kinds of removals would not hold by themselves:
//
// - Somebody who had not heard of it has made the member an Admin. Such a role is dated after that of the other Admins,
//   and so perhaps after the removal.
// - Its signer has left. Their word outlives the farewell, so that whomever they had removed stays out. But they could
//   go on removing others with it, so it has to end.
//
// Each Admin's device signs these again. That follows what it ends, so all say the same.

/** The same for as long as no membership is written. */
const leadersAtLastLook = new WeakMap<TrackedStore, Roles>();

/** Call it whenever something may have come. What has to wait for another Admin's device is done by a later call. */
export async function renewRemovals(context: SyncContext): Promise<void> {
  const { dataContext, store } = context;
  const { groupDataContexts, userId } = dataContext.userContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (!store.groupId || groupDataContexts.get(store.groupId) !== dataContext) return;
  const known = await MembershipVersions.of(store);
  const { authority, leaders } = await Memberships.of(context, []);
  const ownRole = authority.roles.get(userId) ?? GroupMemberRole.None;
  if (ownRole < GroupMemberRole.Admin || leadersAtLastLook.get(store) === leaders) return;
  const members = GroupMembers(dataContext);
  const renewer = { context, authority, leaders, known, members, ownRole };
  await takeBackRenewals(renewer);
  await keepRemovedByAbsent(renewer);
  const areOut = await removeReturned(renewer);
  const haveLeft = await endWordsOfLeavers(renewer);
  if (areOut && haveLeft) leadersAtLastLook.set(store, leaders);
}

/** Answers whether that is all, and nothing has to wait. */
async function removeReturned(renewer: Renewer): Promise<boolean> {
  const { authority, context, members, ownRole } = renewer;
  let isWhole = true;
  for (const removal of await findUndoneRemovals(context)) {
    const isHeard = await hearingOf(renewer, removal.signingKey);
    if (!isHeard(removal)) {
      isWhole = false;
      continue;
    }
    await context.exclusively(async () => {
      const member = await membershipOf(context.dataContext, removal.userId);
      if (!member || ownRole < member.role || isOver(member)) return;
      const signed = await members.renewRemoval(member);
      const signer = authority.signersByKey.get(removal.signingKey)?.signer;
      if (signed && signer) await noteRenewal(renewer, signed, removal, signer);
    });
  }
  return isWhole;
}

/** Those of the members who are back only because somebody who had not heard of it has made them an Admin. */
export async function findUndoneRemovals(group: GroupStore): Promise<SignedVersion[]> {
  const known = await MembershipVersions.of(group.store);
  if (known.userIdsOfReturned.size === 0) return [];
  const { authority, leaders } = await Memberships.of(group, []);
  const adminsSince = [...known.userIdsOfFormerAdmins]
    .map((userId) => historyAmong(known.historyOf(userId), authority))
    .flatMap((versions) => countedVersions(versions, leaders))
    .filter(mayHaveMadeAdmin)
    .map(({ signedAt }) => signedAt);
  return [...known.userIdsOfReturned].flatMap((userId) => {
    const history = historyAmong(known.historyOf(userId), authority);
    const counted = countedVersions(history, leaders);
    const present = counted.at(-1)?.role ?? GroupMemberRole.None;
    // An Admin could date the removal of an Owner from before they were one, and have us sign it.
    const byEquals = counted.filter(({ signingKey }) => (leaders.get(signingKey) ?? 0) >= present);
    return isBackUnheard(byEquals, adminsSince) ? (byEquals.findLast(isOver) ?? []) : [];
  });
}

/** Answers the same. */
async function endWordsOfLeavers(renewer: Renewer): Promise<boolean> {
  const { context, known, leaders, ownRole } = renewer;
  let isWhole = true;
  for (const farewell of await findFarewells(renewer)) {
    const { signingKey } = farewell;
    if (ownRole < (leaders.get(signingKey) ?? GroupMemberRole.None)) continue;
    const isHeard = await hearingOf(renewer, signingKey);
    const isHeardOn = ({ groupMemberId }: GroupMember) =>
      isHeard(farewell) ||
      known
        .ofRecord(groupMemberId)
        .every((word) => word.signingKey !== signingKey || isHeard(word));
    await context.exclusively(async () => {
      const leaver = await membershipOf(context.dataContext, farewell.userId);
      if (!leaver || (signedByKey(leaver) !== signingKey && !isOver(leaver))) return;
      if (!(await endWordOf(leaver, farewell, renewer, isHeardOn))) isWhole = false;
    });
  }
  return isWhole;
}

/**
 * Of whoever has given up their role by their own word, which still counts. That of somebody who has led for longer than
 * those who signed for it could still remove them, and would count again. So whoever has a higher role signs too.
 */
async function findFarewells({ context, known, ownRole }: Renewer): Promise<SignedVersion[]> {
  const { authority, leaders } = await Memberships.of(context, []);
  return [...known.userIdsOfAdmins].flatMap((userId) => {
    const versions = membershipAmong(known.byUserId.get(userId) ?? [], authority);
    const farewell = versions.findLast(({ key, signingKey }) => key === signingKey);
    if (!farewell || authority.signersByKey.has(farewell.signingKey)) return [];
    const counted = countedVersions(versions, leaders);
    const latest = counted.at(-1);
    if (latest === farewell) return farewell;
    const grantAt = counted.findLastIndex((version) => !isOver(version));
    const { role = ownRole, signedAt = 0 } = counted[grantAt] ?? {};
    const isOut = latest !== undefined && isOver(latest) && farewell.signedAt > signedAt;
    const removals = counted.slice(grantAt + 1);
    const isCertain = removals.some(({ signingKey }) => (leaders.get(signingKey) ?? 0) > role);
    return isOut && !isCertain && ownRole > role ? farewell : [];
  });
}

/**
 * Signs for whomever the leaver had removed, and then for the leaving. Of those who are in the group, whoever was let in
 * by others stays, in the role that the leaver has given them.
 */
async function endWordOf(
  leaver: GroupMember,
  farewell: SignedVersion,
  renewer: Renewer,
  isHeardOn: (row: GroupMember) => boolean,
): Promise<boolean> {
  const { authority, known, leaders, members } = renewer;
  const { signingKey: key } = farewell;
  const isInByOthers = async (row: GroupMember) => {
    const versions = await pastVersionsOf(members, row.groupMemberId);
    const rightful = versions.filter((version) => isByLeader(version, leaders));
    return new MembershipHistory(rightful, { authority }).givenBeside() !== undefined;
  };
  const leavers = membershipAmong(known.byUserId.get(leaver.userId) ?? [], authority);
  const grant = countedVersions(leavers, leaders).findLast((version) => !isOver(version));
  let isWhole = true;
  for (const row of await members.list({ groupId: leaver.groupId })) {
    if (signedByKey(row) !== key || row.userId === leaver.userId) continue;
    if (!isHeardOn(row)) {
      isWhole = false;
      continue;
    }
    // The end of an invite ends nothing that others have given, of whom we may have yet to hear.
    const isKept = isEndOfInvite(row) || (!isOver(row) && (await isInByOthers(row)));
    // Without rows of their own, whatever these people had been before would come to count again.
    const signed = isKept
      ? await members.signAndSave(row, { ...UNASKED, ...afterGranter(row, grant) })
      : await members.renewRemoval(row);
    const word = { signingKey: key, signedAt: row.signedAt ?? 0 };
    if (signed) await noteRenewal(renewer, signed, word, leaver.userId);
  }
  const signed = isWhole && (await members.renewRemoval(leaver));
  if (signed) await noteRenewal(renewer, signed, farewell, leaver.userId);
  return isWhole;
}

/** Tells of a word of that signer whether another Admin's device has been read since it came: see `heardUpTo`. */
async function hearingOf(
  { context, leaders }: Renewer,
  signingKey: string,
): Promise<(word: SignedVersion) => boolean> {
  const signerRole = leaders.get(signingKey) ?? GroupMemberRole.None;
  const heardAt = await heardUpTo(context, signingKey, signerRole);
  return ({ changeId }) => context.store.log.appliedAtOf(changeId) <= heardAt;
}
