import { invokeToolCatalogTool } from '../../sdk/contracts/catalog/invoke';
import { findToolCatalogEntry, listToolCatalogEntries } from '../../sdk/contracts/catalog/queries';
import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import {
  getToolCatalogContractDefinition,
  type ToolCatalogContract,
} from '../../sdk/contracts/system/tool-catalog';
import { AccessLevel } from '../../sdk/system/levels';

export function provideToolCatalog(): void {
  provideSystemContract<ToolCatalogContract>(getToolCatalogContractDefinition, (dataContext) => ({
    tools: {
      listTools: {
        accessLevel: AccessLevel.Reader,
        run: async (input) => ({ tools: await listToolCatalogEntries(dataContext, input) }),
      },
      getTool: {
        accessLevel: AccessLevel.Reader,
        run: async (input, { incomingCallContext }) => ({
          tool: await findToolCatalogEntry(dataContext, input, incomingCallContext),
        }),
      },
      invokeTool: {
        authorityPropagation: 'preserve',
        run: async (input, { callContext, getVariable }) => ({
          result: await invokeToolCatalogTool(dataContext, input, callContext, {
            resolveVariable: getVariable,
          }),
        }),
      },
    },
  }));
}
