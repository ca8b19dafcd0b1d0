// Runs the application from the sources and follows their changes: a change in the window's folders
// reloads the window, and any other restarts the host. It has a home, ports and a throw-away identity
// of its own, so your account is safe. Delete `.dev/` to begin afresh.
//
// With `--two` it runs for two people, on this machine alone. Loopback has no neighbours to find, so
// they meet as people in two towns do, at a cloud service, which runs here too.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, watch } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseEnv } from 'node:util';
import { buildWindow } from './build-window.mjs';
import { sourceFolders } from './sources.mjs';

const WINDOW_FOLDERS = ['ui', 'public'];
const UNBUILT_FOLDERS = ['test', 'bench'];
/** An editor's save, or a switch of branch, is many events. */
const SETTLE_MS = 100;

process.env.NODE_ENV = 'development';
const isForTwo = process.argv.includes('--two');
if (isForTwo) {
  const { ORVEL_SERVICES_PORT = '8437' } = process.env;
  Object.assign(process.env, {
    ORVEL_LOOPBACK_ONLY: 'true',
    ORVEL_SERVICES_PORT,
    ORVEL_SERVICES_URL: `http://127.0.0.1:${ORVEL_SERVICES_PORT}`,
    ORVEL_SERVICES_DIR: resolve('.dev/service'),
  });
}
const homes = isForTwo ? ['.dev/first', '.dev/second'] : ['.dev/first'];
const people = homes.map(environmentOf);
const programCount = isForTwo ? 3 : 1; // their hosts, and the service

const changedFolders = new Set();
const running = new Set();
let lastRound = restart();

for (const folder of sourceFolders().filter((name) => !UNBUILT_FOLDERS.includes(name))) {
  watch(folder, { recursive: true }, (_event, file) => {
    if (file?.includes('.test.')) return;
    changedFolders.add(folder);
    lastRound = lastRound.then(followChanges);
  });
}
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => void stop().then(() => process.exit()));
}

async function followChanges() {
  if (changedFolders.size === 0) return;
  await sleep(SETTLE_MS);
  const isWindowOnly = [...changedFolders].every((folder) => WINDOW_FOLDERS.includes(folder));
  changedFolders.clear();
  await (isWindowOnly && running.size === programCount ? reloadWindows() : restart());
}

async function reloadWindows() {
  try {
    await buildWindow('dist/public');
  } catch {
    return; // the bundler has said why
  }
  for (const person of people) {
    await once(node(['dist/cli/orvel-cli.cjs', 'ui', 'reload'], person), 'exit');
  }
}

/** Builds and starts the programs anew. After a failed build the old ones run on. */
async function restart() {
  const [status] = await once(node(['scripts/build.mjs'], process.env), 'exit');
  if (status !== 0) return;
  await stop();
  if (isForTwo) run(['scripts/run.mjs', 'orvel-services/main.ts'], process.env);
  for (const [index, person] of people.entries()) {
    const inspect = `--inspect=127.0.0.1:${9229 + index}`;
    run([inspect, 'dist/server/main.js'], { ...person, ...keptIdentity(person.HOME) });
  }
}

function run(args, env) {
  const program = node(args, env);
  running.add(program);
  program.once('exit', () => running.delete(program));
}

async function stop() {
  await Promise.all([...running].map((program) => program.kill() && once(program, 'exit')));
}

function node(args, env) {
  return spawn(process.execPath, args, { env, stdio: 'inherit' });
}

function environmentOf(folder, index) {
  const home = resolve(folder);
  const port = (variable, usual) => String(Number(process.env[variable] ?? usual) + 10 * index);
  return {
    XAUTHORITY: join(homedir(), '.Xauthority'),
    ...process.env,
    FRONTEND_PORT: port('FRONTEND_PORT', 9437),
    SOCKET_SERVER_PORT: port('SOCKET_SERVER_PORT', 3433),
    ORVEL_PAIRING_PORT: port('ORVEL_PAIRING_PORT', 3434),
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, '.config'),
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local', 'share'),
  };
}

/** From the environment, since the keychain is the one that holds your own account. */
function keptIdentity(home) {
  const path = join(home, 'identity.env');
  if (!existsSync(path))
    execFileSync(process.execPath, ['dist/cli/orvel-cli.cjs', 'new-identity', path]);
  return parseEnv(readFileSync(path, 'utf8'));
}
