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

/** Never overwrites, and never descends: a name that both folders hold stays whole in both. */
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
    // It still holds what was skipped.
  }
}

export function removeEmptyFolder(folder: string): void {
  rmdirSync(folder);
  logMigration(`Removed old directory: ${folder}`);
}

export function moveEntry(source: string, target: string): void {
  mkdirSync(dirname(target), { recursive: true });
  try {
    renameSync(source, target);
    logMigration(`Moved: ${source} → ${target}`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // Under its own name, half a copy would be taken for the whole at the next start.
    copyAfresh(source, `${target}.migrating`);
    renameSync(`${target}.migrating`, target);
    rmSync(source, { recursive: true });
    logMigration(`Copied+removed (cross-device): ${source} → ${target}`);
  }
}

/** In place of what an earlier try has left at `draft`. */
export function copyAfresh(source: string, draft: string): void {
  rmSync(draft, { recursive: true, force: true });
  cpSync(source, draft, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
}

/** A link counts, wherever it leads. */
export function hasEntry(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
