import type { InviteContext } from '../../orvel-device/invites/invite-context';
import { InviteRows } from '../../orvel-device/invites/invite-rows';
import { newid } from '../../sdk/util/ids';
import type { Person } from './people';

/** There is nobody else to hear from. */
const heard = { has: async () => true, awakeMs: Number.POSITIVE_INFINITY };

/** Nobody is connected, or can be dialled. */
export function inviteContextOf(
  { userContext, userId, keys }: Person,
  told: Partial<InviteContext['heard']> = {},
): InviteContext {
  return {
    userContext,
    localDevice: { ...keys, userId, deviceId: newid(), keys },
    rows: new InviteRows(userContext),
    heard: Object.setPrototypeOf(told, heard),
    network: {
      connectionManager: { getLinks: () => [] },
      networkManager: { connectToDevice: async () => undefined },
    },
  } as unknown as InviteContext;
}
