import { getUserContext } from '../../sdk/context/current';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type {
  MentionResolveInput,
  MentionResult,
  MentionSearchInput,
  MentionsContract,
  ResolvedMention,
} from '../../sdk/contracts/system/mentions-shape';
import { mentionsContractId } from '../../sdk/system/ids';
import { NO_STORE } from './target-store';

export const mentionsContract = hostContract<MentionsContract>(mentionsContractId, 1, NO_STORE);

/** The records that a text finds, best first. */
export async function searchMentions(input: MentionSearchInput): Promise<MentionResult[]> {
  return (await mentionsContract.tools.search(input)).results;
}

/** Finds where mentioned records are: one answer for each reference, in their order. */
export async function resolveMentions(input: MentionResolveInput): Promise<ResolvedMention[]> {
  return (await mentionsContract.tools.resolve(input)).results;
}

/** The user's own id while no group is active. */
export async function activeGroupId(): Promise<string> {
  const userContext = await getUserContext();
  return userContext.currentlyActiveGroupId() || userContext.userId;
}
