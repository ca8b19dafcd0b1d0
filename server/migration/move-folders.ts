import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { dirname, join } from 'node:path';

export function logMigration(message: string): void {
  console.log(`[Migration] ${message}`);
}

/** Moves what a folder holds into another, but for names that both have: these stay whole in both. */
export function mergeDir(srcDir: string, destDir: string): void {
  mkdirSync(destDir, { recursive: true });
  for (const name of readdirSync(srcDir)) {
    const target = join(destDir, name);
    if (hasEntry(target)) logMigration(`Skipping (already exists): ${target}`);
    else moveEntry(join(srcDir, name), target);
  }
}

export function moveOrMergeDir(srcDir: string, destDir: string): void {
  if (!existsSync(destDir)) {
    moveEntry(srcDir, destDir);
    return;
  }
  logMigration(`Merging ${srcDir} → ${destDir}`);
  mergeDir(srcDir, destDir);
  try {
    removeEmptyFolder(srcDir);
  } catch {
    // The folder still holds what was skipped.
  }
}

export function removeEmptyFolder(folder: string): void {
  rmdirSync(folder);
  logMigration(`Removed old directory: ${folder}`);
}

export function moveEntry(source: string, target: string): void {
  mkdirSync(dirname(target), { recursive: true });
  const how =
    renameOrCopy(source, target) === 'renamed' ? 'Moved' : 'Copied+removed (cross-device)';
  logMigration(`${how}: ${source} → ${target}`);
}

/** Moves a file or folder, by a copy where it cannot be renamed, as between two file systems. */
export function renameOrCopy(source: string, target: string): 'renamed' | 'copied' {
  try {
    renameSync(source, target);
    return 'renamed';
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // Copied under another name at first: half a copy would be taken for the whole at the next start.
    copyAfresh(source, `${target}.migrating`);
    renameSync(`${target}.migrating`, target);
    rmSync(source, { recursive: true });
    return 'copied';
  }
}

/** Copies a file or folder to `draft`, in place of what an earlier try has left there. */
export function copyAfresh(source: string, draft: string): void {
  rmSync(draft, { recursive: true, force: true });
  cpSync(source, draft, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
}

/** Whether there is anything at the path. A link counts, wherever it leads. */
function hasEntry(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
