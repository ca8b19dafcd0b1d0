/*
 * Hands each socket that connects for pairing to one shared signaller, under a deadline. A socket
 * that has neither been seated nor left within 30 seconds is hung up.
 */
import {
  DEVICE_PAIRING_SIGNALING_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_PATH,
} from '../../sdk/pairing/constants';
import { PairingSignaller } from '../../sdk/pairing/signaller';
import { servePairingSocket } from '../../sdk/pairing/signaller-socket';
import type { Service } from '../service';
import { hangUp } from '../sockets';
import { iceServersOf } from './ice-servers';

const TIME_TO_FIND_A_ROOM_MS = 30_000;

/** Rooms in which a new device and a signed-in one find each other. Nobody signs in for it. */
export function servePairing({ sockets, settings }: Service): void {
  // A function and not a list, because TURN credentials expire and have to be made when they are
  // asked for.
  const signaller = new PairingSignaller(() => iceServersOf(settings));
  sockets
    .namespace(DEVICE_PAIRING_SIGNALING_NAMESPACE, DEVICE_PAIRING_SIGNALING_PATH)
    .on('connection', (socket) => {
      // Unref keeps a waiting timer from holding the process open.
      const timer = setTimeout(() => hangUp(socket), TIME_TO_FIND_A_ROOM_MS).unref();
      const stopTimer = () => clearTimeout(timer);
      socket.once('disconnect', stopTimer);
      const address = sockets.addressOf(socket);
      servePairingSocket(signaller, socket, { address, mayCreateRoom: true, onSeated: stopTimer });
    });
}
