import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { isAfterRemoval, isOver, isRemoval } from '../../sdk/data/groups/membership';
import type { Invite } from '../../sdk/data/invites';
import { timeOfTakingBack } from '../../sdk/data/signing/signed-after';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { USERS_TABLE } from '../store/table-kinds';
import type { TrackedStore } from '../store/tracked-store';
import { MembershipVersions, type SignedVersion } from '../sync/apply/membership-versions';
import type { InviteContext } from './invite-context';

// An open link decides on nobody. So what anybody had decided on somebody who came by it stands, once this device has heard
// of that.

/** Whose words count. */
interface Heeded {
  readonly adminKeys: ReadonlySet<string>;
  readonly ownKey: string | undefined;
  readonly store: TrackedStore;
}

/**
 * Of the requests by which links of the user have let a person in, revokes those that fall. Answers them, dated like what
 * they had given, unless the user's own earlier decision is said again already.
 */
export async function endOverruledRequests(
  context: InviteContext,
  requests: readonly Invite[],
  heeded: Heeded,
): Promise<Invite[]> {
  const { adminKeys, ownKey, store } = heeded;
  const ended: Invite[] = [];
  for (const request of requests) {
    const { grantedAt = request.createdAt, counterpart: { publicKey, userId = '' } = {} } = request;
    const memberships = await MembershipVersions.of(store);
    const isByMember = (word: SignedVersion) => word.signingKey === publicKey;
    const isByAdmin = (word: SignedVersion) => adminKeys.has(word.signingKey) && !isByMember(word);
    const said = memberships
      .historyOf(userId)
      .filter((word) => isByAdmin(word) || isByMember(word));
    if (await sayAgainBeforeLink(context, request, said, heeded)) continue;
    const latest = memberships.byUserId.get(userId) ?? [];
    const byOthers = latest.filter((word) => isByAdmin(word) && word.signingKey !== ownKey);
    if (!isOverruled(request, byOthers, store)) continue;
    const revoked = await context.rows.change(request, { status: 'revoked' }, UNASKED);
    ended.push({ ...revoked, createdAt: grantedAt });
  }
  return ended;
}

/**
 * By a removal, a higher role, or a lower one in place of another. That is dated like what it changes. An invite that they
 * had yet to answer is no such word, as it may come to nothing.
 */
function isOverruled(
  { counterpart, createdAt, resolvedAt, role = GroupMemberRole.None }: Invite,
  byOthers: readonly SignedVersion[],
  { log }: TrackedStore,
): boolean {
  const letInAt = Number(resolvedAt);
  return byOthers.some((word) => {
    // A removal that was signed again for another's word, or for a new key, bears the date of the first.
    const saidAt = isOver(word) ? word.signedAt : log.rowWasSignedAt(word.changeId);
    const isLowered = word.role < role && log.wasSignedLaterThanDated(word);
    const isRaised =
      word.role > role &&
      log.firstSignedAt(USERS_TABLE, counterpart?.userId ?? '') < createdAt.getTime();
    const isRemoved = isRemoval(word) && !isUndoneBy(byOthers, word);
    const isDecision = isOver(word) ? isRemoved : isRaised || isLowered;
    return isDecision && saidAt < letInAt && log.signedRowCameAt(word.changeId) > letInAt;
  });
}

/** Whether somebody who knew of the removal has let the person in again, or they were removed or have left after the grant. */
function isUndoneBy(others: readonly SignedVersion[], word: SignedVersion): boolean {
  return others.some(
    (other) =>
      other.signingKey !== word.signingKey &&
      other.signedAt > word.signedAt &&
      (isOver(word) ? !isOver(other) && isAfterRemoval(other) : isRemoval(other)),
  );
}

/** The same for what the user had decided on another device, of which this one had yet to hear, and that grant has replaced. */
async function sayAgainBeforeLink(
  { rows, userContext }: InviteContext,
  request: Invite,
  said: readonly SignedVersion[],
  { ownKey, store: { log } }: Heeded,
): Promise<boolean> {
  const { counterpart, grantedAt, groupId = '', resolvedAt, role = GroupMemberRole.None } = request;
  const letInAt = Number(resolvedAt);
  const saidAt = ({ changeId }: SignedVersion) => log.rowWasSignedAt(changeId);
  const [latest] = said
    .filter((word) => word.signingKey === ownKey && word.signedAt !== Number(grantedAt))
    .filter((word) => saidAt(word) < letInAt)
    .sort((a, b) => saidAt(b) - saidAt(a));
  if (!latest || !(isRemoval(latest) || (!isOver(latest) && latest.role > role))) return false;
  if (isUndoneBy(said, latest)) return false;
  const group = userContext.getDataContext(groupId);
  const member = await membershipOf(group, counterpart?.userId ?? '');
  if (!member || member.signedAt !== Number(grantedAt)) return false;
  const members = GroupMembers(group);
  if (isRemoval(latest)) await members.renewRemoval(member);
  else {
    const writtenAt = timeOfTakingBack(member);
    await members.signAndSave({ ...member, role: latest.role }, { writtenAt, isSettled: true });
  }
  await rows.change(request, { status: 'revoked' }, UNASKED);
  return true;
}
