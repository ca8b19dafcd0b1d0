import {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
  type UntypedContract,
} from '../consumer/consumer';
import { createContractConsumerMembers } from '../consumer/members';
import { strictCallToAnotherDevice } from '../provider/dispatch-authority';
import type { ContractDefinition, ContractVersion, IContractTransport } from '../types';
import type { DataContextIdSupplier } from './host-contract-link';
import {
  getHostContractTransport,
  HOST_TRANSPORT_TIMEOUT_MS,
  subscribeHostContractTransport,
  waitForHostContractTransport,
} from './host-transport';

export interface HostContractConsumer<Shape extends ContractShape = UntypedContract> {
  /** The consumer over the current transport. Ask again for each use: a reconnect replaces it. */
  get(): Promise<ContractConsumer<Shape>>;
  dispose(): void;
}

export interface HostContractConsumerOptions {
  timeoutMs?: number;
  dataContextId?: DataContextIdSupplier;
}

/** The consumer for one transport, from the start of its build to the next change. */
interface Build<Shape extends ContractShape> {
  transport: IContractTransport;
  consumer?: ContractConsumer<Shape>;
  loaded?: Promise<void>;
}

/** A consumer of the host's contract that is built anew whenever the transport changes. */
export function hostContractConsumer<Shape extends ContractShape = UntypedContract>(
  definition: ContractDefinition,
  { timeoutMs = HOST_TRANSPORT_TIMEOUT_MS, dataContextId }: HostContractConsumerOptions = {},
): HostContractConsumer<Shape> {
  const disposal = new AbortController();
  let current: Build<Shape> | undefined;
  const stopWatching = subscribeHostContractTransport(
    (transport) => {
      if (current?.transport !== transport) discard();
    },
    { emitCurrent: false },
  );

  async function get(): Promise<ContractConsumer<Shape>> {
    const { signal } = disposal;
    for (;;) {
      const transport = await waitForHostContractTransport({ timeoutMs, signal });
      signal.throwIfAborted();
      if (transport !== getHostContractTransport()) continue;

      current ??= { transport };
      const build = current;
      build.loaded ??= load(build);
      await build.loaded;
      if (build === current && build.consumer) return build.consumer;
    }
  }

  async function load(build: Build<Shape>): Promise<void> {
    try {
      const options = { dataContextId: await dataContextId?.() };
      if (build !== current) return;
      build.consumer = createContractConsumer<Shape>(definition, build.transport, options);
      await build.consumer.loadingPromise;
    } catch (error) {
      if (build === current) discard();
      throw error;
    }
  }

  function discard(): void {
    current?.consumer?.dispose();
    current = undefined;
  }

  function dispose(): void {
    const { contractId, version } = definition;
    disposal.abort(new Error(`Host contract consumer ${contractId} v${version} is disposed`));
    stopWatching();
    discard();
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
  if (target.targetDeviceId) throw strictCallToAnotherDevice();
  const transport = await waitForHostContractTransport({ timeoutMs: HOST_TRANSPORT_TIMEOUT_MS });
  const members = createContractConsumerMembers(
    target.contractId,
    target.version,
    transport,
    target,
  );
  try {
    return await members.tool(target.toolName)(input);
  } finally {
    members.dispose();
  }
}
