/*
 * Founds a group as the current user, then has the host install the default packages into it.
 */
import { getUserContext } from '../../sdk/context/current';
import { invokeHostTool } from '../../sdk/contracts/host-client/host-consumer';
import { foundGroup, type NewGroup } from '../../sdk/data/groups/found-group';
import type { Group } from '../../sdk/data/groups/groups';
import { getMe } from '../../sdk/data/users/users';
import { packagesContractId } from '../../sdk/system/ids';

/** Founds a group and gives it the default packages. After a failure nothing is undone. */
export async function createGroupWithPackages(details: NewGroup): Promise<Group> {
  // Outside the `try`, so a failure to found the group reaches the caller. A failed installation
  // is only logged, and the caller still gets the group.
  const group = await foundGroup(await getUserContext(), await getMe(), details);
  try {
    await invokeHostTool({
      contractId: packagesContractId,
      version: 1,
      toolName: 'installDefaultPackages',
      dataContextId: group.groupId,
    });
  } catch (error) {
    console.error('Error auto-installing orvel-core for group:', error);
  }
  return group;
}
