/*
 * Lets packages and users send, take back, list and act on notifications, and takes in those that
 * other devices deliver. Outgoing calls first pass a permission check and then go to the user's
 * notifications service with a source made from the call. Deliveries skip that check and carry the
 * caller's identity instead.
 */
import { isForLocalUser } from '../../sdk/contracts/provider/dispatch-authority';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type {
  NotificationsContract,
  NotifyInput,
} from '../../sdk/contracts/system/notifications-shape';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { getNotificationsService } from '../runtime/device-runtime';

export function provideNotifications(): void {
  provideSystemContract<NotificationsContract>(
    getNotificationsContractDefinition,
    async ({ userContext, dataContextId }) => {
      const service = await getNotificationsService(userContext);
      // Built from the run and the data context, not from the input, so a caller does not state
      // its own source.
      const sourceOf = ({ callerPackageId }: ToolRunContext) => ({
        groupId: dataContextId,
        sourcePackageId: callerPackageId,
      });
      // Shared by deliverNotification and deliverRetraction, which leaves it to service.receive to
      // tell the two kinds of record apart.
      const delivery = readerTool(async (record: object, { incomingCallContext }) => {
        const { callerUserId, callerPublicKey } = incomingCallContext;
        // The identity comes from the call, not from the record. A rejection here fails the call,
        // so accepted is returned only once receive has fulfilled.
        await service.receive(record, { userId: callerUserId, publicKey: callerPublicKey });
        return { accepted: true };
      });
      return {
        observables: { summary: service.summary },
        tools: {
          notify: readerTool(async (input, run) => {
            assertMaySpeakTo(input, run);
            return { queued: await service.notify(input, sourceOf(run)) };
          }),
          deliverNotification: delivery,
          deliverRetraction: delivery,
          retractNotifications: readerTool(async (input, run) => {
            assertMaySpeakTo(input, run);
            return { retracted: await service.retract(input, sourceOf(run)) };
          }),
          listNotifications: readerTool(async (query) => ({
            notifications: await service.list(query),
          })),
          actOnNotifications: readerTool(async (input) => ({ updated: await service.act(input) })),
        },
      };
    },
  );
}

/** Others take a notification for the word of this device's user, so a package sends them none for anybody else. */
function assertMaySpeakTo(
  { recipientUserIds = [] }: Pick<NotifyInput, 'recipientUserIds'>,
  { callerPackageId, incomingCallContext: context }: ToolRunContext,
): void {
  if (!callerPackageId || isForLocalUser(context)) return;
  // An empty or omitted list passes, since every is true for no elements. With local user A, [A]
  // passes as well, but [A, B] goes on to the error.
  if (recipientUserIds.every((userId) => userId === context.localUserId)) return;
  throw new Error('Permission denied: only the user of this device can notify others from it');
}
