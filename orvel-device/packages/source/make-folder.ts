import { basename, dirname, join } from 'node:path';
import { hasIdForm, newid } from '../../../sdk/util/ids';
import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import type { IPackageInstallerDeps } from '../installer-deps';

const UNFINISHED = '.unfinished-';

/** Makes one folder at a time at each place, which two would both want to take. */
const folderTurns = new KeyedQueue();

/**
 * Makes a folder, or answers nothing if it is there already. It is made beside its place: half a
 * folder, left by a failure or a quit, would pass for a whole one at every later try. And each try has a
 * folder of its own: the npm of a host that was killed goes on writing into the one before.
 */
export function makeFolder<Result>(
  deps: IPackageInstallerDeps,
  folder: string,
  make: (unfinished: string) => Promise<Result>,
): Promise<Result | undefined> {
  const { fs } = deps;
  return folderTurns.run(folder, async () => {
    if (await fs.exists(folder)) return undefined;
    const unfinished = `${folder}${UNFINISHED}${newid()}`;
    try {
      const made = await make(unfinished);
      await fs.move(unfinished, folder);
      return made;
    } finally {
      await removeUnfinished(deps, folder);
    }
  });
}

/** Removes what this and earlier tries have left. A folder that somebody still writes to goes after the next try. */
async function removeUnfinished({ fs }: IPackageInstallerDeps, folder: string): Promise<void> {
  const [parent, start] = [dirname(folder), `${basename(folder)}${UNFINISHED}`];
  for (const name of await fs.list(parent).catch(() => [])) {
    const isUnfinished = name.startsWith(start) && hasIdForm(name.slice(start.length));
    if (isUnfinished) await fs.remove(join(parent, name)).catch(() => {});
  }
}
