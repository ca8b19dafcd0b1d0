import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import {
  getHostToolsContractDefinition,
  type HostToolsContract,
} from '../../sdk/contracts/system/host-tools';
import { createGroup, removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { AccessLevel } from '../../sdk/system/levels';
import { runBoundedQuery } from '../store/bounded-query';

export function provideHostTools(): void {
  provideSystemContract<HostToolsContract>(getHostToolsContractDefinition, (dataContext) => {
    const { userContext } = dataContext;
    const changeListing = (change: typeof removeGroup) => ({
      accessLevel: AccessLevel.Self,
      async run({ groupId }: { groupId: string }) {
        const { name } = await change(userContext, groupId);
        return { groupId, name };
      },
    });
    return {
      tools: {
        'create-group': {
          accessLevel: AccessLevel.Self,
          // Only the declared members: `createGroup` would also take an id of the caller's choosing.
          async run({ name, description, iconClassName }) {
            const group = await createGroup(userContext, { name, description, iconClassName });
            return { groupId: group.groupId };
          },
        },
        'remove-group': changeListing(removeGroup),
        'restore-group': changeListing(restoreGroup),
        'query-database': {
          accessLevel: AccessLevel.Reader,
          run: ({ query }) => runBoundedQuery(dataContext, query),
        },
      },
    };
  });
}
