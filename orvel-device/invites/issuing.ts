// The inviter's side: links, direct invites, and taking them back.

import type { IssuedInvite } from '../../sdk/contracts/system/invites-shape';
import type { Invite } from '../../sdk/data/invites';
import { findUserOnRecord } from '../../sdk/data/users/on-record';
import { confirmJoiner } from '../../sdk/group-approval/confirm-joiner';
import { bumpInviteEpoch, currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import { clampInviteExpiry, INVITE_EXPIRY } from '../../sdk/invites/lifetimes';
import {
  type GroupInviteMode,
  INVITE_NAME_MAX_LENGTH,
  type InviteGroup,
  type InviteUses,
  inviteGroupSchema,
  type OrvelInvite,
} from '../../sdk/invites/shapes';
import {
  createInviteToken,
  encodeInviteToken,
  inviteDeepLink,
  inviteUrl,
  newInviteNonce,
} from '../../sdk/invites/tokens';
import { learnPresentKey } from '../../sdk/key-resolution/present-key';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { type GroupMemberRole, getRoleLabel } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { environmentSetting } from '../../sdk/util/environment';
import { cutText } from '../../sdk/util/text';
import { declineOf, type InviteContext, ownIdentity } from './invite-context';
import { inviteIdOf, isOverdue } from './invite-rows';
import { admit, groupToInviteTo, roleOf } from './membership';
import { takeBack } from './taking-back';

export const REVOKED = 'This invite was revoked.';

/**
 * Read from the schema, so that the cut and the check cannot drift apart. A schema with no limit
 * gives null, and infinity then stands for no limit.
 */
const GROUP_NAME_MAX_LENGTH = inviteGroupSchema.shape.name.maxLength ?? Number.POSITIVE_INFINITY;

/**
 * `group` decides the type of the invite: with it `issueLink` makes a group invite, without it a
 * contact one, also for mode `profile`.
 */
interface LinkTerms {
  mode: Invite['mode'];
  uses: InviteUses;
  lifetimeMs: number;
  group?: InviteGroup;
}

export function issueContactLink(context: InviteContext, expiresInMs?: number) {
  const { contactDefaultMs: defaultMs, contactMaxMs: maxMs } = INVITE_EXPIRY;
  const lifetimeMs = clampInviteExpiry(expiresInMs, { defaultMs, maxMs });
  return issueLink(context, { mode: 'contact', uses: 1, lifetimeMs });
}

/** The profile QR is shown often, so the one that stands is shown again. */
export async function issueProfileLink(context: InviteContext, expiresInMs?: number) {
  // A caller who names a lifetime gets a new link, because a standing one already has its own
  // expiry.
  const standing = expiresInMs === undefined ? await standingProfileToken(context) : undefined;
  if (standing) return tokenToIssued(standing);
  const { profileDefaultMs: defaultMs, contactMaxMs: maxMs } = INVITE_EXPIRY;
  const lifetimeMs = clampInviteExpiry(expiresInMs, { defaultMs, maxMs });
  return issueLink(context, { mode: 'profile', uses: 'unlimited', lifetimeMs });
}

export async function issueGroupLink(
  context: InviteContext,
  terms: {
    groupId: string;
    role: GroupMemberRole;
    mode: GroupInviteMode;
    uses: InviteUses;
    expiresInMs?: number;
  },
): Promise<IssuedInvite> {
  const { groupId, role, mode, uses, expiresInMs } = terms;
  // Comes before anything is written, so a refusal here leaves no row and no token behind.
  const { name, publicKey, publicBoxKey } = await groupToInviteTo(
    context.userContext,
    groupId,
    role,
  );
  const { groupOpenDefaultMs, groupApproveDefaultMs, groupMaxMs: maxMs } = INVITE_EXPIRY;
  // Open links and those that need approval differ only in the default lifetime; the upper bound
  // is the same.
  const defaultMs = mode === 'open' ? groupOpenDefaultMs : groupApproveDefaultMs;
  const lifetimeMs = clampInviteExpiry(expiresInMs, { defaultMs, maxMs });
  const group = { groupId, name: cutGroupName(name), publicKey, publicBoxKey, role, mode };
  return issueLink(context, { mode, uses, lifetimeMs, group });
}

/** The contact is a member from now on, and has only to accept. */
export async function inviteDirectly(
  context: InviteContext,
  { groupId, userId, role }: { groupId: string; userId: string; role: GroupMemberRole },
): Promise<Invite> {
  const { userContext, rows } = context;
  const group = await groupToInviteTo(userContext, groupId, role);
  const personal = userContext.userDataContext;
  await learnPresentKey(personal, userId); // what is sealed for an earlier key, they cannot open
  const contact = await findUserOnRecord(personal, userId);
  if (!contact?.publicKey) throw new Error('Contact not found');
  const { name, publicKey, publicBoxKey } = contact;
  // The second lookup also gets the key found first. An answer with another key means that two
  // records disagree on this person, and the invite stops before any row is written.
  const rival = await findUserOnRecord(personal, userId, publicKey);
  if (rival && rival.publicKey !== publicKey) {
    // A link would not help: their answer to it comes under one of the two keys.
    throw new Error(
      `Your groups "${contact.groupName}" and "${rival.groupName}" know ${name} under different keys. Have the false member removed there, or remove that group from your list, and invite them again.`,
    );
  }

  const displayName = cutText(name, INVITE_NAME_MAX_LENGTH);
  const counterpart = { userId, publicKey, publicBoxKey, ...(displayName && { displayName }) };
  // Runs before an earlier offer is revoked, so a refusal here leaves that offer as it was.
  const joiner = await confirmJoiner(userContext, groupId, counterpart);
  const heldRole = await roleOf(userContext, groupId, contact);
  // Expired offers count as unanswered too, so that such a one is taken back below before a new
  // one is made.
  const unanswered = { direction: 'out', mode: 'direct', status: { $in: ['pending', 'expired'] } };
  const offers = await rows.table.list({ groupId, ...unanswered }, { sortBy: ['-createdAt'] });
  const earlier = offers.find(({ counterpart }) => counterpart?.userId === userId);
  // A role held with no overdue offer ends here. Asking twice for Reader while the first offer
  // still runs returns the first row; asking for Writer then throws. If that offer is overdue, the
  // role held does not block: the offer is revoked below and a new one is made.
  if (heldRole && !(earlier && isOverdue(earlier))) {
    if (earlier && heldRole === role) return earlier;
    const standing = earlier ? 'invited to' : 'a member of';
    throw new Error(
      `${name || userId} is already ${standing} this group, as ${getRoleLabel(heldRole)}`,
    );
  }
  // They have not answered in time, or were removed before.
  if (earlier) await revoke(context, earlier);

  // One nonce gives the row its id, through `inviteIdOf`, and goes into `admit` with the
  // membership.
  const nonce = newInviteNonce();
  // First, or somebody could be in by an invite of which nobody ever hears: `renewInvites` writes one that was cut short.
  const invite = await rows.add({
    inviteId: inviteIdOf.issued(nonce),
    direction: 'out',
    type: 'group',
    mode: 'direct',
    counterpart,
    nonce,
    groupId,
    groupName: group.name,
    role,
    epoch: await currentInviteEpoch(userContext),
    expiresAt: directInviteExpiry(),
  });
  try {
    const letter = await admit(context, { groupId, role, joiner, inviteNonce: nonce });
    return await rows.change(invite, letter, ASKED);
  } catch (error) {
    // A failure is not a cut-off: the row goes, so `renewInvites` finds nothing to complete for an
    // invite that the caller was told had failed.
    await rows.table.delete(invite, ASKED);
    throw error;
  }
}

/** Requests that came by a link go with it, and before it: whoever is cut short can then revoke it again. */
export async function revoke(context: InviteContext, row: Invite): Promise<Invite> {
  const { rows } = context;
  if (row.direction !== 'out') throw new Error('Only an invite that you issued can be revoked');
  if (row.mode === 'direct') {
    // Comes before the status changes: if it throws, the row is still unrevoked and the call can
    // be repeated.
    await takeBack(context, row);
    // A decline is written only once the invite itself was sent; nobody is told of the end of an
    // offer that never reached them.
    const isKnownToThem = row.deliveryState === 'sent';
    const letter = isKnownToThem ? await declineOf(context, row, REVOKED) : {};
    return rows.resolve(row, 'revoked', letter, ASKED);
  }
  // Requests already accepted are not in this list, so revoking the link does not decline them.
  for (const request of await rows.table.list({
    parentInviteId: row.inviteId,
    status: 'pending',
  })) {
    await rows.resolve(request, 'revoked', await declineOf(context, request, REVOKED), ASKED);
  }
  return rows.resolve(row, 'revoked', {}, ASKED);
}

/** The epoch comes first: it alone voids the links, also those that this device has not heard of. */
export async function revokeAllLinks(context: InviteContext): Promise<void> {
  await bumpInviteEpoch(context.userContext);
  for (const row of await context.rows.table.list({ direction: 'out', status: 'pending' })) {
    // Direct invites are written without a token, so they stay as they are.
    if (row.token) await revoke(context, row);
  }
}

export function directInviteExpiry(): Date {
  return new Date(Date.now() + INVITE_EXPIRY.groupMaxMs);
}

export function cutGroupName(name: string): string {
  return cutText(name, GROUP_NAME_MAX_LENGTH);
}

async function issueLink(
  context: InviteContext,
  { mode, uses, lifetimeMs, group }: LinkTerms,
): Promise<IssuedInvite> {
  const type = group ? 'group' : 'contact';
  const nonce = newInviteNonce();
  // The epoch goes into both the token and the row; in the row it lets `standingProfileToken` pass
  // over links from before a bump.
  const epoch = await currentInviteEpoch(context.userContext);
  const expiresAt = new Date(Date.now() + lifetimeMs);
  const inviter = await ownIdentity(context);
  const offer = { type, inviter, expiresAt: expiresAt.toISOString(), nonce, epoch, uses } as const;
  const token = createInviteToken(
    { ...offer, ...(group && { group }) },
    context.localDevice.keys.secretKey,
  );
  // The row is stored before the link is handed out, so a failed write leaves the caller with no
  // link that this device has no record of.
  await context.rows.add({
    inviteId: inviteIdOf.issued(nonce),
    direction: 'out',
    type,
    mode,
    nonce,
    token,
    epoch,
    expiresAt,
    ...groupFields(token),
  });
  return tokenToIssued(token);
}

/**
 * Taken from the token, so the row repeats what was signed, with the group's name already cut. A
 * contact invite has no group and adds no fields.
 */
export function groupFields({
  group,
}: OrvelInvite): Pick<Invite, 'groupId' | 'groupName' | 'role'> {
  return group ? { groupId: group.groupId, groupName: group.name, role: group.role } : {};
}

/** Signed anew when the user's name, key or anchors have changed. Its nonce keeps older copies good. */
async function standingProfileToken(context: InviteContext): Promise<OrvelInvite | undefined> {
  const { userContext, localDevice, rows } = context;
  const epoch = await currentInviteEpoch(userContext);
  // Filtering by the present epoch leaves out links voided by `revokeAllLinks`, and the sort puts
  // the one that lasts longest first.
  const links = await rows.table.list(
    { direction: 'out', status: 'pending', mode: 'profile', epoch },
    { sortBy: ['-expiresAt'] },
  );
  const link = links.find((row) => !isOverdue(row));
  if (!link?.token) return undefined;
  const inviter = await ownIdentity(context);
  if (deepEqual(link.token.inviter, inviter)) return link.token;
  // The old signature covers the old inviter, so it is dropped. Nonce, epoch, expiry and uses
  // carry over, so signing anew does not prolong the link.
  const { signature: _outdated, ...offer } = link.token;
  const token = createInviteToken({ ...offer, inviter }, localDevice.keys.secretKey);
  await rows.change(link, { token }, UNASKED);
  return token;
}

/** A web link only where a page answers it. */
function tokenToIssued(token: OrvelInvite): IssuedInvite {
  // The setting wins over the services address; with neither, the invite is given as a deep link.
  const page =
    environmentSetting('ORVEL_INVITE_URL_BASE') ??
    (ORVEL_SERVICES_URL && `${ORVEL_SERVICES_URL}/i`);
  const url = page ? inviteUrl(token, page) : inviteDeepLink(token);
  return { token, url, encoded: encodeInviteToken(token) };
}
