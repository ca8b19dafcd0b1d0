/*
 * Lets a package plan, cancel and list its own schedules through the user's scheduler. The owner
 * is worked out anew for each call from the calling package and the data context, so the three
 * tools act on behalf of that pair.
 */
import { isForLocalUser } from '../../sdk/contracts/provider/dispatch-authority';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import {
  getSchedulerContractDefinition,
  type SchedulerContract,
} from '../../sdk/contracts/system/scheduler';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { type ScheduleOwner, schedulerOf } from '../scheduler/scheduler';

export function provideScheduler(): void {
  provideSystemContract<SchedulerContract>(getSchedulerContractDefinition, (dataContext) => {
    const scheduler = schedulerOf(dataContext.userContext);

    function ownerOf({ callerPackageId: packageId }: ToolRunContext): ScheduleOwner {
      // A call without a package, such as one a user makes directly, has no owner to file a
      // schedule under.
      if (!packageId) throw new Error('Permission denied: only packages have schedules');
      return { packageId, dataContextId: dataContext.dataContextId };
    }

    return {
      tools: {
        schedule: readerTool(async (request, context) => {
          const { incomingCallContext: call } = context;
          const callerUserId = isForLocalUser(call) ? undefined : call.callerUserId;
          // callerUserId comes after the spread, so it replaces one sent in the request, even when
          // it is undefined for the local user.
          const scheduling = { ...request, callerUserId };
          return { scheduleId: await scheduler.schedule(ownerOf(context), scheduling) };
        }),
        cancel: readerTool(async ({ scheduleId }, context) => ({
          cancelled: await scheduler.cancel(ownerOf(context), scheduleId),
        })),
        list: readerTool(async (_input, context) => ({
          schedules: await scheduler.list(ownerOf(context)),
        })),
      },
    };
  });
}
