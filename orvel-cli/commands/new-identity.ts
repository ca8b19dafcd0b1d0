import { generateKeyPairSync, randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Command } from 'commander';
import { newUserId } from '../../sdk/util/ids';
import { CLI_CONFIG_PATH } from '../../shared/cli-files';
import { addCommand } from '../command';
import { readHomeFile } from '../host-connection';
import { type OutputOptions, printRecord } from '../output';

/** How to start Orvel with the new account. In a checkout that never ran, no file tells the command yet. */
const startWithIt = () => `
Then start Orvel with the account, here without a screen:
  set -a; . ~/orvel/identity.env; set +a
  ORVEL_HEADLESS=true ${readHomeFile(CLI_CONFIG_PATH).startCommand ?? 'npm start'}`;

export function addNewIdentityCommand(program: Command): void {
  addCommand(
    program,
    'new-identity <file>',
    'make an account for a machine without a keychain, as variables for the application',
    'orvel new-identity ~/orvel/identity.env',
  )
    .addHelpText('after', startWithIt)
    .action((file: string) => newIdentity(program.opts(), file));
}

/** Writes the new account into a file for its owner only: a terminal is no place for a key. */
function newIdentity(options: OutputOptions, file: string): void {
  const userId = newUserId();
  const text = `# An Orvel account. Keep this file secret, and keep a copy: nothing else opens its data.
USER_ID=${userId}
SECRET_KEY=${newSecretKey()}
DB_SECRET=${randomBytes(32).toString('base64url')}
`;
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(file, text, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    throw new Error(`${file} exists already, and may be the only copy of an account.`);
  }
  printRecord(options, { userId, file }, `Made an account in ${file}. Keep a copy of that file.`);
}

/** The seed and then the public key, by Node's own means: our library would slow every command down. */
function newSecretKey(): string {
  const { d = '', x = '' } = generateKeyPairSync('ed25519').privateKey.export({ format: 'jwk' });
  return Buffer.concat([d, x].map((half) => Buffer.from(half, 'base64url'))).toString('base64url');
}
