import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { eventually } from './eventually';
import { freePort } from './free-port';
import { scratchFolder } from './scratch';

/** A real coturn on loopback, until the test ends. `environment` tells the cloud service of it. */
export async function startTurnServer(t: Pick<TestContext, 'after'>) {
  const [port, folder, secret] = [
    await freePort(),
    scratchFolder(),
    randomBytes(16).toString('hex'),
  ];
  const server = spawn(
    'turnserver',
    [
      ...['-n', '--no-cli', '--no-tls', '--no-dtls', '--no-tcp-relay', '--relay-threads=1'],
      // Not the devices' address: they could reach a relay unasked, and so find each other directly.
      ...['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.2', '--allow-loopback-peers'],
      ...[`--listening-port=${port}`, '--realm=orvel.test', '--log-file=stdout'],
      ...['--use-auth-secret', `--static-auth-secret=${secret}`],
      ...[`--pidfile=${join(folder, 'pid')}`, `--userdb=${join(folder, 'users')}`],
    ],
    { stdio: 'ignore' },
  );
  const stop = () => void server.kill('SIGKILL');
  t.after(stop);
  await once(server, 'spawn');
  await eventually(async () => {
    assert.equal(server.exitCode, null);
    const probe = connect(port, '127.0.0.1');
    await once(probe, 'connect');
    probe.destroy();
  });
  const address = `127.0.0.1:${port}`;
  return {
    stop,
    environment: { STUN_URL: `stun:${address}`, TURN_URL: `turn:${address}`, TURN_SECRET: secret },
  };
}
