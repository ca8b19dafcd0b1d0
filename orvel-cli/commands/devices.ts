import type { Command } from 'commander';
import type { NetworkDiagnosticsContract } from '../../sdk/contracts/system/network-shape';
import type { ConnectedDevice } from '../../sdk/events/rpc';
import { networkDiagnosticsContractId } from '../../sdk/system/ids';
import { addCommand, withSession } from '../command';
import { printList } from '../output';
import type { Session } from '../session';

export function addDevicesCommand(program: Command): void {
  const description = 'list the connected devices, with the ids that --device takes';
  addCommand(program, 'devices', description, 'orvel devices').action(withSession(devices));
}

async function devices(session: Session): Promise<void> {
  session.assertThisDevice();
  const connected = await session.host.call<ConnectedDevice[]>('listConnectedDevices');
  const { getConnections } = session.tools<NetworkDiagnosticsContract['tools']>(
    networkDiagnosticsContractId,
  );
  const { connections } = await getConnections();
  const namesOf = (id: string) => connections.find(({ deviceId }) => deviceId === id);
  printList(
    session,
    connected,
    {
      DEVICE: ({ deviceId }) => deviceId,
      NAME: ({ deviceId }) => namesOf(deviceId)?.deviceName,
      USER: ({ deviceId, userId }) => {
        const name = userId === session.userId ? 'you' : namesOf(deviceId)?.userName;
        return name ? `${userId} (${name})` : userId;
      },
      ADDRESS: ({ connectionAddress }) => connectionAddress,
    },
    'No device is connected.',
  );
}
