import type { DataBox } from '../../sdk/crypto/boxes';
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { membershipOf } from '../../sdk/data/groups/members';
import { isOver } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import type { Invite } from '../../sdk/data/invites';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { authoritySeed } from '../../sdk/group-approval/approval-seed';
import { confirmJoiner } from '../../sdk/group-approval/build-approval';
import { openInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import { ORVEL_INVITE_VERSION } from '../../sdk/invites/shapes';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { type InviteContext, partiesOf } from './invite-context';
import { admit } from './membership';
import { attempt } from './upkeep';

/**
 * Sends the direct invites again that have gone out of date. Whoever has heard of the user's present key takes nothing that
 * an earlier one has signed. And while the user's devices are off, whoever accepts has the group from those whom the
 * invite names.
 */
export async function renewInvites(context: InviteContext): Promise<void> {
  const offers = { direction: 'out', mode: 'direct', status: 'pending' } as const;
  for (const { inviteId } of await context.rows.table.list(offers)) {
    await attempt(context, `renew invite ${inviteId}`, () => renewIfOutdated(context, inviteId));
  }
}

async function renewIfOutdated(context: InviteContext, inviteId: string): Promise<void> {
  const { userContext, rows } = context;
  const row = await rows.get(inviteId);
  if (row?.status !== 'pending' || !row.groupId || row.role === undefined) return;
  const { groupId, payload, role } = row;
  const { counterpart, nonce: inviteNonce } = partiesOf(row);
  const { roles } = await getGroupAuthority(userContext, groupId);
  const ownRole = roles.get(userContext.userId) ?? GroupMemberRole.None;
  if (ownRole < Math.max(GroupMemberRole.Admin, role)) return;
  // Without a letter, the program had ended in between, perhaps before it gave the role.
  const member = await membershipOf(userContext.getDataContext(groupId), counterpart.userId);
  const isOut = !member || isOver(member);
  if (isOut && (payload || decisionOf(member ?? {}).at > +row.createdAt)) return;
  const earlier = readOffer(context, row);
  const isDue = earlier
    ? await isOutdated(context, earlier)
    : !payload || (await isByKnownKey(context, payload));
  if (!isDue) return;
  const joiner = await confirmJoiner(userContext, groupId, counterpart);
  const renewed = await admit(context, { groupId, role, joiner, inviteNonce, earlier });
  await rows.change(row, renewed, UNASKED);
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

/** Not by the user's next key, of which this device has yet to hear. */
async function isByKnownKey(
  { localDevice, userContext }: InviteContext,
  { fromPublicKey }: DataBox,
): Promise<boolean> {
  const { keySuccession = [] } = (await userContext.getMe()) ?? {};
  const earlierKeys = keySuccession.map(({ publicKey }) => derivePublicBoxKey(publicKey));
  return [localDevice.publicBoxKey, ...earlierKeys].includes(fromPublicKey);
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
