/*
 * Runs the folder migrations one after another at startup. Each step is skipped when its old
 * folder or file is absent, and a step that fails leaves a warning without holding up the next.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getUserHomeDirectory } from '../base/host-paths';
import { migrateDataDir } from './data-folder';
import {
  logMigration,
  mergeDir,
  moveEntry,
  moveOrMergeDir,
  removeEmptyFolder,
} from './move-folders';

/** Brings the folders of earlier versions into `~/orvel`. It never fails, and runs before any store opens. */
export function migrateOrvelDirs(): void {
  const home = getUserHomeDirectory();
  const workspace = join(home, 'orvel');

  // Names that both folders have are left behind, and then removing the old folder fails. That
  // surfaces as a warning, after everything else has been moved.
  migrate(join(home, '.orvel'), (old) => {
    logMigration(`Migrating ${old} → ${workspace}`);
    mergeDir(old, workspace);
    removeEmptyFolder(old);
  });
  // Comes after the merge, which may just have brought `cli-auth.json` into the workspace. A file
  // already at the new place wins.
  const authFile = join(workspace, 'cli', 'cli-auth.json');
  if (!existsSync(authFile)) {
    migrate(join(workspace, 'cli-auth.json'), (old) => moveEntry(old, authFile), 'cli-auth.json');
  }
  migrate(join(home, 'orvel-packages'), (old) => moveOrMergeDir(old, join(workspace, 'packages')));
  // Catches its own failure and keeps it for `assertDataArrived`, which is what can stop the
  // start.
  migrateDataDir();
}

function migrate(old: string, step: (old: string) => void, label = old): void {
  try {
    if (existsSync(old)) step(old);
  } catch (error) {
    console.warn(`[Migration] Failed to migrate ${label}:`, error);
  }
}
