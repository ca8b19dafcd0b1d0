import type { ContractShape } from '../../sdk/contracts/consumer/consumer';
import {
  type HostContractConsumer,
  hostContractConsumer,
} from '../../sdk/contracts/host-client/host-consumer';
import type { ContractDefinition } from '../../sdk/contracts/types';

/** One consumer of a contract for each of the user's stores, made when it is first asked for. */
export function consumerPerStore<Shape extends ContractShape>(
  getDefinition: () => ContractDefinition,
): (dataContextId: string) => HostContractConsumer<Shape> {
  const consumersByStoreId = new Map<string, HostContractConsumer<Shape>>();
  return (storeId) => {
    const consumer =
      consumersByStoreId.get(storeId) ??
      hostContractConsumer<Shape>(getDefinition(), { dataContextId: () => storeId });
    consumersByStoreId.set(storeId, consumer);
    return consumer;
  };
}
