// Runs every *.test.ts(x) with Node's test runner, one process per file.
// Words pick the test files whose path contains one of them. Options are the runner's.
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { availableParallelism, freemem } from 'node:os';
import { join, resolve } from 'node:path';
import { bundlePrograms, makeRunFolder } from './bundle.mjs';
import { chosenFiles } from './sources.mjs';

const MEMORY_DISK = '/dev/shm';
/** Several times what the hosts, stores and browser profiles of a whole run take at once. */
const ROOM_NEEDED_BYTES = 12e9;

// Ctrl+C ends the runner. This process lives on for a moment, to remove what the run has left.
process.on('SIGINT', () => {});

// Inherited by every host started from here: none may scan or dial the machine's real network.
process.env.ORVEL_LOOPBACK_ONLY = 'true';

// What many test files need, such as the host or the window, is built into it once.
process.env.ORVEL_TEST_BUILDS = resolve(makeRunFolder());

// A store waits for the disk at each commit, thousands of times in some tests. They kill programs, never the
// power, so memory keeps as much as a disk would.
if (hasRoomInMemory()) process.env.TMPDIR = makeMemoryFolder();

// The time after which a file that hangs is ended, so that the run still reports the others. On a busy machine
// the longest file has taken seven minutes.
const HANG_TIMEOUT_MS = 1_200_000;

// The files that start whole hosts wait for these half of the time. With one file for each core, as is usual, three of
// eight cores had nothing to do.
const FILES_AT_ONCE = Math.ceil(availableParallelism() * 1.25);

const bundles = await bundlePrograms(chosenFiles(/\.test\.tsx?$/));
const { status } = spawnSync(
  process.execPath,
  [
    '--enable-source-maps',
    '--test',
    '--test-reporter=spec',
    `--test-timeout=${HANG_TIMEOUT_MS}`,
    `--test-concurrency=${FILES_AT_ONCE}`,
    ...process.argv.slice(2).filter((option) => option.startsWith('--')),
    ...bundles,
  ],
  { stdio: 'inherit' },
);
process.exit(status ?? 1);

function hasRoomInMemory() {
  if (process.platform !== 'linux' || !existsSync(MEMORY_DISK)) return false;
  const { bavail, bsize } = statfsSync(MEMORY_DISK);
  return Math.min(bavail * bsize, freemem()) > ROOM_NEEDED_BYTES;
}

/** Makes a folder in memory that goes when this process ends, with what killed programs have left in it. */
function makeMemoryFolder() {
  const folder = mkdtempSync(join(MEMORY_DISK, 'orvel-'));
  chmodSync(folder, 0o1777); // like /tmp, since some of a test may run as another user
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}
