/*
 * Checks that a running process reports a new zone, and reckons by it, after /etc/localtime points
 * elsewhere. The module is bundled and run in a child process with an /etc of its own, and the
 * child's printed lines are compared.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { bundlePrograms } from '../../scripts/bundle.mjs';

/** The arguments with which `unshare` runs a command with the given folder as its /etc, also for an ordinary user. */
const OWN_ETC = ['--map-root-user', '--mount', 'sh', '-c', 'mount --bind "$0" /etc && exec "$@"'];
/**
 * The second look waits 1100 ms because `followTimeZone` looks again after 1000 ms at the
 * earliest. The epoch's hour shows that `Date` moved too: 19 in New York, 9 in Tokyo.
 */
const TRAVEL = `
  const { symlinkSync, rmSync } = process.getBuiltinModule('node:fs');
  const moveTo = (zone) => {
    rmSync('/etc/localtime', { force: true });
    symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime');
  };
  moveTo('America/New_York');
  import(process.argv[1]).then(({ followTimeZone }) => {
    const tell = () => console.log(followTimeZone(), new Date(0).getHours());
    tell();
    moveTo('Asia/Tokyo');
    setTimeout(tell, 1100);
  });`;

test('a process follows the computer into another time zone', async (t) => {
  const etc = mkdtempSync(join(tmpdir(), 'orvel-etc-'));
  t.after(() => rmSync(etc, { recursive: true }));
  if (spawnSync('unshare', [...OWN_ETC, etc, 'true']).status !== 0) {
    return t.skip('this system lets nobody have an /etc of their own');
  }
  const [script] = await bundlePrograms(['sdk/util/time-zone.ts']);
  const command = [process.execPath, '--eval', TRAVEL, pathToFileURL(script!).href];
  // A TZ handed down would stay in force and hide the move.
  const env = { PATH: process.env.PATH };
  const { stdout, stderr } = spawnSync('unshare', [...OWN_ETC, etc, ...command], { env });
  assert.equal(`${stdout}${stderr}`, 'America/New_York 19\nAsia/Tokyo 9\n');
});
