/*
 * Measures table calls from a client to the real loopback server against the same calls over a
 * plain socket.io connection. Both servers run in one separate program and give back the value
 * they are sent, so the difference is the cost of the link itself. Three loads are tried: single
 * rows in turn, many rows at once, and large values.
 */
import { io } from 'socket.io-client';
import { rpcServerCalls } from '../sdk/events/rpc';
import { newid } from '../sdk/util/ids';
import { HostLink } from '../shared/host-link';
import { freePort } from '../test/support/free-port';
import { startProgram } from '../test/support/program';
import { race, report } from './measure';
import type { commands } from './programs/link-host';

const ROUNDS = 31;

const [port, barePort] = await Promise.all([freePort(), freePort()]);
const host = await startProgram<typeof commands>('bench/programs/link-host.ts', {
  env: { FRONTEND_PORT: String(port) },
});
/**
 * Starts both servers and answers the token, so it has to finish before either client is made.
 */
const token = await host.call('listen', barePort);
const link = new HostLink({ port, getToken: () => token });
await new Promise((resolve) => link.connected.subscribe(resolve));
/**
 * Nothing waits for this socket: socket.io holds back what is sent before it connects, and that
 * delay falls in the warm-up round.
 */
const bareSocket = io(`ws://127.0.0.1:${barePort}`, { transports: ['websocket'] });

const contextId = newid();
const newRow = () => ({
  noteId: newid(),
  title: 'A note',
  body: 'text '.repeat(20),
  rank: 7,
  createdAt: new Date(),
});

await measure('link: one row there and back', newRow(), 500, 1);
await measure('link: one row there and back, 50 in flight', newRow(), 1000, 50);
await measure('link: 100 rows there and back', Array.from({ length: 100 }, newRow), 50, 1);

link.dispose();
bareSocket.close();
await host.stop();

async function measure(name: string, value: unknown, count: number, inFlight: number) {
  async function repeat(call: () => Promise<unknown>) {
    const oneAfterAnother = async () => {
      for (let done = 0; done < count / inFlight; done++) await call();
    };
    // Starts `inFlight` chains that each wait for their own answers: 1000 calls with 50 in flight
    // are 50 chains of 20. The count must divide evenly, or each chain rounds up and more calls
    // are made than the rate is reckoned from.
    await Promise.all(Array.from({ length: inFlight }, oneAfterAnother));
  }
  const timing = await race(
    () => repeat(() => rpcServerCalls.tableMethodCall(contextId, 'Notes', 'save', value)),
    () =>
      repeat(() => bareSocket.emitWithAck('tableMethodCall', contextId, 'Notes', 'save', value)),
    ROUNDS,
  );
  report({ name, ...timing, aim: 1.3, per: [count, 'calls'] });
}
