/*
 * Runs a tool from its catalog id: the input and caller are checked, the stored row is resolved to
 * a contract target, and a provider is selected whose endpoint handles the call. Cheap refusals
 * come before the first wait, and checks on the target come before a provider is chosen. Provider,
 * arguments and endpoint belong together and are worked out anew if the endpoint retires under the
 * call, which is retried once.
 */
import type { DataContext } from '../../context/data-context';
import type { IPackageLoader } from '../../context/types';
import { Tools } from '../../data/tools/tools';
import { toolCatalogContractId } from '../../system/ids';
import type { ToolCatalogTarget } from '../../system/tool-catalog-ids';
import { hasIdForm } from '../../util/ids';
import { isPlainObject } from '../../util/plain-object';
import { isRetirementOf } from '../provider/retired-endpoint-error';
import { checkToolArguments } from '../provider/tool-arguments';
import { resolveEndpointIn } from '../router/data-context';
import { isLocalOnlyContractId } from '../router/remote-authorization';
import type { ContractCallContext, ContractTool, GetVariable } from '../types';
import {
  asPublished,
  checkedTargetOf,
  hasImplementation,
  packageLoaderOf,
  whenServingTool,
} from './describe';
import type { InvokeToolInput } from './entry';
import { isQuarantined } from './rules';

export interface InvokeToolOptions {
  /** Admits a caller on another device, and bars the local-only contracts. */
  allowRemoteCaller?: boolean;
  resolveVariable?: GetVariable;
}

const INPUT_KEYS: readonly PropertyKey[] = [
  'toolId',
  'args',
  'providerPackageId',
  'fallbackToDefaultProvider',
] satisfies (keyof InvokeToolInput)[];

/** Runs a tool by its catalog id, through the provider that the registry selects. */
export async function invokeToolCatalogTool(
  dataContext: DataContext,
  input: InvokeToolInput,
  context: ContractCallContext,
  { allowRemoteCaller = false, resolveVariable }: InvokeToolOptions = {},
): Promise<unknown> {
  const loader = packageLoaderOf(dataContext);
  // Keys are checked first because this also proves that the input is a plain object, which the
  // value check then takes apart.
  assertInputKeys(input);
  assertCaller(dataContext, context, allowRemoteCaller);
  assertInputValues(input);
  await whenServingTool(loader, input.toolId);
  const target = await targetOf(dataContext, input.toolId);
  const { contractId, version, toolName } = target;
  if (allowRemoteCaller && isLocalOnlyContractId(contractId)) {
    throw new Error('Tool target is local-only');
  }
  await loader.contractRegistry.toolCatalog?.assertTargetUsable(target);

  // Makes two tries at most. A retry selects the provider again, since the registry may have
  // changed, and checks the arguments against the newly selected declaration.
  for (let isFirstTry = true; ; isFirstTry = false) {
    const { providerPackageId, tool } = selectProvider(loader, target, input);
    const args = [checkToolArguments(tool.inputFields, input.args, toolName)];
    const { dataContextId } = dataContext;
    const address = { contractId, version, providerPackageId, dataContextId };
    const request = { ...address, context, notify: async () => {} };
    const endpoint = await resolveEndpointIn(dataContext, request, resolveVariable);
    try {
      const run = { member: 'tool', operation: 'run', name: toolName, args } as const;
      // The await matters: without it the endpoint would be disposed of before the call settles,
      // and a rejection would get past the catch.
      return await endpoint.handleCall({ ...address, ...run }, context);
    } catch (error) {
      // Only a retirement of this very endpoint earns the second try; an error of the tool itself
      // is passed on, so the tool is not run twice for it.
      if (!isFirstTry || !isRetirementOf(endpoint, error)) throw error;
    } finally {
      endpoint.dispose();
    }
  }
}

/** An option that the caller relies on, such as a dry run, must not be dropped in silence. */
function assertInputKeys(input: unknown): void {
  if (!isPlainObject(input)) throw new Error('invokeTool requires a plain object');
  // Own keys include symbols and non-enumerable ones, which `Object.keys` would miss.
  const other = Reflect.ownKeys(input).find((key) => !INPUT_KEYS.includes(key));
  if (other !== undefined) throw new Error(`Unexpected invokeTool input key: ${String(other)}`);
}

function assertCaller(
  dataContext: DataContext,
  context: ContractCallContext,
  allowRemoteCaller: boolean,
): void {
  const { callerUserId, localUserId, callerDeviceId, callerPackageId } = context;
  if (context.dataContext !== dataContext || !(callerUserId || localUserId)) {
    throw new Error('Tool catalog requires an authenticated caller in the same data context');
  }
  // The local user must not stand in for a remote one, so a device without a user is refused even
  // where remote callers are admitted.
  if (callerDeviceId && !callerUserId) {
    throw new Error('Remote catalog invocation requires the caller user identity');
  }
  // A package is refused as caller whatever `allowRemoteCaller` says.
  if (callerPackageId || (callerDeviceId && !allowRemoteCaller)) {
    throw new Error('Tool catalog invocation requires a local user caller');
  }
}

function assertInputValues(input: InvokeToolInput): void {
  const { toolId, providerPackageId, fallbackToDefaultProvider = false } = input;
  // Leaves `args` alone; they can be checked only against the fields of the selected tool.
  const isValid =
    typeof toolId === 'string' &&
    (providerPackageId === undefined || hasIdForm(providerPackageId)) &&
    typeof fallbackToDefaultProvider === 'boolean';
  if (!isValid) throw new Error('Invalid invokeTool input');
}

async function targetOf(dataContext: DataContext, toolId: string): Promise<ToolCatalogTarget> {
  const stored = await Tools(dataContext).get(toolId);
  if (!stored) throw new Error(`Tool not found: ${toolId}`);
  const row = asPublished(dataContext, stored);
  const target = checkedTargetOf(row);
  // Tools of the catalog's own contract, such as `invokeTool`, cannot be run through it.
  if (isQuarantined(row) || !target || target.contractId === toolCatalogContractId) {
    throw new Error('Tool catalog target is quarantined, unresolved, or the catalog itself');
  }
  return target;
}

function selectProvider(
  loader: IPackageLoader,
  target: ToolCatalogTarget,
  { providerPackageId: preferred, fallbackToDefaultProvider }: InvokeToolInput,
): { providerPackageId: string; tool: ContractTool } {
  const { contractId, version, toolName } = target;
  // A preferred provider is passed as the only candidate, so without the fallback an unregistered
  // one ends in an error, not in another package's code.
  const selected = loader.contractRegistry.selectProvider({
    contractId,
    version,
    providerPackageIds: preferred ? [preferred] : [],
    fallbackToDefaultProvider,
  });
  if (!selected) {
    throw new Error(`Strict provider selection failed (no-provider) for ${contractId} v${version}`);
  }
  const { providerPackageId, definition } = selected;
  // Looks in the definition of the selected provider, which need not be the active one when the
  // caller named a preference.
  const tool = definition.tools.find(({ name }) => name === toolName);
  if (!tool) throw new Error(`Tool member-removed: ${toolName}`);
  if (!hasImplementation(loader, target, providerPackageId)) {
    throw new Error(`Tool no-implementation: ${providerPackageId}`);
  }
  return { providerPackageId, tool };
}
