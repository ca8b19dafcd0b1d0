import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { environmentSetting } from '../../sdk/util/environment';

export interface KeyFile {
  /** The variable that names another place for the file. */
  setting: string;
  name: string;
  /** The things that installations accept only under this key. */
  signs: string;
  make(): string;
}

/** The text of a signing key, which is made at its first use. */
export function readKeyFile({ setting, name, signs, make }: KeyFile): string {
  const path = resolve(
    environmentSetting(setting) ?? join(homedir(), '.config', 'orvel-release', name),
  );
  const fromCheckout = relative('.', path);
  if (!fromCheckout.startsWith('..') && !isAbsolute(fromCheckout)) {
    throw new Error(`The signing key must lie outside the repository, and ${path} does not.`);
  }
  if (!existsSync(path)) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(path, make(), { mode: 0o600 });
    console.log(
      `Made a new signing key. Keep ${path} safe: installations accept ${signs} signed with it alone.`,
    );
  }
  return readFileSync(path, 'utf8');
}
