import { getUserContext } from '../../sdk/context/current';
import { hostContractConsumer } from '../../sdk/contracts/host-client/host-consumer';
import { getMentionsContractDefinition } from '../../sdk/contracts/system/mentions';
import type {
  MentionResolveInput,
  MentionResult,
  MentionSearchInput,
  MentionsContract,
  ResolvedMention,
} from '../../sdk/contracts/system/mentions-shape';

export const mentionsContract = hostContractConsumer<MentionsContract>(
  getMentionsContractDefinition(),
);

/** Best first. */
export async function searchMentions(input: MentionSearchInput): Promise<MentionResult[]> {
  const { tools } = await mentionsContract.get();
  return (await tools.search(input)).results;
}

/** One answer for each reference, in their order. */
export async function resolveMentions(input: MentionResolveInput): Promise<ResolvedMention[]> {
  const { tools } = await mentionsContract.get();
  return (await tools.resolve(input)).results;
}

/** The user's own id while no group is active. */
export async function activeGroupId(): Promise<string> {
  const userContext = await getUserContext();
  return userContext.currentlyActiveGroupId() || userContext.userId;
}
