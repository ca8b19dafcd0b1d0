import {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
} from '../../sdk/contracts/consumer/consumer';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { connectionManagerPromise } from './managers';

/**
 * Makes one call on a connected device, which checks the input and decides whether we may. Without
 * `dataContextId` it runs in the personal store of that device's user.
 */
export async function callOnDevice<Shape extends ContractShape, Answer>(
  { deviceId, dataContextId }: { deviceId: string; dataContextId?: string },
  definition: ContractDefinition,
  call: (consumer: ContractConsumer<Shape>) => Promise<Answer>,
): Promise<Answer> {
  const connection = (await connectionManagerPromise).getDeviceConnection(deviceId);
  if (!connection?.verified) throw new Error(`Device is not directly connected: ${deviceId}`);
  const transport = connectionContractTransport(connection);
  const consumer = createContractConsumer<Shape>(definition, transport, { dataContextId });
  try {
    return await call(consumer);
  } finally {
    consumer.dispose();
  }
}
