// Brings a fresh machine to where the other scripts can run. Nothing is installed yet when it
// starts, so it imports only Node's own modules.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  fail(`Orvel needs Node.js 20.19 or later. This is ${process.versions.node}.`);
}

const STAMP_FILE = 'node_modules/.orvel-installed';
const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
];

// Each need is a Debian package and the commands of which any one meets it.
const COMPILER = [{ debian: 'g++' }, { debian: 'make' }, { debian: 'python3' }];
const GIT = [{ debian: 'git' }]; // the build makes the package template's repository
const COMPILER_CACHE = [{ debian: 'ccache' }];
const BROWSER = process.env.ORVEL_BROWSER ? [] : [{ debian: 'chromium', commands: BROWSERS }];
const KEYRING = [{ debian: 'gnome-keyring', commands: ['gnome-keyring-daemon'] }];
const PRIVATE_BUS = [{ debian: 'dbus', commands: ['dbus-run-session'] }];
const POPUP_PEERS = [{ debian: 'dunst' }, { debian: 'xvfb', commands: ['Xvfb'] }];
const FOLDER_CHOOSER = [{ debian: 'zenity' }];
const CHOOSER_PEERS = [{ debian: 'xdotool' }];
const CERTIFICATES = [{ debian: 'openssl' }];
const TURN_SERVER = [{ debian: 'coturn', commands: ['turnserver'] }];

const isForTests = process.argv.includes('--tests');
const isForServices = process.argv.includes('--services');
// "git clean", or removing the checkout, would take the user's stores along.
const dataFolder = join(homedir(), 'orvel');
if (!isForTests && !isForServices && isThisFolder(dataFolder)) {
  fail(`${dataFolder} is where Orvel keeps your data, so its source cannot lie there.
Give this folder another name, and go on there: mv ${dataFolder} ${dataFolder}-source`);
}

const stamp = createHash('sha256')
  .update(readFileSync('package-lock.json'))
  .update(`${process.platform} ${process.arch} ${process.versions.modules}`)
  .digest('hex');
const isInstalled = existsSync(STAMP_FILE) && readFileSync(STAMP_FILE, 'utf8') === stamp;

if (process.platform === 'linux') {
  // A desktop may have another keyring, and without a browser the host still serves its port.
  const desktop = isForServices ? [] : [...BROWSER, ...KEYRING, ...PRIVATE_BUS, ...FOLDER_CHOOSER];
  provide({
    required: [
      ...GIT,
      ...(isInstalled ? [] : COMPILER),
      ...(isForTests
        ? [...desktop, ...POPUP_PEERS, ...TURN_SERVER, ...CHOOSER_PEERS, ...CERTIFICATES]
        : []),
    ],
    helpful: [...(isInstalled ? [] : COMPILER_CACHE), ...(isForTests ? [] : desktop)],
  });
}
if (!isInstalled) installDependencies();

function isThisFolder(path) {
  return existsSync(path) && realpathSync.native(path) === realpathSync.native('.');
}

function provide({ required, helpful }) {
  const wanted = missingPackages([...required, ...helpful]).join(' ');
  if (wanted && process.getuid() === 0 && hasCommand('apt-get')) {
    console.log(`Installing these system packages, which takes some minutes: ${wanted}`);
    const env = { DEBIAN_FRONTEND: 'noninteractive' };
    const options = ['-y', '-qq', '--no-install-recommends'];
    // Offline this fails, and what is only helpful must not keep Orvel from starting.
    if (attempt('apt-get', ['update', '-qq'], env)) {
      attempt('apt-get', ['install', ...options, ...wanted.split(' ')], env);
    }
  }
  const missing = missingPackages(required).join(' ');
  if (missing) {
    fail(`Orvel needs these system packages: ${missing}
On Debian this installs all that it uses: sudo apt-get install ${wanted}`);
  }
}

function missingPackages(needs) {
  return needs
    .filter(({ debian, commands = [debian] }) => !commands.some(hasCommand))
    .map(({ debian }) => debian);
}

function hasCommand(name) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)));
}

function installDependencies() {
  console.log('Installing dependencies. The first time, compiling SQLite takes a few minutes.');
  // With paths relative to the checkout, every clone on this machine shares one compilation.
  const cached = {
    CC: 'ccache gcc',
    CXX: 'ccache g++',
    CCACHE_BASEDIR: process.cwd(),
    CCACHE_NOHASHDIR: '1',
  };
  // Most installations of Node.js bring its headers, which would be downloaded otherwise.
  const node = dirname(dirname(process.execPath));
  const hasHeaders = existsSync(join(node, 'include/node/node.h'));
  run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund'], {
    JOBS: 'max',
    ...(hasHeaders ? { npm_config_nodedir: node } : {}),
    ...(hasCommand('ccache') ? cached : {}),
  });
  writeFileSync(STAMP_FILE, stamp);
}

function run(command, args, env) {
  if (!attempt(command, args, env)) {
    fail(`Set-up stopped: "${command} ${args.join(' ')}" failed.`);
  }
}

function attempt(command, args, env) {
  const { status } = spawnSync(command, args, {
    stdio: 'inherit',
    env: { ...process.env, ...env },
    shell: process.platform === 'win32', // npm is a batch file there
  });
  return status === 0;
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
