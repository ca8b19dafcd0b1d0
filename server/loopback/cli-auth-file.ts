import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { resultOr } from '../../sdk/util/errors';
import { CLI_AUTH_PATH, type CliAuth } from '../../shared/cli-files';
import { getUserHomeDirectory } from '../base/host-paths';
import { replaceFile } from '../base/write-files';
import { getClientToken } from './client-token';

let listeningPort: number | undefined;

/** Tells the command-line tool how to reach this process. Call it once the server listens. */
export function createCliAuthFile(port: number, dbAccessEnabled: boolean): void {
  listeningPort = port;
  // The primary process runs on after a further one has ended, and must be found again.
  const earlier = process.env.DB_NAME ? readAuthFile() : undefined;
  if (!updateCliAuthFile(dbAccessEnabled)) return;
  console.log('CLI auth file written to', cliAuthPath());
  process.once('exit', () => withdraw(earlier));
}

/** Writes the file, and answers whether it did. Unless we listen, it belongs to the process that has the port. */
export function updateCliAuthFile(dbAccessEnabled: boolean): boolean {
  if (listeningPort === undefined) return false;
  const content: CliAuth = { port: listeningPort, token: getClientToken(), dbAccessEnabled };
  return writeAuthFile(JSON.stringify(content, null, 2));
}

/** Takes our file away, since whoever gets our port next must not be taken for us. Another process's file stays. */
function withdraw(earlier: string | undefined): void {
  if (!readAuthFile()?.includes(getClientToken())) return;
  if (earlier) writeAuthFile(earlier);
  else rmSync(cliAuthPath(), { force: true });
}

function readAuthFile(): string | undefined {
  return resultOr(undefined, () => readFileSync(cliAuthPath(), 'utf8'));
}

function writeAuthFile(text: string): boolean {
  try {
    replaceFile(cliAuthPath(), text, 0o600);
    return true;
  } catch (error) {
    console.error('Failed to update CLI auth file:', error);
    return false;
  }
}

function cliAuthPath(): string {
  return join(getUserHomeDirectory(), CLI_AUTH_PATH);
}
