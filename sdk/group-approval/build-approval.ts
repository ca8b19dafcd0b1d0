import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import { boxDataWithKeys } from '../crypto/boxes';
import { derivePublicBoxKey, type KeySet, type PublicKeys } from '../crypto/keys';
import { authorityOf, getUserRole, isGroupMember } from '../data/authority/authority';
import { readmitsFounder, roleInGroupAuthority } from '../data/authority/queries';
import { Devices } from '../data/devices/devices';
import type { Group } from '../data/groups/groups';
import {
  type GroupMember,
  GroupMembers,
  type MembershipSaveOptions,
  membershipOf,
} from '../data/groups/members';
import { isOver } from '../data/groups/membership';
import { readGroupSecretKey } from '../data/groups/secret-key';
import { groupRowToShare } from '../data/groups/share';
import { decisionOf } from '../data/groups/signed-membership';
import { versionsOf } from '../data/groups/versions-source';
import { findResolution, isRecoveredKey } from '../data/key-resolutions';
import { isContact } from '../data/users/contacts';
import {
  dropStrangersProfile,
  findGrantedKey,
  findUserOnRecord,
  KEY_IS_RECOVERED,
  keyMismatchText,
  noteFellowMember,
} from '../data/users/on-record';
import { isProfileOf, keySucceeds } from '../data/users/signing';
import { type User, Users, writeResolvedUserKey } from '../data/users/users';
import { INVITE_NAME_MAX_LENGTH } from '../invites/shapes';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { fetchSuccessionTo, successionOnRecord } from '../key-resolution/succession';
import { KEY_NOT_CONFIRMED } from '../key-resolution/user-row-guard';
import { ASKED } from '../orm/unasked';
import { GroupMemberRole } from '../system/levels';
import { deterministicGroupMemberId } from '../util/ids';
import { cutText } from '../util/text';
import { type GroupApproval, MAX_SEED_ENTRIES } from './approval-message';
import { authoritySeed, introduceUser } from './approval-seed';

export type Joiner = PublicKeys & { userId: string; displayName?: string };

/** Whoever can tell whether the key is theirs has been asked. */
export interface ConfirmedJoiner extends Joiner {
  /** What the group is to know of them. */
  readonly profile: User;
}

export interface GroupApprovalRequest {
  groupId: string;
  /** Whoever is in already keeps what they have, or gets more. */
  role: GroupMemberRole;
  joiner: Joiner | ConfirmedJoiner;
  approverKeys: KeySet;
  approverDeviceId: string;
  inviteNonce?: string;
  /** Then nobody decides on the joiner. */
  isByOpenLink?: boolean;
}

/**
 * Finds out whether the key is that of the person whom the group knows, and lets it know a member by the one that they
 * have now. Their anchors may take long to answer, and another Admin may remove them meanwhile. So it comes before anybody
 * looks at what they have in the group or have lost there, and whatever follows asks nobody.
 */
export async function confirmJoiner(
  userContext: UserContext,
  groupId: string,
  joiner: Joiner,
): Promise<ConfirmedJoiner> {
  await groupRowToShare(userContext, groupId); // the context of any other group would open a store for it
  const groupContext = userContext.getDataContext(groupId);
  const personal = userContext.userDataContext;
  const { userId, publicKey, publicBoxKey, displayName } = joiner;
  const knownKey = await findGrantedKey(groupContext, userId);
  await assertKeyIsTheirs(groupContext, joiner, knownKey);

  const inGroup = knownKey === undefined ? undefined : await Users(groupContext).get(userId);
  const member = await membershipOf(groupContext, userId);
  const grantedKey = member?.deleted ? undefined : knownKey;
  // Anybody in the group can have put in a false profile.
  const isTheirs = !grantedKey || (inGroup && keySucceeds(inGroup, grantedKey));
  const name = inGroup?.name || displayName || userId;
  const known = isTheirs ? inGroup : userUnder(grantedKey, { userId, name });
  const presented: User = { userId, name, publicKey, publicBoxKey };
  const profile = known ? await withNewKey(personal, known, presented) : presented;

  // As a stranger they would be let in anew, also where another Admin has just removed them.
  if (grantedKey && !keySucceeds(profile, grantedKey)) {
    const authority = await authorityOf(groupContext);
    const isReturning = readmitsFounder(authority, joiner);
    // "Accept the new key" makes the person a contact under it. An Admin is removed first: others are in on their word.
    const claim = { dataContext: personal, userId, presentedKey: publicKey };
    const isAccepted = (await isRecoveredKey(claim)) && (await isContact(personal, joiner));
    const isAdmin = (authority.roles.get(userId) ?? 0) >= GroupMemberRole.Admin;
    if (!isReturning && (!isAccepted || isAdmin))
      throw new Error(await whyNotTheMember(personal, joiner));
  }
  if (known && profile !== known && keySucceeds(profile, known.publicKey)) {
    const present = await Users(groupContext).get(userId);
    const isHeard = present && keySucceeds(present, publicKey);
    // An Admin counts by our own record, too. All that they have signed would fall until their device has brought it anew.
    const role = roleInGroupAuthority(await authorityOf(groupContext), userId, publicKey);
    if (!isHeard && role < GroupMemberRole.Admin) await writeResolvedUserKey(groupContext, profile);
  }
  if (profile.signature) await noteFellowMember(personal, profile); // which may ask their anchors too
  return { ...joiner, profile };
}

