/*
 * Fetches the current connections from the network diagnostics tools and prints them as a list,
 * once `assertThisDevice` has let the session through.
 */
import type { Command } from 'commander';
import type { NetworkDiagnosticsContract } from '../../sdk/contracts/system/network-shape';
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
  const { getConnections } = session.tools<NetworkDiagnosticsContract['tools']>(
    networkDiagnosticsContractId,
  );
  const { connections } = await getConnections();
  printList(
    session,
    connections,
    {
      DEVICE: ({ deviceId }) => deviceId,
      NAME: ({ deviceName }) => deviceName,
      // Your own id gives `<id> (you)`, even if the connection carries a name for you; another
      // user's gives `<id> (<name>)`. Without a name the id stands alone, with no empty brackets
      // after it.
      USER: ({ userId, userName }) => {
        const name = userId === session.userId ? 'you' : userName;
        return name ? `${userId} (${name})` : userId;
      },
      ADDRESS: ({ connectionAddress }) => connectionAddress ?? 'it dialled this device',
    },
    'No device is connected.',
  );
}
