import { errorMessage } from '../sdk/util/errors';
import { printError } from './output';
import { createProgram } from './program';

// A reader such as `head` closes the pipe once it has had enough.
process.stdout.on('error', (error: NodeJS.ErrnoException) => {
  if (error.code !== 'EPIPE') printError(errorMessage(error));
  process.exit(error.code === 'EPIPE' ? 0 : 1);
});

createProgram()
  .parseAsync()
  .catch((error) => {
    printError(errorMessage(error));
    process.exitCode = 1;
  });
