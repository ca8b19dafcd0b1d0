import type { Command } from 'commander';
import type { ConnectedDevice } from '../../sdk/events/rpc';
import { addCommand, withSession } from '../command';
import { printList } from '../output';
import type { Session } from '../session';

export function addDevicesCommand(program: Command): void {
  const description = 'list the connected devices, with the ids that --device takes';
  addCommand(program, 'devices', description, 'orvel devices').action(withSession(devices));
}

async function devices(session: Session): Promise<void> {
  session.assertThisDevice();
  printList(
    session,
    await session.host.call<ConnectedDevice[]>('listConnectedDevices'),
    {
      DEVICE: ({ deviceId }) => deviceId,
      USER: ({ userId }) => (userId === session.userId ? `${userId} (you)` : userId),
      ADDRESS: ({ connectionAddress }) => connectionAddress,
    },
    'No device is connected.',
  );
}
