/*
 * Joins a consumer to a provider session through an in-process transport pair, so that local use
 * takes the form of contract messages too. Tool calls go to the resolution's own `invokeTool` if
 * it has one, and otherwise to the declared tool.
 */
import { createContractProviderSession } from '../provider/endpoint';
import { invokeDeclaredTool } from '../provider/resolution';
import { inProcessTransportPair } from '../transports';
import type { ContractCallContext, ContractDefinition, ContractResolution } from '../types';
import {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
  type UntypedContract,
} from './consumer';

export interface LocalContractConsumerOptions {
  /** The caller, as the provider sees it. */
  context?: ContractCallContext;
  dataContextId?: string;
}

/** A consumer whose provider runs in this process, behind the same checks as any other. */
export function createLocalContractConsumer<Shape extends ContractShape = UntypedContract>(
  definition: ContractDefinition,
  resolution: ContractResolution,
  { context, dataContextId }: LocalContractConsumerOptions = {},
): ContractConsumer<Shape> {
  const [consumerSide, providerSide] = inProcessTransportPair();
  const invokeTool = (name: string, args: unknown[]) =>
    resolution.invokeTool
      ? resolution.invokeTool(name, args)
      : invokeDeclaredTool(resolution, definition, name, args);
  // Set up before the consumer, whose creation at once sends a subscribe for each declared
  // observable. `invokeTool` stands after the spread so that it replaces the resolution's own.
  createContractProviderSession({ ...resolution, invokeTool }, providerSide, { context });
  return createContractConsumer(definition, consumerSide, { dataContextId });
}
