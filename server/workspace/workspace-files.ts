/*
 * Creates the workspace folders and hands each guide's bundled text to `writeContextFile`, with
 * the same text for `AGENTS.md` and `CLAUDE.md`.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { getUserHomeDirectory } from '../base/host-paths';
import { writeContextFile } from '../base/write-files';
import PACKAGES_README_MD from './packages-guide.md';
import AGENTS_MD from './workspace-guide.md';

/** Brings the guides that agents read in `~/orvel` up to this version's texts. */
export function ensureWorkspaceFiles(): void {
  const workspace = join(getUserHomeDirectory(), 'orvel');
  // Creates `orvel` along with `packages`, and raises no error when they exist.
  mkdirSync(join(workspace, 'packages'), { recursive: true });
  writeContextFile(join(workspace, 'AGENTS.md'), AGENTS_MD);
  writeContextFile(join(workspace, 'CLAUDE.md'), AGENTS_MD);
  writeContextFile(join(workspace, 'packages', 'README.md'), PACKAGES_README_MD);
}
