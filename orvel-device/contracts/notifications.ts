import { isForLocalUser } from '../../sdk/contracts/provider/dispatch-authority';
import {
  provideSystemContract,
  type SystemTool,
} from '../../sdk/contracts/provider/system-provider';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type {
  NotificationsContract,
  NotifyInput,
} from '../../sdk/contracts/system/notifications-shape';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { AccessLevel } from '../../sdk/system/levels';
import { getNotificationsService } from '../runtime/device-runtime';

const accessLevel = AccessLevel.Reader;

export function provideNotifications(): void {
  provideSystemContract<NotificationsContract>(
    getNotificationsContractDefinition,
    async ({ userContext, dataContextId }) => {
      const service = await getNotificationsService(userContext);
      const sourceOf = ({ callerPackageId }: ToolRunContext) => ({
        groupId: dataContextId,
        sourcePackageId: callerPackageId,
      });
      const delivery: SystemTool<object, { accepted: boolean }> = {
        accessLevel,
        async run(record, { incomingCallContext: { callerUserId, callerPublicKey } }) {
          await service.receive(record, { userId: callerUserId, publicKey: callerPublicKey });
          return { accepted: true };
        },
      };
      return {
        observables: { summary: service.summary },
        tools: {
          notify: {
            accessLevel,
            async run(input, run) {
              assertMaySpeakTo(input, run);
              return { queued: await service.notify(input, sourceOf(run)) };
            },
          },
          deliverNotification: delivery,
          deliverRetraction: delivery,
          retractNotifications: {
            accessLevel,
            async run(input, run) {
              assertMaySpeakTo(input, run);
              return { retracted: await service.retract(input, sourceOf(run)) };
            },
          },
          listNotifications: {
            accessLevel,
            run: async (query) => ({ notifications: await service.list(query) }),
          },
          actOnNotifications: {
            accessLevel,
            run: async (input) => ({ updated: await service.act(input) }),
          },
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
  if (recipientUserIds.every((userId) => userId === context.localUserId)) return;
  throw new Error('Permission denied: only the user of this device can notify others from it');
}
