import type { UserContext } from '../../sdk/context/user-context';
import { signedByKey } from '../../sdk/crypto/signatures';
import { type GroupAuthority, getGroupAuthority } from '../../sdk/data/authority/authority';
import { hasCome } from '../../sdk/data/groups/has-come';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import {
  endOfInvite,
  endsInviteAlone,
  isEndOfInvite,
  isOver,
} from '../../sdk/data/groups/membership';
import {
  isTakenBack,
  type MembershipHistory,
  type Word,
} from '../../sdk/data/groups/membership-history';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import {
  isByLink,
  isRenewalOf,
  timeOfChangeTo,
  timeOfGivingBack,
  timeOfTakingBack,
  timeSaid,
} from '../../sdk/data/signing/signed-after';
import { isSignedByUser, keySucceeds } from '../../sdk/data/users/signing';
import { INVITE_EXPIRY } from '../../sdk/invites/lifetimes';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole, mayGrant } from '../../sdk/system/levels';
import { groupBy } from '../../sdk/util/group-by';
import { trackedStoreOf } from '../store/past-versions';
import type { TrackedStore } from '../store/tracked-store';
import { MembershipVersions, type SignedVersion } from '../sync/apply/membership-versions';
import { presentIdentityOf } from './contacts';
import type { InviteContext } from './invite-context';
import { hasAccepted, isDirectByUser } from './invite-rows';
import { type KnownMembership, readMembership, wasReadFromSince } from './known-membership';
import {
  correctRole,
  isForNow,
  isGrantOf,
  isInPlaceOf,
  isKeptBesides,
  lastArrival,
  letInAgain,
  letInForNow,
  noteRemoval,
  removeAgain,
  timeOfLettingIn,
} from './letting-in-again';
import { timeOfSigning } from './lost-roles';
import { findOwnGroup } from './membership';

// An invite that comes to nothing leaves the membership as if it had never been made. So the user's word becomes what
// others had given before it. That is dated just after the invite, and whatever others say since goes on standing.

/** Takes back what a direct invite has given, and nothing that the person was given beside it. */
export async function withdrawGrant(
  context: InviteContext,
  invite: Invite,
  reason: 'declined' | 'revoked' | 'expired',
): Promise<void> {
  const { rows, userContext } = context;
  const { groupId, counterpart } = invite;
  if (!groupId || !counterpart) return;
  const { userId } = counterpart;
  const known = await readMembership(userContext, groupId, userId);
  if (!known?.own || isOver(known.own.version)) return;
  const { authority, givenBefore, own } = known;
  // Whoever has recovered may have been let in again, under a key that has nothing to do with this invite.
  const isCounted = authority.roles.get(userId);
  if (isCounted && !(await goesWithKeyOf(userContext, authority, counterpart))) return;
  const others = (await rows.table.list({ groupId })).filter(
    (other) => other.inviteId !== invite.inviteId && other.counterpart?.userId === userId,
  );
  // They may have accepted, though the word has not reached this device.
  if (reason === 'expired' && isHereUnexplained(known, invite, others)) return;
  if (reason === 'declined' && (await mayBeExplained(context, known, invite, others))) return;
  // Two devices of the user may have invited the person before they heard of each other.
  const isOfAnother = (other: Invite) =>
    other.status === 'pending' && isDirectByUser(other) && isGrantOf(other, own);
  const isLetInBesides = !!givenBefore || isKeptBesides(invite, own) || others.some(isOfAnother);
  // The user has said something else since, and that stands.
  if (isLetInBesides && !isGrantOf(invite, own)) return;
  await takeBackAlone(context, known, invitesAmong([...others, { ...invite, status: reason }]));
}

/** Whoever has accepted another invite of the user is let in again at once, or they would read that they are out. */
async function takeBackAlone(
  context: InviteContext,
  known: KnownMembership,
  invites: readonly Invite[],
): Promise<void> {
  await takeBack(known);
  const { groupId, userId } = known.member;
  const left = await readMembership(context.userContext, groupId, userId);
  if (left && !(await letInAgain(context, left, invites)))
    await letInForNow(context, left, invites);
}

