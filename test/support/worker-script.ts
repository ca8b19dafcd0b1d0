import { buildWorker } from '../../scripts/build-worker.mjs';
import { scratchFolder } from './scratch';

let built: Promise<string> | undefined;

/** Builds the sandbox's worker script, once for this process, and answers its path. */
export function workerScriptPath(): Promise<string> {
  built ??= buildWorker(scratchFolder());
  return built;
}
