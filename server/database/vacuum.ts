import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { findDriver, unlockingPragmas } from './encrypted-file';

// The vacuum writes the whole store into the log; the file shrinks only when that is folded in.
const THREAD_SCRIPT = `
  const { driverPath, path, pragmas } = require('node:worker_threads').workerData;
  const connection = new (require(driverPath))(path, { fileMustExist: true });
  try {
    for (const pragma of pragmas) connection.pragma(pragma);
    connection.exec('VACUUM');
    connection.pragma('wal_checkpoint(TRUNCATE)');
  } catch ({ message, code }) {
    throw Object.assign(new Error(message), { code });
  } finally {
    connection.close();
  }`;

/** Rewrites a store without its free pages. That takes a second for every 100,000 rows. */
export async function vacuumInThread(path: string, key: string): Promise<void> {
  const driverPath = findDriver();
  const workerData = {
    driverPath,
    path,
    pragmas: [...unlockingPragmas(key), 'synchronous = FULL'],
  };
  await once(new Worker(THREAD_SCRIPT, { eval: true, workerData, execArgv: [] }), 'exit');
}
