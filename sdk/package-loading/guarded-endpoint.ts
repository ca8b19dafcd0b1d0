import type { ToolCatalog } from '../contracts/catalog/catalog';
import { createContractProviderEndpoint } from '../contracts/provider/endpoint';
import { invokeDeclaredTool } from '../contracts/provider/resolution';
import { RetiredContractProviderEndpointError } from '../contracts/provider/retired-endpoint-error';
import type {
  ContractEndpointRequest,
  ContractProviderEndpoint,
  ContractResolution,
  GetVariable,
} from '../contracts/types';
import { BoundedMap } from '../util/bounded-map';
import type { ProviderBinding } from './provider-binding';

/** The caller chooses the names, also of tools that don't exist. */
const MAX_KEPT_CHECKS = 200;

/** An endpoint that runs only the tools the catalog allows, and retires with its provider. */
export async function guardedEndpoint(
  catalog: ToolCatalog,
  { contractId, version, context, notify }: ContractEndpointRequest,
  binding: ProviderBinding,
  getVariable?: GetVariable,
): Promise<ContractProviderEndpoint> {
  const { dataContext } = catalog;
  const resolution = await binding.resolver({ dataContext });
  const checksByToolName = new BoundedMap<string, () => Promise<void>>(MAX_KEPT_CHECKS);

  function assertLive(): void {
    if (!binding.isCurrent()) throw new RetiredContractProviderEndpointError(endpoint);
  }

  function assertRunnable(toolName: string): Promise<void> {
    assertLive(); // first, for a disposed catalog would answer in words of its own
    const assertUsable = checksByToolName.getOrMake(toolName, () =>
      catalog.usabilityCheckOf({ contractId, version, toolName }),
    );
    return assertUsable();
  }

  const guarded: ContractResolution = {
    ...resolution,
    ...(getVariable && { toolContext: { dataContextId: dataContext.dataContextId, getVariable } }),
    // Checked a second time: a row or the provider may have changed while the run was being admitted.
    async invokeTool(toolName, args) {
      await assertRunnable(toolName);
      assertLive();
      return invokeDeclaredTool(resolution, binding.getDefinition(), toolName, args);
    },
  };
  const provider = createContractProviderEndpoint(guarded, {
    context,
    notify: (notification) => notify({ ...notification, contractId }),
  });
  const endpoint: ContractProviderEndpoint = {
    async handleCall(call, callContext) {
      if (call.member === 'tool') await assertRunnable(call.name);
      assertLive();
      return provider.handleCall({ ...call, ...binding.implementation }, callContext);
    },
    dispose: () => provider.dispose(),
  };
  return endpoint;
}
