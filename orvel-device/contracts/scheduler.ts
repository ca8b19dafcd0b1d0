import { isForLocalUser } from '../../sdk/contracts/provider/dispatch-authority';
import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import {
  getSchedulerContractDefinition,
  type SchedulerContract,
} from '../../sdk/contracts/system/scheduler';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { AccessLevel } from '../../sdk/system/levels';
import { type ScheduleOwner, schedulerOf } from '../scheduler/scheduler';

export function provideScheduler(): void {
  provideSystemContract<SchedulerContract>(getSchedulerContractDefinition, (dataContext) => {
    const accessLevel = AccessLevel.Reader;
    const scheduler = schedulerOf(dataContext.userContext);

    function ownerOf({ callerPackageId: packageId }: ToolRunContext): ScheduleOwner {
      if (!packageId) throw new Error('Permission denied: only packages have schedules');
      return { packageId, dataContextId: dataContext.dataContextId };
    }

    return {
      tools: {
        schedule: {
          accessLevel,
          async run(request, context) {
            const { incomingCallContext: call } = context;
            const callerUserId = isForLocalUser(call) ? undefined : call.callerUserId;
            const scheduling = { ...request, callerUserId };
            return { scheduleId: await scheduler.schedule(ownerOf(context), scheduling) };
          },
        },
        cancel: {
          accessLevel,
          run: async ({ scheduleId }, context) => ({
            cancelled: await scheduler.cancel(ownerOf(context), scheduleId),
          }),
        },
        list: {
          accessLevel,
          run: async (_input, context) => ({ schedules: await scheduler.list(ownerOf(context)) }),
        },
      },
    };
  });
}
