import {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
} from '../../sdk/contracts/consumer/consumer';
import { transportToReader } from '../../sdk/contracts/router/remote-answerer';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { connectionManagerPromise } from './managers';

/**
 * Makes one call on a connected device, which checks the input and decides whether we may. If it is about a
 * store of ours, the device's user must be able to read that. Without `dataContextId` it runs in their personal store.
 */
export async function callOnDevice<Shape extends ContractShape, Answer>(
  { deviceId, dataContextId }: { deviceId: string; dataContextId?: string },
  definition: ContractDefinition,
  call: (consumer: ContractConsumer<Shape>) => Promise<Answer>,
): Promise<Answer> {
  const connectionManager = await connectionManagerPromise;
  const connection = (await connectionManager.findLinkIn(dataContextId, deviceId))?.connection;
  if (!connection?.verified) throw new Error(`Device is not directly connected: ${deviceId}`);
  const { userContext } = connectionManager;
  const direct = connectionContractTransport(connection);
  // Somebody who trusts us as themselves lets us into stores that we don't have, of which we know no readers.
  const isOurs =
    dataContextId !== undefined &&
    [userContext.userId, ...userContext.groupIds()].includes(dataContextId);
  const answerer = { userContext, remoteIdentity: connection.remoteDeviceInfo };
  const transport = isOurs ? transportToReader(direct, dataContextId, answerer) : direct;
  const consumer = createContractConsumer<Shape>(definition, transport, { dataContextId });
  try {
    return await call(consumer);
  } finally {
    consumer.dispose();
  }
}
