// Runs every *.test.ts(x) with Node's test runner, one process per file.
// Words pick the test files whose path contains one of them. Options are the runner's.
import { spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import { bundlePrograms, makeRunFolder } from './bundle.mjs';
import { chosenFiles } from './sources.mjs';

// Inherited by every host started from here: none may scan or dial the machine's real network.
process.env.ORVEL_LOOPBACK_ONLY = 'true';

// What many test files need, such as the host or the window, is built into it once.
process.env.ORVEL_TEST_BUILDS = resolve(makeRunFolder());

// Not a measure of speed: it ends a file that hangs, so that the run still reports the others.
const HANG_TIMEOUT_MS = 600_000;

const bundles = await bundlePrograms(chosenFiles(/\.test\.tsx?$/));
const { status } = spawnSync(
  process.execPath,
  [
    '--enable-source-maps',
    '--test',
    '--test-reporter=spec',
    `--test-timeout=${HANG_TIMEOUT_MS}`,
    ...process.argv.slice(2).filter((option) => option.startsWith('--')),
    ...bundles,
  ],
  { stdio: 'inherit' },
);
process.exit(status ?? 1);
