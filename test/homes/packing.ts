// Packs what hosts have left on the disk: small, and without a trace of the machine that it was made on.
import { execFileSync } from 'node:child_process';
import { cpSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { unlockingPragmas } from '../../server/database/encrypted-file';
import { scratchFolder } from '../support/scratch';

/** One file for each time that a format was about to change. */
export const HOMES_FOLDER = 'test/homes';

/** What the test must know beforehand. It lies beside the homes, as `facts.json`. */
export interface KeptFacts {
  annsId: string;
  bensId: string;
  /** When the later of Ann's two reminders is due. The other one is by the time that the home is opened. */
  pruningAt: number;
  /** The group that both are in, and one that Ann has removed. */
  groupId: string;
  clubId: string;
  /** The contracts of her other apps. The second is disabled. */
  shed: string;
  compost: string;
  compostPackage: string;
}

const PEOPLE = ['ann', 'ben'] as const;
/** Every start writes these anew, with paths of its machine in them. */
const WRITTEN_ANEW = [
  '.local/bin',
  '.local/share/applications',
  'orvel/cli',
  'orvel/cli-config.json',
];
/** Stands for the home's path in a packed store. */
const SOME_HOME = '/home/somebody';
/** The ending of the file beside a store that says how its host unlocks it. */
const SEAL = '.seal';

/** Copies the home of a host that has ended. Its stores are in the clear there, and take a tenth of the room once packed. */
export function copyHome(home: string, copy: string, { dbSecret }: { dbSecret: string }): void {
  const left = WRITTEN_ANEW.map((path) => join(home, path));
  cpSync(home, copy, { recursive: true, filter: (path) => !left.includes(path) });
  for (const path of filesIn(copy, '.sqlite')) {
    const pragmas = unlockingPragmas(dbSecret);
    const store = new Database(path);
    for (const pragma of [...pragmas, 'journal_mode = DELETE', "rekey = ''"]) store.pragma(pragma);
    if (isPersonal(path)) {
      store.exec('DELETE FROM ConsoleLogs'); // only a day's are kept anyway
      movePaths(store, home, SOME_HOME);
      store.exec('VACUUM');
    }
    store.close();
    writeFileSync(path + SEAL, JSON.stringify(pragmas));
  }
}

export function pack(folder: string, file: string): void {
  execFileSync('tar', ['--owner=0', '--group=0', '-czf', file, '-C', folder, '.']);
}

/** Answers a folder with what `pack` was given, its stores sealed again as their host had sealed them. */
export function unpack(file: string): string {
  const folder = scratchFolder();
  execFileSync('tar', ['-xzf', file, '-C', folder]);
  for (const home of PEOPLE.map((name) => join(folder, name))) {
    for (const seal of filesIn(home, SEAL)) {
      const path = seal.slice(0, -SEAL.length);
      const store = new Database(path);
      if (isPersonal(path)) movePaths(store, SOME_HOME, home);
      const pragmas: string[] = JSON.parse(readFileSync(seal, 'utf8'));
      for (const pragma of pragmas) store.pragma(pragma.replace(/^key/, 'rekey'));
      store.pragma('journal_mode = WAL');
      store.close();
      rmSync(seal);
    }
  }
  return folder;
}

/** Where the sources of packages lie is a setting. */
function movePaths(store: Database.Database, from: string, to: string): void {
  store.prepare('UPDATE PersistentVars SET value = replace(value, ?, ?)').run(from, to);
}

function isPersonal(path: string): boolean {
  return path.endsWith('_personal.sqlite');
}

function filesIn(home: string, ending: string): string[] {
  const folder = join(home, 'orvel', 'data', 'dbs');
  return readdirSync(folder)
    .filter((name) => name.endsWith(ending))
    .map((name) => join(folder, name));
}
