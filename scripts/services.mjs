// Builds the cloud service and runs it in this process, so that a signal reaches it.
import { pathToFileURL } from 'node:url';
import { bundlePrograms } from './bundle.mjs';

const [program] = await bundlePrograms(['orvel-services/main.ts']);
await import(pathToFileURL(program).href);
