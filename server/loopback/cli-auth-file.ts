import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getUserHomeDirectory } from '../base/host-paths';
import { getClientToken } from './client-token';

let listeningPort: number | undefined;

/** Tells the command-line tool how to reach this process. Call it once the server listens. */
export function createCliAuthFile(port: number, dbAccessEnabled: boolean): void {
  listeningPort = port;
  if (updateCliAuthFile(dbAccessEnabled)) console.log('CLI auth file written to', cliAuthPath());
}

/** Whether it wrote. Unless we listen, the file belongs to the process that has the port. */
export function updateCliAuthFile(dbAccessEnabled: boolean): boolean {
  if (listeningPort === undefined) return false;
  const content = { port: listeningPort, token: getClientToken(), dbAccessEnabled };
  try {
    replacePrivately(cliAuthPath(), JSON.stringify(content, null, 2));
    return true;
  } catch (error) {
    console.error('Failed to update CLI auth file:', error);
    return false;
  }
}

function cliAuthPath(): string {
  return join(getUserHomeDirectory(), 'orvel', 'cli', 'cli-auth.json');
}

/** By a rename: no reader meets half a file, and an older file's looser mode goes with it. */
function replacePrivately(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const draft = `${path}.${process.pid}`;
  writeFileSync(draft, text, { mode: 0o600 });
  renameSync(draft, path);
}
