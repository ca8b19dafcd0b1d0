/*
 * Runs a real git clone through the shell that buildPackageInstallerDeps builds, against a local
 * server that accepts the connection and never answers. The clone has to fail with git's own
 * message and leave no folder behind.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import { buildPackageInstallerDeps } from './installer-deps';

const { shell } = buildPackageInstallerDeps({
  shellPath: async () => process.env.PATH ?? '',
  resolvePath: (given) => given,
  defaultTemplateRepo: 'none',
});

test('a clone from a server that takes the connection and says nothing ends with the reason', async (t) => {
  const sockets = new Set<Socket>();
  // The request is read and dropped. The empty handler matters because a reset socket would
  // otherwise raise an unhandled error and end the test run.
  const server = createServer((socket) => sockets.add(socket.on('error', () => {}).resume()));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  process.env.GIT_HTTP_LOW_SPEED_TIME = '1'; // a setting of the user's own still holds
  t.after(() => delete process.env.GIT_HTTP_LOW_SPEED_TIME);
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/package.git`;
  const folder = join(scratchFolder(), 'package');
  await assert.rejects(shell.exec('git', ['clone', '--', address, folder]), /too slow/i);
  assert.ok(!existsSync(folder));
});
