import { installMainProcessErrorLogging } from './process-errors';

// A module of its own, so that it has run before the others load and may fail.
installMainProcessErrorLogging();

// A host that fails to load would live on, with its lock and an empty window.
const exitAsFailed = () => process.exit(1);
process.once('uncaughtException', exitAsFailed);
setImmediate(() => process.off('uncaughtException', exitAsFailed));

// Every proper end is an explicit exit. Only a start that failed leaves nothing to wait for.
process.once('beforeExit', () => {
  process.exitCode = 1;
});
