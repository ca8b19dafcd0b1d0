/*
 * Gives the path of the worker script, inside the folder that the shared build keeps under
 * `worker`.
 */
import { join } from 'node:path';
import { WORKER_SCRIPT_NAME } from '../../orvel-isolate/process/launcher';
import { buildWorker } from '../../scripts/build-worker.mjs';
import { sharedBuild } from './shared-build';

export async function workerScriptPath(): Promise<string> {
  return join(await sharedBuild('worker', buildWorker), WORKER_SCRIPT_NAME);
}
