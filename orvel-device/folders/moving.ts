/*
 * Moves an entry within a granted folder or into its trash, then brings the block index into line.
 * Both operations go through `atEntry`, which finds the entry and keeps its parent folder open
 * while they work. The disk changes first, so a failure there leaves the index untouched. Nothing
 * here locks: `LocalFolders` runs these calls in turn for each root.
 */
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import type { BlockIndex } from './block-index';
import { type GrantedRoot, inFolder, type OpenFolder } from './open-folder';
import { isAtOrUnder, splitPath } from './relative-path';
import { moveInto, moveToTrash, type Place, relocate } from './trash';

/** Makes the folders that the new path lacks. A link is moved itself, not what it leads to. */
export function moveEntry(
  grant: LocalFolderGrant,
  index: BlockIndex,
  from: string,
  to: string,
): Promise<void> {
  const target = splitPath(to);
  return atEntry(grant, from, async (folder, name) => {
    const oldPath = folder.relPathOf(name);
    // Moving "a" to "a/b/c" stops here, since the parent "a/b" lies under "a", and before `create`
    // could make folders inside it.
    if (isAtOrUnder(target.parentNames.join('/'), oldPath)) {
      throw new Error(`"${from}" cannot be moved into itself`);
    }
    const move = async (newFolder: OpenFolder) => {
      const standingName = await newFolder.spell(target.name);
      const isRespelling = await isSameEntry([folder, name], [newFolder, standingName]);
      // Renaming "a.txt" to "A.txt" on a disk without case finds the entry itself, so the
      // requested spelling must win. Otherwise the name already on the disk is kept.
      const newName = isRespelling ? target.name : standingName;
      if (isRespelling) await relocate([folder, name], [newFolder, newName]);
      else await moveInto(grant, [folder, name], newFolder, newName);
      await index.move(grant.grantId, oldPath, newFolder.relPathOf(newName));
    };
    await inFolder(grant, target.parentNames, move, { create: true });
  });
}

/** Answers its path in the trash. */
export function trashEntry(
  grant: LocalFolderGrant,
  index: BlockIndex,
  relPath: string,
): Promise<string> {
  return atEntry(grant, relPath, async (folder, name) => {
    const trashPath = await moveToTrash(grant, folder, name);
    await index.forgetUnder(grant.grantId, folder.relPathOf(name));
    return trashPath;
  });
}

/**
 * `use` must await all its work, as `inFolder` closes the folder once it settles.
 */
function atEntry<Result>(
  root: GrantedRoot,
  relPath: string,
  use: (folder: OpenFolder, name: string) => Promise<Result>,
): Promise<Result> {
  const { parentNames, name: givenName } = splitPath(relPath);
  return inFolder(root, parentNames, async (folder) => {
    const name = await folder.spell(givenName);
    // `spell` hands back the given name even when nothing stands there, so existence is checked
    // here.
    if (!(await folder.stat(name))) throw new Error(`"${relPath}": no such file or folder`);
    return use(folder, name);
  });
}

/** On a disk that knows no case, "A" stands where "a" is to go, and must not be trashed for it. */
async function isSameEntry([folder, name]: Place, [otherFolder, otherName]: Place) {
  const fold = (text: string) => text.normalize().toLowerCase();
  // Hard links share an inode, so unrelated paths are ruled out first.
  if (fold(folder.relPathOf(name)) !== fold(otherFolder.relPathOf(otherName))) return false;
  // A free target gives undefined, which never equals the inode of the source that `atEntry`
  // found.
  return (await folder.stat(name))?.ino === (await otherFolder.stat(otherName))?.ino;
}