/** Makes the joiner a member, and answers the message that lets their device act as one. */
export async function buildGroupApproval(
  userContext: UserContext,
  { joiner, ...request }: GroupApprovalRequest,
): Promise<GroupApproval> {
  const isConfirmed = 'profile' in joiner;
  const confirmed = isConfirmed
    ? joiner
    : await confirmJoiner(userContext, request.groupId, joiner);
  return approveConfirmed(userContext, { ...request, joiner: confirmed });
}

/** Nothing in here may wait for anybody's answer: see `confirmJoiner`. */
async function approveConfirmed(
  userContext: UserContext,
  request: GroupApprovalRequest & { joiner: ConfirmedJoiner },
): Promise<GroupApproval> {
  const { groupId, role, joiner, approverKeys, approverDeviceId, inviteNonce } = request;
  const { userId, userDataContext } = userContext;
  const { secretKey, publicKey, publicBoxKey } = approverKeys;
  const group = await groupRowToShare(userContext, groupId);
  const groupContext = userContext.getDataContext(groupId);

  const ownMembership = await ensureOwnMembership(groupContext, group, publicKey);
  const ownRole = await getUserRole(groupId, userId, userContext);
  if (!ownMembership || ownRole < GroupMemberRole.Admin) {
    throw new Error('Only Admin or higher members can approve group joins');
  }
  const held = role > ownRole ? await heldMembership(groupContext, joiner, role) : undefined;
  if (role > ownRole && !held) throw new Error('Cannot grant a role higher than your own');
  const groupSecretKey = await readGroupSecretKey(userContext, groupId, secretKey);
  // Whatever can still fail comes before the grant, which could not be taken back unseen.
  const boxedSecret = boxDataWithKeys(groupSecretKey, joiner.publicBoxKey, secretKey);
  const me = await Users(userDataContext).get(userId);
  if (!me) throw new Error('My user object was not found in the DB. Is the user setup?');

  const inGroup = await Users(groupContext).get(joiner.userId);
  await introduceUser(groupContext, joiner.profile);
  const membership = held ?? (await letIn(groupContext, { ...request, joiner }));
  // Not before: had the grant been refused, a member would have lost the profile that the group goes by.
  const isForTheirKey = membership.publicKey === joiner.publicKey;
  const isProfileReplaced = inGroup && !keySucceeds(inGroup, joiner.publicKey);
  if (isForTheirKey && isProfileReplaced && joiner.userId !== group.founderUserId) {
    await writeResolvedUserKey(groupContext, joiner.profile);
  }

  const { founderKey } = await authorityOf(groupContext);
  const approver = { userId, publicKey, publicBoxKey };
  const deviceName = (await Devices(userDataContext).get(approverDeviceId))?.name;
  const named = { deviceId: approverDeviceId, ...(deviceName && { deviceName }) };
  const device = { ...approver, ...named };
  const seed = await authoritySeed(groupContext);
  const others = seed.devices.filter((one) => one.deviceId !== approverDeviceId);
  return {
    kind: 'group-approval',
    ...(inviteNonce && { inviteNonce }),
    group: { ...group, ...(founderKey && { founderKey }) },
    membership,
    seed: { ...seed, devices: [device, ...others].slice(0, MAX_SEED_ENTRIES) },
    // A profile's name may be longer than an invite can carry.
    approver: { ...approver, displayName: cutText(me.name, INVITE_NAME_MAX_LENGTH) },
    approverDeviceId,
    boxedSecret,
  };
}

/**
 * What we note of a member who joins anew. Without the anchors our record could never take their next
 * key, and without the hand-overs the group, which may know an earlier one, would not count this.
 */
async function withNewKey(personal: DataContext, known: User, presented: User): Promise<User> {
  const { userId, publicKey } = presented;
  if (keySucceeds(known, publicKey)) return known;
  const { signature: _byOldKey, ...fields } = known;
  const record = await Users(personal).get(userId);
  const keySuccession =
    (record && successionOnRecord(publicKey, known, record)) ??
    (await fetchSuccessionTo(publicKey, known));
  return { ...fields, ...presented, ...(keySuccession && { keySuccession }) };
}

function userUnder(publicKey: string, user: Pick<User, 'userId' | 'name'>): User {
  return { ...user, publicKey, publicBoxKey: derivePublicBoxKey(publicKey) ?? '' };
}