/** Whether they have been here by something of which this device has yet to hear. */
function isHereUnexplained(
  { history, isHere, own }: KnownMembership,
  invite: Invite,
  others: readonly Invite[],
): boolean {
  const isByOthers = !!own && !!history.givenBeside(own.signer);
  return isHere && !isByOthers && !hasComeOtherwise(invite, others, history);
}

/**
 * Whether another device of the user can tell of it. It may have invited them before, so who then says that they need no
 * second invite stays in.
 */
async function mayBeExplained(
  { heard, userContext }: InviteContext,
  known: KnownMembership,
  invite: Invite,
  others: readonly Invite[],
): Promise<boolean> {
  if (!isHereUnexplained(known, invite, others)) return false;
  return !(await heard.has([userContext.userId]));
}

/** By another invite of the user, or before they were removed, if nothing else has let them in since. */
function hasComeOtherwise(
  invite: Invite,
  others: readonly Invite[],
  { removedAt, words }: MembershipHistory,
): boolean {
  const isAcceptedSince = ({ status, resolvedAt }: Invite) =>
    status === 'accepted' && Number(resolvedAt ?? 0) > removedAt;
  const isSinceRemoval = ({ version: { signedAt = 0 } }: Word) => signedAt > removedAt;
  return (
    others.some(isAcceptedSince) ||
    (removedAt > 0 && words.filter(isSinceRemoval).every((word) => isGrantOf(invite, word)))
  );
}

async function takeBack({
  authority,
  givenBefore,
  group,
  history,
  member,
  own,
  standing,
}: KnownMembership): Promise<void> {
  if (!own) return;
  const members = GroupMembers(group);
  // Another Admin may have changed the role.
  const isOfInvite =
    standing?.meaning === 'change' && standing.grants.some(({ signer }) => signer === own.signer);
  const { None } = GroupMemberRole;
  const end = endOfInvite(history.hasRemoved(own.signer));
  const ownRole = authority.roles.get(own.signer) ?? None;
  if (isOfInvite && !history.givenBeside(own.signer) && ownRole >= member.role) {
    await members.signAndSave({ ...member, ...end }, UNASKED);
    return;
  }
  const before = givenBefore?.version.role ?? None;
  const role = mayGrant(ownRole, before) ? before : None;
  const present = roleIn(own);
  if (isTakenBack(own)) {
    // The end has taken the place of the user's removal, of which the device that signed it had yet to hear.
    const isRemovalUntold = endsInviteAlone(own.version) && !endsInviteAlone(end);
    if (role === present && isRemovalUntold) {
      const writtenAt = timeOfTakingBack(own.version);
      const isLater = (member.signedAt ?? 0) >= writtenAt;
      if (isLater) await members.signBeneath(own.version, end, writtenAt);
      else await members.signAndSave({ ...member, ...end }, { writtenAt });
      return;
    }
    if (role === present || hasReturnedTo(role, own, history)) return;
    // Their other device may have said what was left, by a grant of which this one has yet to hear.
    if (role === None && !history.isOverBeside(own.signer)) return;
  }
  const isEnd = role === None || present === None;
  // The user's own change is made again as one. Their other device, which may never hear of it, leaves that alone.
  const isOwnChange = givenBefore?.signer === own.signer;
  const timeOf = isOwnChange ? timeOfChangeTo : isEnd ? timeOfTakingBack : timeOfGivingBack;
  const writtenAt = timeOf(own.version);
  const said = role === None ? end : { role };
  if (standing !== own) await members.signBeneath(own.version, said, writtenAt);
  else {
    const { deleted: _, ...grant } = member;
    // Nobody is made an Admin: what they had said counts again, as if there had been no invite.
    const isSettled = role > present;
    await members.signAndSave({ ...grant, ...said }, { writtenAt, isSettled });
  }
}

