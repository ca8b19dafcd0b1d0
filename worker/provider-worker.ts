// The script of a sandboxed package's worker: `isolate-provider-worker.bundle.js`.
import { createHostBridge } from './host-bridge';
import { startWorker } from './start-worker';

startWorker(createHostBridge);
