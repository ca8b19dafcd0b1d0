import { getGroupAuthority } from '../../sdk/data/authority/authority';
import type { Invite } from '../../sdk/data/invites';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { authoritySeed } from '../../sdk/group-approval/approval-seed';
import { confirmJoiner } from '../../sdk/group-approval/confirm-joiner';
import { openInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import { ORVEL_INVITE_VERSION } from '../../sdk/invites/shapes';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { type InviteContext, partiesOf } from './invite-context';
import { admit } from './membership';

/**
 * Sends the direct invites again that have gone out of date. Whoever has heard of the user's present key takes nothing
 * that an earlier one has signed. And while the user's devices are off, whoever accepts has the group from those whom
 * the invite names.
 */
export async function renewInvites(context: InviteContext): Promise<void> {
  const { rows } = context;
  const offers = { direction: 'out', mode: 'direct', status: 'pending' } as const;
  for (const { inviteId } of await rows.table.list(offers)) {
    await rows
      .inTurn(() => renewIfOutdated(context, inviteId))
      .catch((error) => console.error(`[invites] could not renew invite ${inviteId}`, error));
  }
}

async function renewIfOutdated(context: InviteContext, inviteId: string): Promise<void> {
  const { userContext, rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || row.role === undefined) return;
  const { groupId, role } = row;
  const { counterpart, nonce: inviteNonce } = partiesOf(row);
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (ownRole < Math.max(GroupMemberRole.Admin, role)) return;
  // A letter is written once the role is given. With a letter and no role, the person was removed since.
  const isRemoved = row.payload && !roles.get(counterpart.userId);
  if (isRemoved) return;
  const earlier = readOffer(context, row);
  if (earlier && !(await isOutdated(context, earlier))) return;
  const joiner = await confirmJoiner(userContext, groupId, counterpart);
  await rows.change(row, await admit(context, { groupId, role, joiner, inviteNonce }), UNASKED);
}

/** The invite as the person has it. Its sender can open it too, as a box has one key for both sides. */
function readOffer({ localDevice }: InviteContext, { counterpart, payload }: Invite) {
  const { userId, keys } = localDevice;
  if (!counterpart || !payload) return undefined;
  const box = { ...payload, fromPublicKey: counterpart.publicBoxKey };
  try {
    const envelope = { v: ORVEL_INVITE_VERSION, to: userId, box };
    const { message } = openInviteEnvelope(envelope, { userId, secretKey: keys.secretKey });
    return message.kind === 'group-approval' ? message : undefined;
  } catch {
    return undefined; // one of the two has another key since
  }
}

/** Whether it names somebody who has lost their role since, or nobody but the user where others can be named by now. */
async function isOutdated(
  { userContext }: InviteContext,
  { group: { groupId }, seed }: GroupApproval,
): Promise<boolean> {
  const { roles } = await getGroupAuthority(userContext, groupId);
  if (seed.groupMembers.some(({ role, userId }) => (roles.get(userId) ?? 0) < role)) return true;
  const namesOthers = ({ devices }: GroupApproval['seed']) =>
    devices.some(({ userId }) => userId !== userContext.userId);
  return (
    !namesOthers(seed) && namesOthers(await authoritySeed(userContext.getDataContext(groupId)))
  );
}
