import type { Socket } from 'socket.io-client';
import { z } from 'zod';
import { resultOr } from '../../sdk/util/errors';

// An ordinary listener pings every 25 seconds.
const MAX_PINGS_PER_MINUTE = 60;

const greetingSchema = z.object({
  sid: z.string(),
  upgrades: z.array(z.unknown()),
  pingInterval: z.number(),
  pingTimeout: z.number(),
});

/**
 * Hangs up on a listener that abuses the library: that throws at a greeting it cannot read, keeps
 * every event that comes before the answer to our joining, and answers any number of pings.
 */
export function vetListener(socket: Socket, namespace: string): void {
  const prefix = namespace === '/' ? '' : `${namespace},`;
  let isGreeted = false;
  let isJoined = false;
  let pingCount = 0;
  let minuteBeganAt = 0;

  function mayGreet(text: unknown): boolean {
    const isFirst = !isGreeted;
    isGreeted = true;
    return (
      isFirst &&
      greetingSchema.safeParse(resultOr(undefined, () => JSON.parse(String(text)))).success
    );
  }
  function mayPing(): boolean {
    const now = performance.now();
    if (now - minuteBeganAt > 60_000) [minuteBeganAt, pingCount] = [now, 0];
    return ++pingCount <= MAX_PINGS_PER_MINUTE;
  }
  function maySay(packet: unknown): boolean {
    if (isJoined) return true;
    const text = typeof packet === 'string' ? packet : '';
    isJoined = text.startsWith(`0${prefix}{`);
    return isJoined || text.startsWith(`4${prefix}`);
  }

  socket.io.engine.on('packet', (packet) => {
    const { type, data } = packet;
    if (type === 'error') return; // the library closes at it, and has only one such object
    if (type === 'open' && mayGreet(data)) return;
    if (type === 'ping' && mayPing()) return;
    if (type === 'message' && maySay(data)) return;
    packet.type = 'noop'; // the library acts on it after us
    hangUp(socket);
  });
}

/** Ends the socket at once: a listener that is left in good order can go on sending for half a minute. */
export function hangUp({ io: { engine } }: Socket): void {
  Object(engine.transport).ws?.terminate(); // private by its types
}
