import type { InviteContext } from '../../orvel-device/invites/invite-context';
import { InviteRows, inviteIdOf } from '../../orvel-device/invites/invite-rows';
import { applyMessage } from '../../orvel-device/invites/receiving';
import type { OrvelInvite } from '../../sdk/invites/shapes';
import { newid } from '../../sdk/util/ids';
import type { Identity, Person } from './people';

/** Nobody is connected, or can be dialled. */
export function inviteContextOf({ userContext, userId, keys }: Person): InviteContext {
  return {
    userContext,
    localDevice: { ...keys, userId, deviceId: newid(), keys },
    rows: new InviteRows(userContext),
    network: {
      connectionManager: { getLinks: () => [] },
      networkManager: { connectToDevice: async () => undefined },
    },
  } as unknown as InviteContext;
}

/** Somebody uses a link of the user. Answers the id of their request. */
export async function askByLink(
  context: InviteContext,
  token: OrvelInvite,
  { userId, keys: { publicKey, publicBoxKey }, user }: Identity,
  requesterDeviceId = newid(),
): Promise<string> {
  const sender = { userId, publicKey, publicBoxKey, displayName: user.name || undefined };
  const about = { token, requester: sender, requesterDeviceId };
  const message = { kind: 'group-join-request', ...about } as const;
  await applyMessage(context, { message, sender, box: { nonce: newid() } as never });
  return inviteIdOf.request(token.nonce, sender);
}
