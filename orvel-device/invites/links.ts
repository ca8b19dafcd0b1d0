/*
 * Issues the links by which the user invites others: to become a contact, by a profile that is
 * shown again and again, or into a group. The three issuing functions settle the terms and the
 * lifetime, and `issueLink` makes a signed token of them and keeps it in a row under an id derived
 * from its nonce. A profile link that still stands is reused instead, and signed again if the
 * user's identity has changed. Whichever way a token comes about, it is turned into a URL and an
 * encoded text last.
 */
import type { IssuedInvite } from '../../sdk/contracts/system/invites-shape';
import type { Invite } from '../../sdk/data/invites';
import { currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import { clampInviteExpiry, INVITE_EXPIRY } from '../../sdk/invites/lifetimes';
import {
  type GroupInviteMode,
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
import { UNASKED } from '../../sdk/orm/unasked';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { deepEqual } from '../../sdk/util/deep-equal';
import { environmentSetting } from '../../sdk/util/environment';
import { cutText } from '../../sdk/util/text';
import { type InviteContext, ownIdentity } from './invite-context';
import { inviteIdOf, isOverdue } from './invite-rows';
import { groupToInviteTo } from './membership';

/**
 * Read from the schema, so that a cut name fits what the schema lets through. If that sets no
 * maximum, names stay whole.
 */
const GROUP_NAME_MAX_LENGTH = inviteGroupSchema.shape.name.maxLength ?? Number.POSITIVE_INFINITY;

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
  // Only a call that names no lifetime gets the standing link. With a lifetime a new one is
  // issued, as the standing one may end at another time.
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
  // Comes before anything is signed: if this rejects, there is neither a token nor a row.
  const { name, publicKey, publicBoxKey } = await groupToInviteTo(
    context.userContext,
    groupId,
    role,
  );
  const { groupOpenDefaultMs, groupApproveDefaultMs, groupMaxMs: maxMs } = INVITE_EXPIRY;
  const defaultMs = mode === 'open' ? groupOpenDefaultMs : groupApproveDefaultMs;
  const lifetimeMs = clampInviteExpiry(expiresInMs, { defaultMs, maxMs });
  const group = { groupId, name: cutGroupName(name), publicKey, publicBoxKey, role, mode };
  return issueLink(context, { mode, uses, lifetimeMs, group });
}

async function issueLink(
  context: InviteContext,
  { mode, uses, lifetimeMs, group }: LinkTerms,
): Promise<IssuedInvite> {
  const type = group ? 'group' : 'contact';
  const nonce = newInviteNonce();
  const epoch = await currentInviteEpoch(context.userContext);
  const expiresAt = new Date(Date.now() + lifetimeMs);
  const inviter = await ownIdentity(context);
  const offer = { type, inviter, expiresAt: expiresAt.toISOString(), nonce, epoch, uses } as const;
  const token = createInviteToken(
    { ...offer, ...(group && { group }) },
    context.localDevice.keys.secretKey,
  );
  // Awaited before the link is handed out. If the row can't be written, the caller gets the error
  // and no link that this device has no row of.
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

export function groupFields({
  group,
}: OrvelInvite): Pick<Invite, 'groupId' | 'groupName' | 'role'> {
  // Without a group the result is empty, so spreading it leaves the row of a contact or profile
  // link without these fields.
  return group ? { groupId: group.groupId, groupName: group.name, role: group.role } : {};
}

/** Signed anew when the user's name, key or anchors have changed. Its nonce keeps older copies good. */
async function standingProfileToken(context: InviteContext): Promise<OrvelInvite | undefined> {
  const { userContext, localDevice, rows } = context;
  const epoch = await currentInviteEpoch(userContext);
  // The epoch is part of the filter, so a link from an earlier one isn't found and the caller
  // issues a new one. The latest expiry comes first: of two links with one and five days left, the
  // second is shown.
  const links = await rows.table.list(
    { direction: 'out', status: 'pending', mode: 'profile', epoch },
    { sortBy: ['-expiresAt'] },
  );
  const link = links.find((row) => !isOverdue(row));
  if (!link?.token) return undefined;
  const inviter = await ownIdentity(context);
  if (deepEqual(link.token.inviter, inviter)) return link.token;
  // The old signature was made over the old inviter, so it is left out before signing. Expiry,
  // epoch and nonce stay as they were, which is why only the token has to change in the row.
  const { signature: _outdated, ...offer } = link.token;
  const token = createInviteToken({ ...offer, inviter }, localDevice.keys.secretKey);
  await rows.change(link, { token }, UNASKED);
  return token;
}

/** A web link only where a page answers it. */
function tokenToIssued(token: OrvelInvite): IssuedInvite {
  // The setting goes before the address of the services. With neither there is no page, and the
  // invite becomes a deep link.
  const page =
    environmentSetting('ORVEL_INVITE_URL_BASE') ??
    (ORVEL_SERVICES_URL && `${ORVEL_SERVICES_URL}/i`);
  const url = page ? inviteUrl(token, page) : inviteDeepLink(token);
  return { token, url, encoded: encodeInviteToken(token) };
}

export function cutGroupName(name: string): string {
  return cutText(name, GROUP_NAME_MAX_LENGTH);
}
