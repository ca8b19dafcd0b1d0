/*
 * Registers the provider of the tool catalog contract, so that a caller can list tools, look one
 * up or run one. Each tool passes the provider's data context and the caller's input to a catalog
 * function and wraps the awaited answer in an object with a single field.
 */
import { invokeToolCatalogTool } from '../../sdk/contracts/catalog/invoke';
import { findToolCatalogEntry, listToolCatalogEntries } from '../../sdk/contracts/catalog/queries';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import {
  getToolCatalogContractDefinition,
  type ToolCatalogContract,
} from '../../sdk/contracts/system/tool-catalog';

export function provideToolCatalog(): void {
  provideSystemContract<ToolCatalogContract>(getToolCatalogContractDefinition, (dataContext) => ({
    tools: {
      listTools: readerTool(async (input) => ({
        tools: await listToolCatalogEntries(dataContext, input),
      })),
      getTool: readerTool(async (input, { incomingCallContext }) => ({
        tool: await findToolCatalogEntry(dataContext, input, incomingCallContext),
      })),
      invokeTool: {
        authorityPropagation: 'preserve',
        // `getVariable` goes along as `resolveVariable`, which is how the catalog function gets at
        // variables of this call.
        run: async (input, { callContext, getVariable }) => ({
          result: await invokeToolCatalogTool(dataContext, input, callContext, {
            resolveVariable: getVariable,
          }),
        }),
      },
    },
  }));
}
