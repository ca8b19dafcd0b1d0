import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import type { IPackageInstallerDeps } from '../installer-deps';

/** Two at once would write over each other. */
const folderTurns = new KeyedQueue();

/**
 * Makes a folder, or answers nothing if it is there already. It is made beside its place: half a
 * folder, left by a failure or a quit, would pass for a whole one at every later try.
 */
export function makeFolder<Result>(
  { fs }: IPackageInstallerDeps,
  folder: string,
  make: (unfinished: string) => Promise<Result>,
): Promise<Result | undefined> {
  const unfinished = `${folder}.unfinished`;
  return folderTurns.run(folder, async () => {
    if (await fs.exists(folder)) return undefined;
    await fs.remove(unfinished);
    try {
      const made = await make(unfinished);
      await fs.move(unfinished, folder);
      return made;
    } finally {
      await fs.remove(unfinished);
    }
  });
}
