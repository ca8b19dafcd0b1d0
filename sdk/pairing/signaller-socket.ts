import { onNextTurn } from '../util/timers';
import type { PairingSignaller, SignallerVisitor } from './signaller';

/** The server's end of a Socket.IO link. */
export interface SignallerSocket {
  onAny(listener: (event: string, ...args: unknown[]) => void): unknown;
  on(event: 'disconnect', listener: () => void): unknown;
  emit(event: string, ...args: unknown[]): unknown;
  disconnect(closeConnection: boolean): unknown;
  readonly conn: { close(): unknown };
}

// A ceremony makes at most 71. Answers to more would pile up for a peer that does not read them.
const MAX_REQUESTS = 128;

/** Answers one socket's requests until it leaves or its room is gone. */
export function servePairingSocket(
  signaller: PairingSignaller,
  socket: SignallerSocket,
  terms: Pick<SignallerVisitor, 'address' | 'mayCreateRoom' | 'onSeated'>,
): void {
  const hangUp = () => void socket.disconnect(true);
  const visitor: SignallerVisitor = {
    ...terms,
    emit: (...event) => socket.emit(...event),
    onDismissed: () => onNextTurn(hangUp), // the answer to "delete-room" leaves first
  };
  let requestCount = 0;
  socket.onAny((event, ...args) => {
    if (++requestCount > MAX_REQUESTS) return hangUp();
    const reply = args.at(-1);
    const answer = signaller.answer(visitor, event, args[0]);
    if (typeof reply === 'function') reply(answer);
  });
  socket.on('disconnect', () => {
    signaller.leave(visitor);
    socket.conn.close(); // a peer can leave the namespace and keep the connection under it
  });
}
