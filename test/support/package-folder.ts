import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { makeRunFolder } from '../../scripts/bundle.mjs';

let parent: string | undefined;

/**
 * A package's folder with these files, for `buildPackage`. It lies inside the checkout, where our
 * library has its name and its dependencies are installed, and goes when this process ends.
 */
export function packageFolder(textsByPath: Record<string, string>): string {
  parent ??= resolve(makeRunFolder());
  const folder = mkdtempSync(join(parent, 'package-'));
  writeFiles(folder, textsByPath);
  return folder;
}

export function writeFiles(folder: string, textsByPath: Record<string, string>): void {
  for (const [path, text] of Object.entries(textsByPath)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}
