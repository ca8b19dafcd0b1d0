/*
 * Starts the services with the process environment as settings, and exits with status 1 if that
 * fails.
 */
import { errorMessage } from '../sdk/util/errors';
import { boundLog } from './bounded-log';
import { startService } from './service';

boundLog();
try {
  const service = await startService(process.env);
  const { port, origin, folder } = service.settings;
  console.log(`Orvel services listen on port ${port} as ${origin}, with their data in ${folder}`);
  for (const signal of ['SIGINT', 'SIGTERM']) {
    // The exit comes only once disposal has settled, even when it failed.
    process.once(signal, () => void service.dispose().finally(() => process.exit()));
  }
} catch (error) {
  console.error(`Orvel services could not start: ${errorMessage(error)}`);
  process.exit(1);
}
