// `orvel ui` on a host with a real window, and from a second device that has none.
import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { after, test } from 'node:test';
import type { UIStateSnapshot } from '../../sdk/contracts/system/host-shell-shape';
import { newid } from '../../sdk/util/ids';
import { windowEnvironment } from '../support/application';
import { eventually } from '../support/eventually';
import { connectHosts, startCliHost } from '../support/orvel-cli';
import { newUser } from '../support/peers';

const user = newUser();
const env = await windowEnvironment();
/**
 * Only `desk` gets the window's environment. `server` belongs to the same user but has none, so it
 * serves both as the second device and as the host that must refuse.
 */
const [desk, server] = await Promise.all([startCliHost({ user, env }), startCliHost({ user })]);
after(() => Promise.all([desk.program.stop(), server.program.stop()]));
const deskId = await connectHosts(server, desk);

for (const [name, { orvel }, options] of [
  ['here', desk, ['-c', newid()]], // which is no matter of the window's
  ['on another device', server, ['--device', deskId]],
] as const) {
  test(`the window ${name} is inspected, photographed and reloaded`, async () => {
    // The two inspections are separate calls, so a window that changes between them gives answers
    // that don't match. Retrying the pair together gets past that, and past a window that isn't
    // ready yet.
    await eventually(async () => {
      const { url, elements } = (
        await orvel.json<UIStateSnapshot>('ui', 'inspect', ...options)
      )[0]!;
      const text = await orvel.text('ui', 'inspect', ...options);
      assert.ok(text.startsWith(`URL:    ${url}\n`));
      assert.ok(text.includes(`  ${elements[0]!.selector}\n`));
    });
    const path = (await eventually(() => orvel.text('ui', 'screenshot', ...options))).trim();
    // Bytes 1 to 3 of a PNG file spell its name; byte 0 is not a letter and is left out.
    assert.equal(readFileSync(path).toString('latin1', 1, 4), 'PNG');
    // The mask drops the file type bits, leaving the permissions: the owner reads and writes, and
    // nobody else does either.
    assert.equal(statSync(path).mode & 0o777, 0o600);
    assert.deepEqual(await orvel.json('ui', 'reload', ...options), [{ reloaded: true }]);
  });
}

test('a host without a window says so', async () => {
  for (const command of ['inspect', 'screenshot', 'reload']) {
    assert.match(await server.orvel.error('ui', command), /^error: .*window/i);
  }
});
