import { resolvePath } from '../base/host-paths';
import { getDesktop } from './current';

/** Opens a file or folder with its default application. "~" stands for the home folder. */
export async function openWithOS(path: string): Promise<void> {
  const reason = await getDesktop().shell.openPath(resolvePath(path));
  if (reason) throw new Error(`Could not open ${path}: ${reason}`);
}
