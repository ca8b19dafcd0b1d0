// Runs the application from the sources and follows their changes: a change in the window's folders
// reloads the window, and any other restarts the host. It has a home, ports and a throw-away identity
// of its own, so your account is safe. Delete `.dev/` to begin afresh.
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
const home = resolve('.dev');
const environment = {
  FRONTEND_PORT: '9437',
  SOCKET_SERVER_PORT: '3433',
  ORVEL_PAIRING_PORT: '3434',
  XAUTHORITY: join(homedir(), '.Xauthority'),
  ...process.env,
  HOME: home,
  USERPROFILE: home,
  APPDATA: join(home, '.config'),
  XDG_CONFIG_HOME: join(home, '.config'),
  XDG_DATA_HOME: join(home, '.local', 'share'),
};

const changedFolders = new Set();
let host;
let lastRound = restartHost();

for (const folder of sourceFolders().filter((name) => !UNBUILT_FOLDERS.includes(name))) {
  watch(folder, { recursive: true }, (_event, file) => {
    if (file?.includes('.test.')) return;
    changedFolders.add(folder);
    lastRound = lastRound.then(followChanges);
  });
}
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => void stopHost().then(() => process.exit()));
}

async function followChanges() {
  if (changedFolders.size === 0) return;
  await sleep(SETTLE_MS);
  const isWindowOnly = [...changedFolders].every((folder) => WINDOW_FOLDERS.includes(folder));
  changedFolders.clear();
  await (isWindowOnly && host ? reloadWindow() : restartHost());
}

async function reloadWindow() {
  try {
    await buildWindow('dist/public');
  } catch {
    return; // the bundler has said why
  }
  await once(node(['dist/cli/orvel-cli.cjs', 'ui', 'reload'], environment), 'exit');
}

/** After a failed build the old host runs on. */
async function restartHost() {
  const [status] = await once(node(['scripts/build.mjs'], process.env), 'exit');
  if (status !== 0) return;
  await stopHost();
  host = node(['dist/server/main.js'], { ...environment, ...keptIdentity() }).once('exit', () => {
    host = undefined;
  });
}

async function stopHost() {
  if (host?.kill()) await once(host, 'exit');
}

function node(args, env) {
  return spawn(process.execPath, args, { env, stdio: 'inherit' });
}

/** From the environment, since the keychain is the one that holds your own account. */
function keptIdentity() {
  const path = join(home, 'identity.env');
  if (!existsSync(path))
    execFileSync(process.execPath, ['dist/cli/orvel-cli.cjs', 'new-identity', path]);
  return parseEnv(readFileSync(path, 'utf8'));
}
