import type { Socket } from 'socket.io';
import { newToken } from '../../sdk/crypto/keys';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { RELAY_NAMESPACE, RELAY_TICKET_CALL } from '../../sdk/services/calls';
import { Refusal } from '../../sdk/util/errors';
import type { Service } from '../service';
import { hangUp } from '../sockets';
import { Tally } from '../tally';

/** Two joined devices, from the ticket's issue until the first of its two sockets has gone. */
interface Relay {
  readonly sockets: Socket[];
  /** Called when both ends have come, and the ticket is used up. */
  begin(): void;
  end(): void;
}

const TICKET_LIFETIME_MS = 30_000;
const MAX_UNREAD_BYTES = 16 * 1024 * 1024;
const PAUSE_ABOVE_BYTES = 2 * 1024 * 1024;
const RESUME_BELOW_BYTES = 1024 * 1024;
// The socket says "drain" only after a write that filled it, so we also look.
const RESUME_POLL_MS = 50;

/** Joins two devices that cannot dial each other: each opens a socket with a ticket, and we pipe their frames. */
export function serveRelay({ links, sockets, settings }: Service): void {
  const relaysByTicket = new Map<string, Relay>();
  const allRelays = new Tally(settings.maxRelays);
  const relaysByAddress = new Tally(Math.ceil(settings.maxSocketsPerAddress / 2));

  links.answer(RELAY_TICKET_CALL, (to, caller) => {
    if (!links.find(to)) return undefined;
    const releases = [allRelays.take('all'), relaysByAddress.take(caller.address)];
    const ticket = newToken(18);
    const expiry = setTimeout(() => relay.end(), TICKET_LIFETIME_MS).unref();
    const relay: Relay = {
      sockets: [],
      begin() {
        clearTimeout(expiry);
        relaysByTicket.delete(ticket);
      },
      end() {
        relay.begin();
        for (const release of releases) release?.();
        for (const socket of relay.sockets.splice(0)) hangUp(socket);
      },
    };
    relaysByTicket.set(ticket, relay);
    if (!releases.includes(undefined)) return ticket;
    relay.end();
    throw new Refusal('The relay is full');
  });

  const relayOf = (socket: Socket) => relaysByTicket.get(socket.handshake.auth.ticket);
  sockets
    .namespace(RELAY_NAMESPACE)
    .use((socket, next) => next(relayOf(socket) ? undefined : new Error('Unknown relay ticket')))
    .on('connection', (socket) => {
      const relay = relayOf(socket); // again: a third socket may have passed in the same moment
      if (relay) join(socket, relay);
      else hangUp(socket);
    });
}

function join(socket: Socket, relay: Relay): void {
  const [first] = relay.sockets;
  relay.sockets.push(socket);
  socket.once('disconnect', relay.end);
  // The answering side comes first, and has nothing to say until it is spoken to.
  if (!first) return void socket.onAny(relay.end);
  first.offAny();
  relay.begin();
  pipe(first, socket, relay);
  pipe(socket, first, relay);
}

/** Passes frames on. While the receiver is behind, nothing is read, and TCP holds the sender back. */
function pipe(sender: Socket, receiver: Socket, relay: Relay): void {
  const output = wrapSocketIOAsBinaryPeer(receiver);
  const unreadBytes = () => output.getBufferedAmount?.() ?? 0;
  const input = sender.request.socket;
  let poll: NodeJS.Timeout | undefined;

  const resume = () => {
    clearInterval(poll);
    poll = undefined;
    input.resume();
  };
  const resumeIfRoom = () => {
    if (poll && unreadBytes() < RESUME_BELOW_BYTES) resume();
  };
  receiver.request.socket.on('drain', resumeIfRoom);
  // The socket drains within the turn if all is written at once, while the unread bytes are still an estimate.
  output.on('drain', resumeIfRoom);
  output.on('close', resume);

  wrapSocketIOAsBinaryPeer(sender).on('data', (frame) => {
    output.send(frame);
    if (unreadBytes() > MAX_UNREAD_BYTES) return relay.end();
    if (unreadBytes() <= PAUSE_ABOVE_BYTES) return;
    input.pause();
    poll ??= setInterval(resumeIfRoom, RESUME_POLL_MS);
  });
}
