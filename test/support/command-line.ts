/*
 * Connects to a running host with the port and token from a file in its home folder. One socket
 * serves both the identity contract and the plain calls of `call`, so both end with it.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { io } from 'socket.io-client';
import { createContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { getIdentityContractDefinition } from '../../sdk/contracts/system/identity';
import type { IdentityContract } from '../../sdk/contracts/system/identity-shape';
import type { RpcServerCalls } from '../../sdk/events/rpc';
import { isErrorAnswer, sendCall } from '../../shared/socket-calls';
import { socketIoContractTransport } from '../../shared/socket-contract-transport';
import { eventually } from './eventually';

export function cliAuthPath(home: string): string {
  return join(home, 'orvel', 'cli', 'cli-auth.json');
}

export function readCliAuth(home: string): {
  port: number;
  token: string;
  dbAccessEnabled: boolean;
} {
  return JSON.parse(readFileSync(cliAuthPath(home), 'utf8'));
}

/** Reaches a host as the command-line tool does: by its authorisation file alone. Ends with it. */
export async function openCommandLine(home: string) {
  // Each try reads the file anew, so a host that has yet to write it, or to listen, is simply
  // tried again.
  const socket = await eventually(() => connect(home));
  const transport = socketIoContractTransport(socket);
  const identity = createContractConsumer<IdentityContract>(
    getIdentityContractDefinition(),
    transport,
  );
  await identity.loadingPromise;
  return {
    identity: identity.tools,
    pairingState: identity.observables.state,
    transport,
    async call<Answer = unknown>(name: keyof RpcServerCalls, ...args: unknown[]): Promise<Answer> {
      const answer = await sendCall(socket, name, args);
      // A failed call arrives as an ordinary answer, and becomes an exception here.
      if (isErrorAnswer(answer)) throw new Error(answer.error);
      return answer as Answer;
    },
  };
}

async function connect(home: string) {
  const { port, token } = readCliAuth(home);
  // `forceNew` keeps sockets to the same host from sharing a connection. Without reconnection, a
  // refused try rejects and leaves the next to `eventually`.
  const options = { transports: ['websocket'], forceNew: true, reconnection: false };
  const socket = io(`ws://127.0.0.1:${port}`, { ...options, auth: { token } });
  await new Promise<void>((resolve, reject) => {
    // Once connected, a later disconnect still calls `reject`, which no longer has an effect.
    socket.once('connect', resolve).once('connect_error', reject).once('disconnect', reject);
  });
  return socket;
}