async function whyNotTheMember(
  dataContext: DataContext,
  { userId, publicKey }: Joiner,
): Promise<string> {
  const resolution = await findResolution({ dataContext, userId, presentedKey: publicKey });
  // An anchor has confirmed it, and has failed to show the hand-over since.
  if (resolution?.state === 'confirmed-rotation') return KEY_NOT_CONFIRMED;
  return 'The group has a member with this user id under another key. If that key was lost, remove the member first.';
}

/** A founder counts without a membership, but the seed has to show one. */
async function ensureOwnMembership(
  groupContext: DataContext,
  { founderUserId }: Group,
  publicKey: string,
): Promise<GroupMember | undefined> {
  const { userId } = groupContext.userContext;
  const stored = await membershipOf(groupContext, userId);
  if (stored || userId !== founderUserId) return stored;
  return grant(groupContext, { userId, publicKey }, GroupMemberRole.Founder);
}

/**
 * The membership of somebody above the approver who has the role already, such as the founder after the
 * loss of their only device. It was signed by others and stays as it is.
 */
async function heldMembership(
  groupContext: DataContext,
  { userId, publicKey }: Joiner,
  role: GroupMemberRole,
): Promise<GroupMember | undefined> {
  const authority = await authorityOf(groupContext);
  if (roleInGroupAuthority(authority, userId, publicKey) !== role) return undefined;
  return membershipOf(groupContext, userId);
}

/** What an invite offers to a member stands beneath what they have: that may fall with another invite, or another Admin. */
async function letIn(
  groupContext: DataContext,
  { inviteNonce: id, isByOpenLink, joiner, role }: GroupApprovalRequest,
): Promise<GroupMember> {
  const authority = await authorityOf(groupContext);
  const held = isGroupMember(authority, joiner) ? authority.roles.get(joiner.userId) : undefined;
  if (!held) return grant(groupContext, joiner, role, { id, isOffer: isByOpenLink });
  const stored = await membershipOf(groupContext, joiner.userId);
  const said = await versionsOf(GroupMembers(groupContext), stored);
  const isOfThis = (word: GroupMember) => !isOver(word) && decisionOf(word).inviteId === id;
  const isSentAgain = id !== undefined && said.some(isOfThis);
  if (stored && isSentAgain) return stored;
  const membership = await grant(groupContext, joiner, role, { id, isOffer: true });
  return role > held ? grant(groupContext, joiner, role) : membership;
}

/** Anyone can ask to join under a member's id; the grant would put their key in that member's place. */
async function assertKeyIsTheirs(
  groupContext: DataContext,
  { userId, publicKey, publicBoxKey }: Joiner,
  knownKey: string | undefined,
): Promise<void> {
  const dataContext = groupContext.userContext.userDataContext;
  const isUnknown = !knownKey && !(await findUserOnRecord(dataContext, userId));
  if (isUnknown) await dropStrangersProfile(dataContext, { userId, publicKey });
  let personal = await Users(dataContext).get(userId);
  const authority = await authorityOf(groupContext);
  const counted = knownKey === undefined ? undefined : authority.users.get(userId);
  const inGroup = await Users(groupContext).get(userId);
  const isTheirProfile = inGroup && isProfileOf(knownKey ?? '', inGroup);
  const claim = { dataContext, userId, presentedKey: personal?.publicKey ?? '' };
  const hasRecovered = await isRecoveredKey(claim);
  // A stranger who greeted us first under the member's id would pass for them, and without a row of our own
  // there would be none on which a recovered key can be accepted.
  const toNote = personal ? isTheirProfile && !hasRecovered && inGroup : counted;
  if (toNote) {
    await noteFellowMember(dataContext, toNote);
    personal = await Users(dataContext).get(userId);
  }
  const record = personal?.publicKey ? personal : counted;
  const { accepted, state } = await evaluatePresentedKey({
    dataContext,
    userId,
    presentedKey: publicKey,
    presentedBoxKey: publicBoxKey,
    record,
  });
  if (state === 'recovery-pending') throw new Error(KEY_IS_RECOVERED);
  if (accepted || state === 'no-record') return;
  // Somebody whom the user or another group knows may have taken the user id of the one who asks.
  const other = knownKey ? undefined : await findUserOnRecord(dataContext, userId, publicKey);
  throw new Error(other ? keyMismatchText('This request comes with', other) : KEY_NOT_CONFIRMED);
}

async function grant(
  groupContext: DataContext,
  { userId, publicKey }: Pick<Joiner, 'userId' | 'publicKey'>,
  role: GroupMemberRole,
  invite?: MembershipSaveOptions['invite'],
): Promise<GroupMember> {
  const groupId = groupContext.dataContextId;
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  const authority = await authorityOf(groupContext);
  // Of an Admin's next key the group may have yet to hear: see `confirmJoiner`.
  const isMember = isGroupMember(authority, { userId, publicKey });
  const knownKey = (isMember && authority.keys.get(userId)) || publicKey;
  const row = { groupMemberId, groupId, userId, role, publicKey: knownKey };
  return GroupMembers(groupContext).signAndSave(row, { ...ASKED, invite });
}
