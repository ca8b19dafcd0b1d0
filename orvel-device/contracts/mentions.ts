/*
 * Answers mention searches and lookups on behalf of the user whose context the contract is opened
 * in. The two observables come from the device runtime's watcher, while a tool call passes that
 * same user context and its input on and wraps the answer in a results field.
 */
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import { getMentionsContractDefinition } from '../../sdk/contracts/system/mentions';
import type { MentionsContract } from '../../sdk/contracts/system/mentions-shape';
import { resolveMentions } from '../mentions/resolve';
import { searchMentions } from '../mentions/search';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideMentions(): void {
  provideSystemContract<MentionsContract>(getMentionsContractDefinition, ({ userContext }) => {
    const { mentionWatch } = getDeviceRuntime(userContext);
    // Not awaited, so the contract is handed back without waiting for the watcher.
    mentionWatch.follow();
    return {
      observables: { changes: mentionWatch.changes, triggers: mentionWatch.triggers },
      tools: {
        search: readerTool(async (input) => ({
          results: await searchMentions(userContext, input),
        })),
        resolve: readerTool(async (input) => ({
          results: await resolveMentions(userContext, input),
        })),
      },
    };
  });
}
