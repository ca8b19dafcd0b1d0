/*
 * Times calls through the contract layer against the same work done without it. The first part
 * goes over a socket to a host in a program of its own, with a plain socket.io call as its rival;
 * the second stays in this process, where the rival is the bare function. Both print a rate
 * through one helper that races equal batches of calls, and the socket part also races single
 * calls.
 */
import { io } from 'socket.io-client';
import { getUserContext } from '../sdk/context/current';
import { CONTRACT_REQUEST_CHANNEL } from '../sdk/contracts/channels';
import { createContractConsumerMembers } from '../sdk/contracts/consumer/members';
import { hostContract } from '../sdk/contracts/host-client/host-contract';
import { createLocalUserContextContractProviderRouter } from '../sdk/contracts/router/local';
import { inProcessTransportPair } from '../sdk/contracts/transports';
import { newid } from '../sdk/util/ids';
import { HostLink } from '../shared/host-link';
import { callOf } from '../test/support/contracts';
import { freePort } from '../test/support/free-port';
import { startProgram } from '../test/support/program';
import { race, report } from './measure';
import type { commands } from './programs/contracts-host';
import { ECHO_CONTRACT_ID, echo, provideEcho } from './programs/contracts-provider';

type Call = () => Promise<unknown>;

const AIM = 1.5;
const ROUNDS = 31;
const input = { noteId: newid(), text: 'text '.repeat(20) };

await measureOverSocket();
await measureInProcess();

async function measureOverSocket(): Promise<void> {
  const [port, barePort] = await Promise.all([freePort(), freePort()]);
  const host = await startProgram<typeof commands>('bench/programs/contracts-host.ts', {
    env: { FRONTEND_PORT: String(port) },
  });
  // The host has to be listening before anything connects, and its answer carries the user id and
  // the token that the lines below need.
  const { userId, token } = await host.call('listen', barePort);
  const link = new HostLink({ port, getToken: () => token });
  const contract = hostContract(ECHO_CONTRACT_ID, 1, { dataContextId: () => userId });
  const bareSocket = io(`ws://127.0.0.1:${barePort}`, { transports: ['websocket'] });
  // Built once and outside the timed calls, so the bare side pays for nothing but the sending and
  // the wait for the acknowledgement.
  const message = callOf(contract, 'tool echo run', { args: [input], dataContextId: userId });
  const ours = () => contract.tools.echo!(input);
  const bare = () => bareSocket.emitWithAck(CONTRACT_REQUEST_CHANNEL, message);

  await measureRate('contracts: tool calls from a client', ours, bare, 500, AIM);
  // Here each round is one call, so the median is taken over 10,000 calls. Without `per`, the
  // figures come out in milliseconds.
  report({
    name: 'contracts: median time of one such call',
    ...(await race(ours, bare, 10_000)),
    aim: AIM,
  });

  link.dispose();
  bareSocket.close();
  await host.stop();
}

async function measureInProcess(): Promise<void> {
  await provideEcho();
  const [near, far] = inProcessTransportPair();
  createLocalUserContextContractProviderRouter(far, { getUserContext });
  const tool = createContractConsumerMembers(ECHO_CONTRACT_ID, 1, near).tool('echo');
  await measureRate(
    'contracts: tool calls in one process',
    () => tool(input),
    () => echo(input),
    2000,
  );
}

async function measureRate(name: string, ours: Call, bare: Call, count: number, aim?: number) {
  // The calls of a batch run one after another. A batch of 500 that takes 50 ms is printed as
  // 10,000 calls a second.
  const repeat = (call: Call) => async () => {
    for (let done = 0; done < count; done++) await call();
  };
  report({ name, ...(await race(repeat(ours), repeat(bare), ROUNDS)), aim, per: [count, 'calls'] });
}
