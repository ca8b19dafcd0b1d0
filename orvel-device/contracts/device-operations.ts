/*
 * Lets a caller ask for a device's status, query its database, and find or run its tools. The
 * tools work on the data context they were provided for. Looking up and running share one search,
 * but running accepts only an exact id or name, and then passes the call to the tool catalog along
 * with the caller's own context, so that the tool's access rules still see who is calling.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { invokeToolCatalogTool } from '../../sdk/contracts/catalog/invoke';
import { findToolCatalogEntry, listToolCatalogEntries } from '../../sdk/contracts/catalog/queries';
import {
  isRemoteCaller,
  provideSystemContract,
  readerTool,
} from '../../sdk/contracts/provider/system-provider';
import { isLocalOnlyContractId } from '../../sdk/contracts/router/remote-authorization';
import {
  DEVICE_OPERATIONS_CONTRACT_VERSION,
  DEVICE_OPERATIONS_MAX_QUERY_LENGTH,
  DEVICE_OPERATIONS_MAX_RESULT_BYTES,
  DEVICE_OPERATIONS_MAX_ROWS,
  DEVICE_OPERATIONS_MAX_TOOLS,
  type DeviceOperationsContract,
  type DeviceOperationsStatus,
  getDeviceOperationsContractDefinition,
} from '../../sdk/contracts/system/device-operations';
import type { ContractCallContext, ToolRunContext } from '../../sdk/contracts/types';
import { deviceOperationsToolIds } from '../../sdk/system/ids';
import { runBoundedQuery } from '../store/bounded-query';

export function provideDeviceOperations(): void {
  provideSystemContract<DeviceOperationsContract>(
    getDeviceOperationsContractDefinition,
    (dataContext) => ({
      tools: {
        getDeviceStatus: readerTool(() => deviceStatus(dataContext)),
        queryDatabase: readerTool(({ query }) => runBoundedQuery(dataContext, query)),
        listTools: readerTool(async ({ limit = DEVICE_OPERATIONS_MAX_TOOLS }, context) => {
          // Loads all entries, as the filter and the cut come later. With the limit applied here,
          // ten local-only tools at the front would leave a remote caller that asks for ten with
          // an empty list.
          const installed = await listToolCatalogEntries(dataContext, { limit: Infinity });
          // Another device is told only of those that it can run.
          const tools = isRemoteCaller(context)
            ? installed.filter(({ target }) => !isLocalOnlyContractId(target?.contractId ?? ''))
            : installed;
          // A caller can lower the maximum but not raise it.
          return { tools: tools.slice(0, Math.min(limit, DEVICE_OPERATIONS_MAX_TOOLS)) };
        }),
        getTool: readerTool(async ({ toolIdOrName }, { incomingCallContext }) => ({
          tool: await findTool(dataContext, toolIdOrName, incomingCallContext),
        })),
        runTool: {
          authorityPropagation: 'preserve',
          run: async ({ toolIdOrName, args }, context) => ({
            result: await runTool(dataContext, toolIdOrName, args, context),
          }),
        },
      },
    }),
  );
}

function deviceStatus({ userContext, dataContextId }: DataContext): DeviceOperationsStatus {
  // An id that is not known yet is reported as an empty string.
  return {
    deviceId: userContext.deviceId() ?? '',
    userId: userContext.userId,
    dataContextId,
    contractVersion: DEVICE_OPERATIONS_CONTRACT_VERSION,
    capabilities: Object.keys(deviceOperationsToolIds),
    limits: {
      maxQueryLength: DEVICE_OPERATIONS_MAX_QUERY_LENGTH,
      maxRows: DEVICE_OPERATIONS_MAX_ROWS,
      maxResultBytes: DEVICE_OPERATIONS_MAX_RESULT_BYTES,
      maxTools: DEVICE_OPERATIONS_MAX_TOOLS,
    },
  };
}

/** A tool that runs comes first: rows are permanent, so a removed namesake would make it ambiguous. */
async function findTool(
  dataContext: DataContext,
  toolIdOrName: string,
  caller?: ContractCallContext,
) {
  // The first search has to be awaited inside the parentheses: a promise is never null, so the
  // second search would otherwise never run. That one also finds tools that cannot run now.
  return (
    (await findToolCatalogEntry(dataContext, { toolIdOrName, runnableOnly: true }, caller)) ??
    findToolCatalogEntry(dataContext, { toolIdOrName }, caller)
  );
}

async function runTool(
  dataContext: DataContext,
  toolIdOrName: string,
  args: Record<string, unknown> | undefined,
  context: ToolRunContext,
): Promise<unknown> {
  const tool = await findTool(dataContext, toolIdOrName);
  // What only a text search finds is a guess, and a guess is never run.
  if (tool?.toolId !== toolIdOrName && tool?.name !== toolIdOrName) {
    // A search without a result ends here too, since undefined equals neither. For 'notes', a hit
    // named 'find-notes' is refused.
    throw new Error(`Tool not found: ${toolIdOrName}`);
  }
  // Runs by the id of the entry just checked, not by the given name, so a namesake cannot take its
  // place. A remote caller is let through here just when the call did come from another device.
  return invokeToolCatalogTool(dataContext, { toolId: tool.toolId, args }, context.callContext, {
    allowRemoteCaller: isRemoteCaller(context),
    resolveVariable: context.getVariable,
  });
}
