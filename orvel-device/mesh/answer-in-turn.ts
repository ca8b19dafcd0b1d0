import type { Connection } from '../../sdk/device-links/connection';

/**
 * Answers a call whose answers are large, one after another: the next is made only when the one before it has left, or
 * a device that asks without reading would have us hold them all. Each call has a line of its own: answering one may
 * take another to the same device, and short answers need not wait for a file.
 */
export function answerInTurn(
  connection: Connection,
  name: string,
  answer: (request: unknown) => Promise<unknown>,
): void {
  connection.onInTurn(name, async (request) => {
    await connection.socket.turn();
    return connection.socket.connected ? answer(request) : undefined;
  });
}
