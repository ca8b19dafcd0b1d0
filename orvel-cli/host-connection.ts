import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { get } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { io, type Socket } from 'socket.io-client';
import type { IContractTransport } from '../sdk/contracts/types';
import type { RpcServerCalls } from '../sdk/events/rpc';
import { newid } from '../sdk/util/ids';
import { isPlainObject } from '../sdk/util/plain-object';
import { CLI_AUTH_PATH, CLI_CONFIG_PATH } from '../shared/cli-files';
import { HOST_PROOF_PATH, hostProof } from '../shared/host-proof';
import { LOOPBACK_ADDRESS, WEBSOCKET_LIMITS } from '../shared/loopback-wire';
import { TAKES_ATTACHMENTS } from '../shared/socket-attachments';
import { answerCalls, isErrorAnswer, sendCall } from '../shared/socket-calls';
import { socketIoContractTransport } from '../shared/socket-contract-transport';

const CONNECT_TIMEOUT_MS = 10_000;
const MAX_PROOF_LENGTH = 100;

/** One socket to the running application. It never reconnects: a command is run at most once. */
export class HostConnection {
  /** Fails when the application goes away. */
  readonly lost: Promise<never>;
  readonly transport: IContractTransport;
  readonly #socket: Socket;

  static async open(): Promise<HostConnection> {
    const { port, token } = readHomeFile(CLI_AUTH_PATH);
    if (typeof port !== 'number' || typeof token !== 'string') throw notRunning();
    await assertKnowsToken(port, token);
    const socket = io(`ws://${LOOPBACK_ADDRESS}:${port}`, {
      ...WEBSOCKET_LIMITS,
      transports: ['websocket'],
      reconnection: false,
      timeout: CONNECT_TIMEOUT_MS,
      auth: { token, ...TAKES_ATTACHMENTS },
    });
    const connection = new HostConnection(socket);
    const admitted = new Promise<void>((resolve, reject) => {
      socket.once('connect', resolve).once('connect_error', ({ message }) => {
        socket.disconnect();
        reject(message === 'timeout' ? silent(port) : notRunning());
      });
    });
    await Promise.race([admitted, connection.lost]); // a host that is quitting may let nobody in any more
    return connection;
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    // The host sends its events to every client, and holds the next back until one has answered.
    answerCalls(socket, 'emitEvent', () => true);
    this.lost = new Promise((_, reject) =>
      socket.once('disconnect', () => reject(connectionLost())),
    );
    this.lost.catch(() => {}); // most commands end before it matters
    const { on } = socketIoContractTransport(socket);
    this.transport = { on, emit: (channel, ...args) => this.#send(channel, args) };
  }

  /** The type of the answer is the caller's to name: the table leaves most of them open. */
  call<Answer, Name extends keyof RpcServerCalls = keyof RpcServerCalls>(
    name: Name,
    ...args: Parameters<RpcServerCalls[Name]>
  ): Promise<Answer> {
    return this.#send(name, args);
  }

  dispose(): void {
    this.#socket.disconnect();
  }

  async #send<Answer>(name: string, args: unknown[]): Promise<Answer> {
    const answer = await sendCall(this.#socket, name, args).catch((error) => {
      throw this.#socket.connected ? error : connectionLost();
    });
    if (isErrorAnswer(answer)) throw new Error(answer.error);
    return answer as Answer;
  }
}

/** Throws unless the program at the port knows the token: our host may have been killed, and the port reused. */
async function assertKnowsToken(port: number, token: string): Promise<void> {
  const challenge = newid();
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const proof = await fetchProof(port, challenge, signal).catch(() => {
    throw signal.aborted ? silent(port) : notRunning();
  });
  if (proof === hostProof(token, challenge)) return;
  throw new Error(
    `What answers on port ${port} does not know the token in ~/${CLI_AUTH_PATH}, so it is not your Orvel. Start the application anew and try again.`,
  );
}

async function fetchProof(port: number, challenge: string, signal: AbortSignal): Promise<string> {
  const path = HOST_PROOF_PATH + challenge;
  const request = get({ host: LOOPBACK_ADDRESS, port, path, agent: false, signal });
  const [response] = await once(request, 'response');
  let proof = '';
  for await (const part of response.setEncoding('latin1')) {
    proof += part;
    if (proof.length > MAX_PROOF_LENGTH) break; // a stranger's answer may never end
  }
  return proof;
}

function silent(port: number): Error {
  return new Error(`Orvel did not answer on port ${port}.`);
}

function notRunning(): Error {
  const { appPath } = readHomeFile(CLI_CONFIG_PATH);
  const where = typeof appPath === 'string' ? ` It is installed at ${appPath}` : '';
  return new Error(`Orvel is not running. Start the application and try again.${where}`);
}

function connectionLost(): Error {
  return new Error('The connection to Orvel was lost.');
}

/** A file that is missing or spoilt has no members. */
export function readHomeFile(path: string): Record<string, unknown> {
  try {
    const content: unknown = JSON.parse(readFileSync(join(homedir(), path), 'utf8'));
    return isPlainObject(content) ? content : {};
  } catch {
    return {};
  }
}