/**
 * Whether the user's devices have come back to that role since their invite came to nothing. One of them may know of
 * grants that another has never heard of, and the two must not go on for ever.
 */
function hasReturnedTo(
  role: GroupMemberRole,
  { signer }: Word,
  { words }: MembershipHistory,
): boolean {
  const own = words.filter((word) => word.signer === signer);
  const said = own.slice(own.findLastIndex((word) => !isTakenBack(word)) + 1).map(roleIn);
  return said.some((it, at) => at > 0 && it === role && said[at - 1] !== role);
}

function roleIn({ version }: Word): GroupMemberRole {
  return isOver(version) ? GroupMemberRole.None : version.role;
}

const DAY_MS = 86_400_000;

/**
 * The user's direct invites, and the requests by which they have let somebody in, each as an invite made then. What an open
 * link gives stands beside them.
 */
function invitesAmong(rows: readonly Invite[]): Invite[] {
  return rows.flatMap((row) => {
    if (isDirectByUser(row)) return row;
    const isByOpenLink = row.status === 'accepted' && isByLink({ signedAt: Number(row.grantedAt) });
    return row.grantedAt && !isByOpenLink ? { ...row, createdAt: row.grantedAt } : [];
  });
}

/** Which memberships were right on that day, under these Admins, and by what people had answered. We look each minute. */
const latestLooks = new WeakMap<TrackedStore, { known: string; settled: WeakSet<object> }>();

/** Goes on taking back invites that have come to nothing, as this device hears what others had said of the same people. */
export async function settleEndedInvites(context: InviteContext): Promise<void> {
  for (const groupId of context.userContext.groupIds()) {
    // The store of one group may be damaged.
    await settleEndedInvitesTo(groupId, context).catch((error) =>
      console.error(`[invites] could not settle the ended invites to ${groupId}`, error),
    );
  }
}

async function settleEndedInvitesTo(groupId: string, context: InviteContext): Promise<void> {
  const { heard, rows, userContext } = context;
  if (!(await findOwnGroup(userContext, groupId))) return;
  const group = userContext.getDataContext(groupId);
  const store = await trackedStoreOf(GroupMembers(group));
  const { roles, signersByKey } = await getGroupAuthority(userContext, groupId);
  if (!store || (roles.get(userContext.userId) ?? 0) < GroupMemberRole.Admin) return;
  const admins = [...signersByKey].filter(
    ([, { signerRole }]) => signerRole >= GroupMemberRole.Admin,
  );
  const approved = await rows.table.list({
    groupId,
    direction: 'in',
    status: { $in: ['accepted', 'declined', 'revoked'] },
    $or: [{ grantedAt: { $exists: true } }, { raise: { $exists: true } }],
  });
  // On another device, which had yet to hear of that.
  const refused = approved.filter(({ status }) => status !== 'accepted');
  await takeBackRaises(userContext, groupId, refused);
  const made = invitesAmong([
    ...(await rows.table.list({ groupId, direction: 'out', mode: 'direct' })),
    ...approved,
  ]);
  const invitesByUserId = groupBy(made, ({ counterpart }) => counterpart?.userId);
  const answers = made.map((invite) => invite.inviteId + invite.status + hasAccepted(invite));
  const today = Math.floor(Date.now() / DAY_MS); // some invites end without anybody's word
  const isHeard = await heard.has([userContext.userId]);
  const known = [today, isHeard, ...admins.map(([key]) => key), ...answers].join();
  const before = latestLooks.get(store);
  const settled = before?.known === known ? before.settled : new WeakSet();
  latestLooks.set(store, { known, settled });
  const settleMember = async (userId: string, versions: readonly SignedVersion[]) => {
    const invites = invitesByUserId.get(userId) ?? [];
    // Thousands may have come by a link, and have one grant each.
    if (versions.length < 2 && invites.length === 0 && !versions.some(isEndOfInvite)) return;
    const membership = await readMembership(userContext, groupId, userId);
    if (!membership) return;
    await settle(context, membership, invites);
    if (isOnOthersInvite(membership, versions)) await endOthersInvite(context, membership);
  };
  for (const [userId, versions] of [...(await MembershipVersions.of(store)).byUserId]) {
    if (settled.has(versions)) continue;
    await settleMember(userId, versions).catch((error) =>
      console.error(`[invites] could not settle the invite of ${userId}`, error),
    );
    settled.add(versions);
  }
}

