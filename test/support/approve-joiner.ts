/*
 * Confirms the joiner first, then builds the approval from the confirmed result.
 */
import type { UserContext } from '../../sdk/context/user-context';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import {
  buildGroupApproval,
  type GroupApprovalRequest,
} from '../../sdk/group-approval/build-approval';
import { confirmJoiner, type Joiner } from '../../sdk/group-approval/confirm-joiner';

/**
 * Takes a `Joiner` where the approval's own request has a confirmed one.
 */
export interface JoinerToApprove extends Omit<GroupApprovalRequest, 'joiner'> {
  joiner: Joiner;
}

/** Lets somebody in without an invite. */
export async function approveJoiner(
  userContext: UserContext,
  request: JoinerToApprove,
): Promise<GroupApproval> {
  const joiner = await confirmJoiner(userContext, request.groupId, request.joiner);
  // `joiner` must follow the spread, or the unconfirmed one would win.
  return buildGroupApproval(userContext, { ...request, joiner });
}
