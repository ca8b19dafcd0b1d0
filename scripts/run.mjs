// Runs one of our TypeScript scripts: `node scripts/run.mjs <file> [its arguments]`.
import { spawnSync } from 'node:child_process';
import { bundlePrograms } from './bundle.mjs';

const [file, ...args] = process.argv.slice(2);
const [bundle] = await bundlePrograms([file]);
process.exit(spawnSync(process.execPath, [bundle, ...args], { stdio: 'inherit' }).status ?? 1);
