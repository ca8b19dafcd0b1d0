// Runs every bench/*.bench.ts, one after the other so that they do not slow each other.
// Arguments pick the files whose path contains one of them.
import { spawnSync } from 'node:child_process';
import { bundlePrograms } from './bundle.mjs';
import { chosenFiles } from './sources.mjs';

// Inherited by every host started from here: none may scan or dial the machine's real network.
process.env.ORVEL_LOOPBACK_ONLY = 'true';

for (const bundle of await bundlePrograms(chosenFiles(/\.bench\.ts$/))) {
  const { status } = spawnSync(process.execPath, [bundle], { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
