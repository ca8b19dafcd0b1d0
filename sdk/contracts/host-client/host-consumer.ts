/*
 * Reaches the host's contracts in two ways. `hostContractConsumer` keeps a link and hands out a
 * consumer for the current connection, made once per connection and loaded before it is returned.
 * `invokeHostTool` sets up members for a single call and disposes them afterwards.
 */
import {
  type ContractConsumer,
  type ContractShape,
  membersToConsumer,
  type UntypedContract,
} from '../consumer/consumer';
import { type ContractConsumerMembers, createContractConsumerMembers } from '../consumer/members';
import { strictCallToAnotherDevice } from '../provider/dispatch-authority';
import type { ContractDefinition, ContractVersion } from '../types';
import { type DataContextIdSupplier, HostContractLink } from './host-contract-link';
import { HOST_TRANSPORT_TIMEOUT_MS, waitForHostContractTransport } from './host-transport';

export interface HostContractConsumer<Shape extends ContractShape = UntypedContract> {
  /** The consumer over the current transport. Ask again for each use: a reconnect replaces it. */
  get(): Promise<ContractConsumer<Shape>>;
  dispose(): void;
}

export interface HostContractConsumerOptions {
  timeoutMs?: number;
  dataContextId?: DataContextIdSupplier;
}

/** A plain consumer of the host's contract for each connection. `hostContract` outlives them all. */
export function hostContractConsumer<Shape extends ContractShape = UntypedContract>(
  definition: ContractDefinition,
  { timeoutMs, dataContextId = () => undefined }: HostContractConsumerOptions = {},
): HostContractConsumer<Shape> {
  // A supplier is passed in any case, by default one that answers undefined, so the link does not
  // fall back to its own choice of store.
  const link = new HostContractLink(definition, { timeoutMs, dataContextId });
  const consumersByMembers = new WeakMap<ContractConsumerMembers, ContractConsumer<Shape>>();

  async function get(): Promise<ContractConsumer<Shape>> {
    for (;;) {
      const { members, signal } = await link.connectInTime();
      // The connection may end between the settling of its promise and this line; the loop then
      // asks for the next one.
      if (signal.aborted) continue;
      const consumer =
        consumersByMembers.get(members) ?? membersToConsumer<Shape>(definition, members);
      // No await lies between the lookup and this entry, so concurrent `get` calls share one
      // consumer.
      consumersByMembers.set(members, consumer);
      await consumer.loadingPromise;
      // Checked again, since the connection can end during the load and `loadingPromise` settles
      // even then.
      if (!signal.aborted) return consumer;
    }
  }

  function dispose(): void {
    const { contractId, version } = definition;
    // A `get` after this rejects with the same error.
    link.dispose(new Error(`Host contract consumer ${contractId} v${version} is disposed`));
  }

  return { get, dispose };
}

export interface HostToolTarget extends ContractVersion {
  toolName: string;
  providerPackageId?: string;
  dataContextId?: string;
  targetDeviceId?: string;
}

/** One run of a tool in the host, which checks the argument and admits the run. */
export async function invokeHostTool(target: HostToolTarget, input?: unknown): Promise<unknown> {
  // Refused before any wait for the host.
  if (target.targetDeviceId) throw strictCallToAnotherDevice();
  const transport = await waitForHostContractTransport({ timeoutMs: HOST_TRANSPORT_TIMEOUT_MS });
  const members = createContractConsumerMembers(
    target.contractId,
    target.version,
    transport,
    target,
  );
  try {
    // Awaited here so that `finally` disposes the members after the reply, not right after
    // sending.
    return await members.tool(target.toolName)(input);
  } finally {
    members.dispose();
  }
}
