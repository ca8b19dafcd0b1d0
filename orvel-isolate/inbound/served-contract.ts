/*
 * Builds what a package build offers for a requested contract version, and keeps it for later
 * calls. The requested version and the contract implementing it may differ: subscriptions and
 * declared tool inputs follow the requested one, handlers the implementing one. `call` sends
 * observables to `accessObservable` and everything else through the common dispatch, which works
 * on the resolution made here.
 */
import { keyOfContract } from '../../sdk/contracts/contract-key';
import {
  type ContractProvider,
  createContractProvider,
} from '../../sdk/contracts/provider/provider';
import { assertSameContract } from '../../sdk/contracts/provider/resolution';
import { checkToolArguments } from '../../sdk/contracts/provider/tool-arguments';
import type {
  ContractResolution,
  ContractToolEntry,
  ContractVersion,
  ToolRunContext,
} from '../../sdk/contracts/types';
import type {
  IsolatedProvidedContract,
  IsolatedToolDeclaration,
} from '../../sdk/package-runtime/artifact/types';
import { ISOLATED_CONTRACT_TABLE_OPERATIONS } from '../../sdk/package-runtime/gateways/types';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { toolHandlerName } from '../../worker/handler-names';
import type { PackageBuild } from '../build';
import { tableGatewayOf } from '../services';
import { assertMaySign } from '../signed-writes';
import type { FeedAddress } from './feeds';
import { accessObservable } from './observables';

/** One contract version as one build answers it. */
export interface ServedContract {
  readonly resolution: ContractResolution;
  /** Answers everything but subscriptions. */
  readonly call: (...args: Required<Parameters<ContractProvider>>) => Promise<unknown>;
}

/** How many contract versions are kept for each build: a package can declare any number, and callers choose. */
const MAX_KEPT_CONTRACTS = 100;
/**
 * Weak keys let the kept contracts go together with their build.
 */
const servedByKeyByBuild = new WeakMap<PackageBuild, BoundedMap<string, ServedContract>>();

export function serveContract(
  build: PackageBuild,
  requested: ContractVersion,
): ServedContract | undefined {
  // The key is the requested version, so two versions with one implementation get an entry each;
  // their declared tools can differ.
  const key = keyOfContract(requested);
  const servedByKey = servedByKeyByBuild.get(build) ?? new BoundedMap(MAX_KEPT_CONTRACTS);
  servedByKeyByBuild.set(build, servedByKey);
  const kept = servedByKey.get(key);
  if (kept) return kept;
  const contract = build.implementationOf(requested);
  // A miss is not kept, so the next request asks the build again.
  if (!contract) return undefined;

  const resolution = createResolution(build, contract, requested);
  const dispatch = createContractProvider(resolution);
  const served: ServedContract = {
    resolution,
    call(call, context) {
      if (call.member === 'table') {
        assertMaySign(build, { ...call, tableName: call.name }, context.callerUserId);
      }
      if (call.member !== 'observable') return dispatch(call, context);
      // Observables do not pass through `dispatch`, so the call is matched with this contract
      // here.
      assertSameContract(resolution, call);
      return accessObservable(build, contract, call, context);
    },
  };
  servedByKey.set(key, served);
  return served;
}

function createResolution(
  build: PackageBuild,
  contract: IsolatedProvidedContract,
  { contractId, version }: ContractVersion,
): ContractResolution {
  const { packageId } = build.manifest;
  // Subscribes at the slot's feeds, not at the build, so the subscription carries on when another
  // build takes over. Both names of the handle lead to the same function, which lowers the
  // subscriber count and is to be called once.
  const feedOf = (member: FeedAddress['member'], name: string) => ({
    subscribe(handler: (value: unknown) => void) {
      const end = build.slot.feeds.subscribe({ contractId, version, member, name }, handler);
      return { unsubscribe: end, dispose: end };
    },
  });
  // Makes pairs of operation and function for `Object.fromEntries`; the arguments reach the
  // gateway as one array.
  const tableMethodsOf = (tableName: string) =>
    ISOLATED_CONTRACT_TABLE_OPERATIONS.map((operation) => [
      operation,
      (...args: unknown[]) =>
        tableGatewayOf(build.services).call({ packageId, tableName }, operation, args),
    ]);
  const tools = byName(contract.tools, (tool) =>
    toolEntry(build, contract, { contractId, version }, tool),
  );
  // Each observable is a function with `subscribe` attached. The function only looks at what the
  // build has published, without waiting or asking the variable gateway, so `call` reads through
  // `accessObservable` instead.
  return {
    contractId,
    version,
    forwardCallContext: true,
    tools,
    invokeTool: (name, args) => tools[name]?.toolFn(...args),
    tables: byName(contract.tables, ({ name }) => ({
      ...Object.fromEntries(tableMethodsOf(name)),
      dataChanged: feedOf('table', name),
    })),
    observables: byName(contract.observables, (observable) =>
      Object.assign(
        () => build.publishedValues.get(observable),
        feedOf('observable', observable.name),
      ),
    ),
    events: byName(contract.events, ({ name }) => feedOf('event', name)),
  };
}

function toolEntry(
  build: PackageBuild,
  contract: IsolatedProvidedContract,
  { contractId, version }: ContractVersion,
  tool: IsolatedToolDeclaration,
): ContractToolEntry {
  const { name, suggestedAccessLevel: accessLevel, authorityPropagation, timeoutMs } = tool;
  const { packageId } = build.manifest;
  const { registry } = build.services.options;
  // Named by the implementing contract: if version 2 implements the requested version 1, the
  // handler of version 2 runs.
  const handlerName = toolHandlerName(contract.contractId, contract.version, name);
  const label = `Tool '${name}'`;
  // The tool as the requested version declares it: an older one may lack it, and none declares a private tool.
  const declared = registry
    .getProviderDefinition(contractId, version, packageId)
    ?.tools.find((each) => each.name === name);
  // Looked up once, when the entry is made, but the check it gives runs at every call. An
  // undeclared tool has none.
  const assertUsable =
    declared && registry.toolCatalog?.usabilityCheckOf({ contractId, version, toolName: name });
  // The input is held to the fields of the version the caller knows, even where the implementing
  // tool has others. A private tool is held to its own.
  const { inputFields } = declared ?? tool;

  async function toolFn(input: unknown, run: ToolRunContext): Promise<unknown> {
    // A tool that the requested version does not declare can be called by its own package alone.
    if (!declared && run.callerPackageId !== packageId) {
      throw new Error(`Contract ${contractId} does not declare tool '${name}'`);
    }
    await assertUsable?.();
    // With no declared fields, the input goes to the handler as it came.
    if (inputFields.length > 0) checkToolArguments(inputFields, input, name);
    const { actorUserId: callerUserId, authority } = run;
    const caller = { callerUserId, authority };
    return build.invoke(handlerName, input, { label, caller, timeoutMs });
  }
  return { tool: { name, accessLevel, authorityPropagation }, toolFn };
}

/**
 * Of two members with the same name, the later one wins; an empty list gives an empty record.
 */
function byName<Member extends { name: string }, Value>(
  members: readonly Member[],
  toValue: (member: Member) => Value,
): Record<string, Value> {
  return Object.fromEntries(members.map((member) => [member.name, toValue(member)]));
}
