import {
  provideSystemContract,
  type SystemTool,
} from '../../sdk/contracts/provider/system-provider';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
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
            run: async (input, run) => ({ queued: await service.notify(input, sourceOf(run)) }),
          },
          deliverNotification: delivery,
          deliverRetraction: delivery,
          retractNotifications: {
            accessLevel,
            run: async (input, run) => ({ retracted: await service.retract(input, sourceOf(run)) }),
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