/** Whether the user may only have signed for somebody whom another Admin had invited, who is none any more. */
function isOnOthersInvite(
  { history, isHere, member, own, standing }: KnownMembership,
  versions: readonly SignedVersion[],
): boolean {
  if (isHere || isOver(member) || !own || own !== standing) return false;
  if (history.givenBeside(own.signer)) return false;
  const ownKey = signedByKey(member);
  return versions.some((version) => !isOver(version) && version.signingKey !== ownKey);
}

/**
 * The answer goes to whoever has sent the invite, and may be a no. So it ends once nobody can accept it any more, unless
 * they have come by then.
 */
async function endOthersInvite(context: InviteContext, { member }: KnownMembership): Promise<void> {
  const { groupId, userId } = member;
  const waitedMs = Date.now() - timeSaid(member);
  const overForMs = waitedMs - INVITE_EXPIRY.groupMaxMs - INVITE_HISTORY_RETENTION_MS;
  if (overForMs < 0) return;
  const stranded = await findStrandedGrant(context, groupId, userId);
  const storeIds = [context.userContext.userId, groupId];
  if (stranded && (await context.heard.has(storeIds, overForMs))) await takeBack(stranded);
}

/** Whoever had a lower role before such a request has that again, unless somebody has given them another since. */
async function takeBackRaises(
  userContext: UserContext,
  groupId: string,
  refused: readonly Invite[],
): Promise<void> {
  const group = userContext.getDataContext(groupId);
  for (const { counterpart, raise } of refused) {
    const member = raise && counterpart && (await membershipOf(group, counterpart.userId));
    if (!member || isOver(member)) continue;
    if (!isSignedByUser(member, await userContext.getMe())) continue;
    const isRaise = member.signedAt === raise.signedAt || isRenewalOf(raise, member);
    if (!isRaise) continue;
    await GroupMembers(group)
      .signAndSave({ ...member, role: raise.from }, { writtenAt: timeOfChangeTo(member) })
      .catch((error) => console.error('[invites] could not take back a refused role:', error));
  }
}

async function settle(
  context: InviteContext,
  known: KnownMembership,
  invites: readonly Invite[],
): Promise<void> {
  const { givenBefore, own } = known;
  if (!own) return;
  await noteRemoval(context, known, invites);
  const arrival = isForNow(own, invites) ? lastArrival(known, invites) : undefined;
  // By a device that had yet to hear what others have given since.
  const isOfEarlier = !!arrival && (givenBefore?.version.signedAt ?? 0) > +arrival.createdAt;
  if (!isTakenBack(own) && !isOfEarlier && !isOfRefused(own, known, invites)) {
    if (arrival) await correctRole(context, known, arrival, invites);
    else await removeAgain(known, invites);
    return;
  }
  // They may have another role since. Whoever is out already would only wait to be let in again.
  const hasGiven = (invite: Invite) => own.grants.some((grant) => isGrantOf(invite, grant));
  const declined = invites.find((it) => it.status === 'declined' && hasGiven(it));
  const others = invites.filter((it) => it !== declined);
  if (declined && (await mayBeExplained(context, known, declined, others))) return;
  if (!(await letInAgain(context, known, invites))) await takeBackAlone(context, known, invites);
}

/**
 * Whether the user's last word rests on nothing but invites that came to nothing. Another of their devices, which had yet
 * to hear of that, has changed the role, or let the person in again.
 */
