import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { Devices } from '../../sdk/data/devices/devices';
import { INVITE_HISTORY_RETENTION_MS, type Invite } from '../../sdk/data/invites';
import { Users } from '../../sdk/data/users/users';
import { UNASKED } from '../../sdk/orm/unasked';
import { hasLostKey } from './contacts';
import { type InviteContext, partiesOf } from './invite-context';
import { isOverdue } from './invite-rows';
import { DIRECT_INVITE_LIFETIME_MS } from './issuing';
import { admit, roleOf, withdrawGrant } from './membership';

const KEY_IS_LOST =
  'This person has recovered their account with a new key since. It takes a new invite.';

/** Ends the invites whose time is over, and those that nobody can answer, and forgets old history. */
export async function tidyInvites(context: InviteContext): Promise<void> {
  const { userContext, rows } = context;
  const end = (inviteId: string, note?: string) =>
    rows
      .inTurn(() => expire(context, inviteId, note))
      .catch((error) => console.error(`[invites] could not end invite ${inviteId}`, error));
  const due = await rows.table.list({ status: 'pending', expiresAt: { $lte: new Date() } });
  for (const { inviteId } of due) await end(inviteId);
  for (const { inviteId, counterpart } of await rows.table.list({ status: 'pending' })) {
    const isForLostKey =
      counterpart && (await hasLostKey(userContext.userDataContext, counterpart));
    if (isForLostKey) await end(inviteId, KEY_IS_LOST);
  }
  const cutOff = new Date(Date.now() - INVITE_HISTORY_RETENTION_MS);
  for (const row of await rows.table.list({ resolvedAt: { $lt: cutOff } })) {
    await rows.table.delete(row, UNASKED);
  }
}

/**
 * Whether the person may have joined by way of another device while this one was away, be it for months. Then
 * their membership stays until one that would know of them has been read. Devices long gone by the time of the
 * invite are not waited for.
 */
async function mayHaveComeUnheard(
  { userContext, localDevice, syncEngine }: InviteContext,
  { groupId, counterpart, createdAt, expiresAt }: Invite,
): Promise<boolean> {
  if (!groupId || !userContext.groupIds().includes(groupId)) return false;
  const hasHeard = syncEngine.links.some(
    (link) =>
      link.sharedStoreIds.includes(groupId) &&
      link.sharedStoreIds.every((id) => (link.statusOf(id).lastSyncedAt ?? 0) >= +expiresAt),
  );
  if (hasHeard) return false;
  const inUseSince = new Date(createdAt.getTime() - DIRECT_INVITE_LIFETIME_MS);
  const devices = await Devices(userContext.userDataContext).list({
    lastSeen: { $gt: inUseSince },
  });
  const ownerIds = devices
    .filter(({ deviceId }) => deviceId !== localDevice.deviceId)
    .map(({ userId }) => userId);
  const profiles = Users(userContext.getDataContext(groupId));
  for (const userId of new Set(ownerIds)) {
    // Whoever was only invited has no signed profile there.
    if (userId !== counterpart?.userId && (await profiles.get(userId))?.signature) return true;
  }
  return false;
}

/** With a note that tells why, before its time. */
async function expire(context: InviteContext, inviteId: string, note?: string): Promise<void> {
  const { rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !(note || isOverdue(row))) return;
  const hasGranted = row.direction === 'out' && row.mode === 'direct';
  if (hasGranted && !note && (await mayHaveComeUnheard(context, row))) return;
  try {
    if (hasGranted) await withdrawGrant(context, row, 'expired');
  } finally {
    // Another of the user's devices may have answered it in time.
    await rows.resolve(row, 'expired', { note }, UNASKED);
  }
}

/**
 * Sends the direct invites again that the user's earlier keys have signed: whoever has heard of the present one
 * takes nothing else. Once a start is enough, since every device starts anew under a new key.
 */
export async function renewInvites(context: InviteContext): Promise<void> {
  const { userContext, rows } = context;
  const { keySuccession = [] } = (await userContext.getMe()) ?? {};
  const earlierBoxKeys = keySuccession.map(({ publicKey }) => derivePublicBoxKey(publicKey));
  const offers = await rows.table.list({ direction: 'out', mode: 'direct', status: 'pending' });
  for (const { inviteId, payload } of offers) {
    const sealedBy = payload?.fromPublicKey;
    const isOutdated = sealedBy !== undefined && earlierBoxKeys.includes(sealedBy);
    if (!isOutdated) continue;
    await rows
      .inTurn(() => renew(context, inviteId))
      .catch((error) => console.error(`[invites] could not renew invite ${inviteId}`, error));
  }
}

async function renew(context: InviteContext, inviteId: string): Promise<void> {
  const { userContext, rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || row.role === undefined) return;
  const { groupId, role } = row;
  const { counterpart: joiner, nonce: inviteNonce } = partiesOf(row);
  const isStillInvited = await roleOf(userContext, groupId, joiner);
  if (!isStillInvited) return;
  // It may have been answered on another device, and the person's role been changed or taken away since.
  const renewed = await admit(context, { groupId, role, joiner, inviteNonce, ...UNASKED });
  await rows.change(row, renewed, UNASKED);
}
