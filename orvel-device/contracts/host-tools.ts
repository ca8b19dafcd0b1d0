/*
 * Lets a caller create, remove and restore groups and query a database. The group tools act for
 * the user and are kept to selfTool, while a query runs in the data context of the contract and
 * needs only a reader.
 */
import {
  provideSystemContract,
  readerTool,
  selfTool,
} from '../../sdk/contracts/provider/system-provider';
import {
  getHostToolsContractDefinition,
  type HostToolsContract,
} from '../../sdk/contracts/system/host-tools';
import { createGroup, removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { runBoundedQuery } from '../store/bounded-query';

export function provideHostTools(): void {
  provideSystemContract<HostToolsContract>(getHostToolsContractDefinition, (dataContext) => {
    const { userContext } = dataContext;
    // Removing and restoring take the same arguments and both give back the group's name, so one
    // wrapper serves both. The typeof keeps any further change to that signature.
    const changeListing = (change: typeof removeGroup) =>
      selfTool(async ({ groupId }: { groupId: string }) => {
        const { name } = await change(userContext, groupId);
        return { groupId, name };
      });
    return {
      tools: {
        // Passes on the declared members only: `createGroup` would also take an id of the caller's choosing.
        'create-group': selfTool(async ({ name, description, iconClassName }) => {
          const group = await createGroup(userContext, { name, description, iconClassName });
          return { groupId: group.groupId };
        }),
        'remove-group': changeListing(removeGroup),
        'restore-group': changeListing(restoreGroup),
        'query-database': readerTool(({ query }) => runBoundedQuery(dataContext, query)),
      },
    };
  });
}
