import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { makeRunFolder } from '../../scripts/bundle.mjs';
import { errorMessage } from '../../sdk/util/errors';
import { sleep } from '../../sdk/util/timers';

const POLL_MS = 50;

let buildsFolder = process.env.ORVEL_TEST_BUILDS;

/**
 * Builds something once for all the test files of a run, and answers its folder, which nobody may
 * change. The first process to ask builds it, and the others wait.
 */
export async function sharedBuild(
  name: string,
  build: (folder: string) => Promise<unknown>,
): Promise<string> {
  buildsFolder ??= resolve(makeRunFolder());
  const folder = join(buildsFolder, name.replace(/\W/g, '-'));
  const outcome = `${folder}.outcome`;
  if (claim(folder)) {
    writeFileSync(`${outcome}.draft`, await build(folder).then(() => '', errorMessage));
    renameSync(`${outcome}.draft`, outcome);
  }
  while (!existsSync(outcome)) await sleep(POLL_MS);
  const failure = readFileSync(outcome, 'utf8');
  if (failure) throw new Error(`Could not build ${name}: ${failure}`);
  return folder;
}

function claim(folder: string): boolean {
  try {
    mkdirSync(folder);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}
