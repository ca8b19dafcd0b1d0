// Somebody lets the user into a group.

import type { DataBox } from '../../sdk/crypto/boxes';
import { isWelcome } from '../../sdk/data/users/contacts';
import { getUserTrustLevel } from '../../sdk/data/users/trust-levels';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { currentInviteEpoch } from '../../sdk/group-approval/invite-epoch';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { ASKED, UNASKED } from '../../sdk/orm/unasked';
import { TrustLevel } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { directInviteExpiry } from './direct-invite';
import type { InviteContext } from './invite-context';
import { inviteIdOf, isFrom, isUndecided, toNote } from './invite-rows';
import { cutGroupName } from './links';
import { join } from './membership';
import { DEFERRED, HANDLED, type Outcome } from './outcome';

/**
 * With 19 such invites unanswered one more is taken, with 20 the next is deferred. Senders who are
 * welcome are not held to it.
 */
const MAX_INVITES_FROM_STRANGERS = 20;

/** An approval counts at once if the user has asked for it. Any other is a direct invite, and waits for them. */
export async function takeApproval(
  context: InviteContext,
  approval: GroupApproval,
  sender: InviteIdentity,
  box: DataBox,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const { inviteNonce, group, membership } = approval;
  // Without a nonce no row could be matched, and a membership for another user is not ours to
  // take. Both are finished with, and nothing is stored.
  if (!inviteNonce || membership.userId !== userContext.userId) return HANDLED;
  const row = await rows.findIncoming(inviteNonce, sender);
  if (!row) return holdDirectInvite(context, approval, sender, box);
  if (!isFrom(row, sender)) return HANDLED;
  if (row.mode === 'direct') {
    // The same box nonce means the same letter again, which changes nothing. A newer letter
    // replaces the payload only while the invite is pending, so an answered one keeps what it was
    // answered with.
    const isNews = row.status === 'pending' && row.payload?.nonce !== box.nonce;
    if (isNews) await rows.change(row, { payload: box }, UNASKED); // see `renewInvites`
    return { reply: row.deliveryState && row.payload };
  }

  const asked = row.token?.group;
  // The id and both keys must equal those in the link that the user asked by. A row without a
  // token has nothing to compare, and so never counts as asked for.
  const isAskedFor =
    asked?.groupId === group.groupId &&
    asked.publicKey === group.publicKey &&
    asked.publicBoxKey === group.publicBoxKey;
  if (!isAskedFor || !isUndecided(row)) return HANDLED;
  try {
    await join(context, approval);
    // Resolved only after `join` has imported the approval, so a failed import leaves no accepted
    // row. A failed dial does not count as failure, since `join` catches that itself.
    await rows.resolve(row, 'accepted', { role: membership.role }, ASKED);
  } catch (error) {
    // The offer becomes a direct invite, which the user can accept once the obstacle is gone.
    const offer = { mode: 'direct', recipientUserId: undefined, payload: box } as const;
    const note = toNote(errorMessage(error));
    await rows.reopen(row, { ...offer, expiresAt: directInviteExpiry(), note }, UNASKED);
  }
  return HANDLED;
}

async function holdDirectInvite(
  context: InviteContext,
  { approverDeviceId, group, inviteNonce: nonce = '', membership }: GroupApproval,
  sender: InviteIdentity,
  box: DataBox,
): Promise<Outcome> {
  const { userContext, rows } = context;
  const personal = userContext.userDataContext;
  // Deferred before anything is written, so a sender below `Unknown` leaves no row and raises no
  // notification.
  if ((await getUserTrustLevel(personal, sender.userId)) < TrustLevel.Unknown) return DEFERRED;
  const isKnown = await isWelcome(personal, sender);
  if (!isKnown && !(await hasRoomForStranger(context))) return DEFERRED;
  await rows.add({
    inviteId: inviteIdOf.offered(nonce, sender),
    direction: 'in',
    type: 'group',
    mode: 'direct',
    counterpart: sender,
    counterpartDeviceId: approverDeviceId,
    nonce,
    groupId: group.groupId,
    groupName: cutGroupName(group.name),
    role: membership.role,
    payload: box,
    epoch: await currentInviteEpoch(userContext),
    expiresAt: directInviteExpiry(),
  });
  return HANDLED;
}

/** Whether there is room for a stranger's invite. Revoked ones count, or a sender could make room by revoking. */
async function hasRoomForStranger({ userContext, rows }: InviteContext): Promise<boolean> {
  const unanswered = await rows.table.list({
    direction: 'in',
    mode: 'direct',
    status: { $in: ['pending', 'revoked', 'expired'] },
  });
  let count = 0;
  for (const { counterpart } of unanswered) {
    // A row without a counterpart counts as a stranger's. Trust is looked up afresh, so invites of
    // somebody who has become welcome since then free their places.
    if (!counterpart || !(await isWelcome(userContext.userDataContext, counterpart))) count++;
  }
  return count < MAX_INVITES_FROM_STRANGERS;
}
