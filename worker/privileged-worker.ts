// The script of a privileged package's process. The protocol and the guest's interface are the
// same, but there is no sandbox: the package runs in the process's own global scope.
import { createBridge, type GuestRuntimeMaker } from './bridge';
import { createSandboxConsole } from './sandbox/console';
import { startWorker } from './start-worker';

const createOpenRuntime: GuestRuntimeMaker = (endowments) => ({
  globalObject: Object.assign(globalThis, endowments),
  // biome-ignore lint/security/noGlobalEval: running the package's code is this process's purpose
  evalCode: (source) => globalThis.eval(source),
  dispose() {}, // whatever the package left running ends with the process
});

startWorker((options) => createBridge(options, createOpenRuntime));
// Records and errors are to read in the log as they do when a sandboxed package writes them.
Object.assign(console, createSandboxConsole({ ...console }));
