import { isObject } from '../../sdk/util/serial-json';
import { type CallSocket, sendCall } from '../../shared/socket-calls';

/** Calls every client and takes the first answer; false when there is nobody left to give one. */
export async function broadcastCall(
  sockets: Iterable<CallSocket>,
  name: string,
  args: unknown[],
): Promise<unknown> {
  const calls = [...sockets].map((socket) =>
    sendCall(socket, name, args).catch((error) => {
      // A client that is still there was not lost: the call itself could not be sent or read.
      if (socket.connected) return { error };
      throw error;
    }),
  );
  const answer = await Promise.any(calls).catch(() => false);
  if (isObject(answer) && answer.error) throw answer.error;
  return answer;
}