function isOfRefused(own: Word, known: KnownMembership, invites: readonly Invite[]): boolean {
  const { history } = known;
  const refused = invites.filter(({ status }) => status === 'revoked' || status === 'declined');
  // A removal since has ended it all.
  if (refused.length === 0 || (own.version.signedAt ?? 0) <= history.removedAt) return false;
  const isRefused = (grant: Word) =>
    grant.signer === own.signer &&
    refused.some(
      (invite) =>
        isGrantOf(invite, grant) ||
        // In spite of their yes, which came before another device revoked the invite.
        (hasAccepted(invite) && isInPlaceOf(invite, grant)),
    );
  const inForce = own.grants.filter((grant) => history.isInForce(grant));
  // What an invite that they have accepted gave never comes here once another device has signed for them too.
  const isOfArrival =
    inForce.length === 0 && own.meaning === 'change' && lastArrival(known, invites);
  if (isOfArrival) return false;
  if (inForce.every(isRefused)) return true;
  // If the person had only declined, the user still wants them to have that role by what others have given.
  return refused.some(({ status }) => status === 'revoked') && history.isOfTakenBack(own);
}

/**
 * A grant of ours that no invite tells of, as when the program ended between the two. The person has not come, and may
 * never do so.
 */
export async function findStrandedGrant(
  { userContext, rows }: InviteContext,
  groupId: string,
  userId: string,
): Promise<KnownMembership | undefined> {
  const known = await readMembership(userContext, groupId, userId);
  if (!known || isOver(known.member)) return undefined;
  const { group, history, member, own, standing } = known;
  if (!own || own !== standing) return undefined;
  const { removedAt, words } = history;
  const isByAnother = ({ signer, grants }: Word) =>
    signer !== userContext.userId && grants.some((grant) => history.isInForce(grant));
  const letInAt = new Date(timeSaid(member));
  const isRecent = +letInAt > Date.now() - INVITE_HISTORY_RETENTION_MS;
  // What somebody left in the group before they were removed says nothing. The invites since then do, and what they do.
  const isJudgedByInvites =
    removedAt > 0 &&
    isRecent &&
    !words.some(isByAnother) &&
    !(await wasReadFromSince(userContext, groupId, userId, letInAt));
  if (!isJudgedByInvites && (await hasCome(group, userId))) return undefined;
  const told = await rows.table.list({
    groupId,
    $or: [{ status: 'accepted' }, { status: 'pending', direction: 'out' }],
  });
  const isTold = told.some(
    (invite) => invite.counterpart?.userId === userId && timeOfLettingIn(invite) > removedAt,
  );
  return isTold ? undefined : known;
}

/** After an invite that was cut short, when the user makes it again. */
export async function withdrawStrandedGrant(
  context: InviteContext,
  groupId: string,
  userId: string,
): Promise<void> {
  const stranded = await findStrandedGrant(context, groupId, userId);
  if (stranded) await takeBack(stranded);
}

/** Takes back what approving the request has given, if that was cut short: the row tells when it began. */
export async function withdrawApproval(
  context: InviteContext,
  { groupId, counterpart, grantedAt }: Invite,
): Promise<void> {
  if (!groupId || !counterpart || !grantedAt) return;
  const known = await readMembership(context.userContext, groupId, counterpart.userId);
  if (!known || isOver(known.member)) return;
  const { group, member, own, standing } = known;
  if (!own || own !== standing) return;
  // What an open link gives bears an earlier date.
  if ((await timeOfSigning(group, member)) >= grantedAt.getTime()) await takeBack(known);
}

/** Whether the group goes by the key that the invite names, or by one that came before it or after. */
async function goesWithKeyOf(
  { userDataContext }: UserContext,
  { keys, users }: GroupAuthority,
  invited: InviteIdentity,
): Promise<boolean> {
  const { userId } = invited;
  const publicKey = keys.get(userId);
  if (!publicKey) return false;
  const { keySuccession } = users.get(userId) ?? {};
  if (keySucceeds({ userId, publicKey, keySuccession }, invited.publicKey)) return true;
  // The group may not have heard yet of a key that we or another group know.
  const present = await presentIdentityOf(userDataContext, { ...invited, publicKey });
  return present.publicKey === invited.publicKey;
}
