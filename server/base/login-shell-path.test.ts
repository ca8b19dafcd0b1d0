import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { enterScratchHome } from '../../test/support/scratch';
import { getLoginShellPath, resetLoginShellPathCache } from './login-shell-path';

const home = enterScratchHome();
const nodeFolder = (name: string) => join(home, '.nvm/versions/node', name, 'bin');
for (const name of ['v18.20.1', 'v20.11.0', 'v20.3.0', 'v22.0.0']) {
  mkdirSync(nodeFolder(name), { recursive: true });
  if (name !== 'v22.0.0') writeFileSync(join(nodeFolder(name), 'npm'), '');
}
delete process.env.NVM_DIR;
process.env.PATH = '/own: /both ::';

/** The entries that do not depend on the machine. */
async function entriesWith(shell: string, profile: string): Promise<string[]> {
  process.env.SHELL = shell;
  writeFileSync(join(home, '.profile'), profile);
  resetLoginShellPathCache();
  return (await getLoginShellPath()).split(':').filter((entry) => !/^\/(usr|opt)\//.test(entry));
}

test("the login shell's entries come first, whatever its start files print", async () => {
  const entries = await entriesWith('/bin/sh', 'echo Hello; printf Welcome; PATH=/both:/login');
  assert.deepEqual(entries, ['/both', '/login', nodeFolder('v20.11.0'), '/own']);
});

test('a shell that is missing, fails or hangs leaves the tool folders and our own entries', async (t) => {
  const expected = [nodeFolder('v20.11.0'), '/own', '/both'];
  assert.deepEqual(await entriesWith('/no/such/shell', ''), expected);
  assert.deepEqual(await entriesWith('/bin/sh', 'printf /half; exit 1'), expected);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const hanging = entriesWith('/bin/sh', 'trap "" TERM; while :; do :; done');
  t.mock.timers.tick(8000);
  assert.deepEqual(await hanging, expected);
});
