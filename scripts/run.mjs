// Runs one of our TypeScript scripts: `node scripts/run.mjs <file> [its arguments]`.
import { pathToFileURL } from 'node:url';
import { bundlePrograms } from './bundle.mjs';

const [bundle] = await bundlePrograms([process.argv[2]]);
// In this process, so that a signal reaches a script that runs for long.
process.argv.splice(1, 2, bundle);
await import(pathToFileURL(bundle).href);
