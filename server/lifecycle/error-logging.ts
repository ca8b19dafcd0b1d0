import { installMainProcessErrorLogging } from './process-errors';

// A module of its own, so that it has run before the others load and may fail.
installMainProcessErrorLogging();

// Every proper end is an explicit exit. Only a start that failed leaves nothing to wait for.
process.once('beforeExit', () => {
  process.exitCode = 1;
});
