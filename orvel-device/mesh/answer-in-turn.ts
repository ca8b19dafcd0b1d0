import type { Connection } from '../../sdk/device-links/connection';
import { KeyedQueue } from '../../sdk/util/keyed-queue';

/**
 * Answers a call whose answers are large, one after another: the next is made only when those before it have left, or
 * a device that asks without reading would have us hold them all. Each call has a line of its own, since answering one
 * may take another to the same device.
 */
export function answerInTurn(
  connection: Connection,
  name: string,
  answer: (request: unknown) => Promise<unknown>,
): void {
  const line = new KeyedQueue();
  connection.on(name, (request) =>
    line.run(name, async () => {
      await connection.socket.whenSent();
      await connection.socket.turn();
      return connection.socket.connected ? answer(request) : undefined;
    }),
  );
}
