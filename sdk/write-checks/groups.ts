/*
 * Decides whether a group's own row may be replaced during sync. Identity and keys are compared
 * first, then signed order, and last the signer's rights, which come from the authority already on
 * record and not from the incoming row. A delete is refused outright.
 */
import { type Group, Groups, groupsTableName } from '../data/groups/groups';
import { hasKeysOf } from '../data/groups/keys';
import { writeNotAuthorized } from '../data/write-check';
import type { TableWriteCheck } from '../orm/types';
import { GroupMemberRole } from '../system/levels';
import { countedSigner } from './counted-signer';
import { checkSignedOrder } from './signed-order';

const refusal = (reason: string) => writeNotAuthorized(groupsTableName, reason);

export const checkGroup: TableWriteCheck<Group> = async (stored, incoming, options) => {
  const { dataContext, recordId } = options;
  const { groupId } = dataContext;
  if (!groupId) return;
  if (!incoming) throw refusal("the group row isn't deleted by sync");
  if (incoming.groupId !== groupId || recordId !== groupId) {
    throw refusal('the row names another group');
  }
  // The copy in the user's own store is the reference for the keys. Without one there is nothing
  // to compare, and the row goes on to the signature checks.
  const personalCopy = await Groups(dataContext.userContext.userDataContext).get(groupId);
  if (personalCopy && !hasKeysOf(incoming, personalCopy)) {
    throw refusal("the row names other keys than the group's own");
  }
  await checkSignedOrder(groupsTableName, stored, incoming, options);

  const { signer, signerRole, authority } = await countedSigner(
    groupsTableName,
    incoming,
    dataContext,
  );
  const { founderUserId } = authority;
  if (incoming.founderUserId !== founderUserId && signer !== founderUserId) {
    throw refusal('only the founder can name a new founder');
  }
  if (signerRole < GroupMemberRole.Admin) throw refusal(`${signer} isn't an Admin`);
  // A missing public role counts as None. Nobody can open the group to the public at a higher role
  // than they hold themselves.
  if ((incoming.publicRole ?? GroupMemberRole.None) > signerRole) {
    throw refusal("public role exceeds the signer's role");
  }
};
