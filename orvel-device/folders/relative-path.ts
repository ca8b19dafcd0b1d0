import { LOCAL_FOLDERS_RESERVED_DIR } from '../../sdk/contracts/system/local-folders';

// On Windows a backslash separates too, and a colon names a drive or a hidden stream.
const BARRED_CHARACTERS = process.platform === 'win32' ? /[\0\\:]/ : /\0/;

/** The names along a caller's path, none for the root. A path that could leave the grant fails. */
export function pathToNames(relPath: string): string[] {
  const names = relPath.split('/').filter((name) => name !== '' && name !== '.');
  if (relPath.startsWith('/') || names.includes('..') || BARRED_CHARACTERS.test(relPath)) {
    throw new PathRefusal(`Permission denied: "${relPath}" leaves the granted folder`);
  }
  if (isReservedName(names[0] ?? '')) {
    throw new PathRefusal(`Permission denied: "${LOCAL_FOLDERS_RESERVED_DIR}" is reserved`);
  }
  return names;
}

/** Splits off the last name. Refuses the root, which has none. */
export function splitPath(relPath: string): { parentNames: string[]; name: string } {
  const parentNames = pathToNames(relPath);
  const name = parentNames.pop();
  if (name === undefined) throw new PathRefusal('The path must name something inside the grant');
  return { parentNames, name };
}

/** Whether this is the reserved folder's name, in upper or lower case, which many file systems do not tell apart. */
export function isReservedName(name: string): boolean {
  return name.toLowerCase() === LOCAL_FOLDERS_RESERVED_DIR;
}

export function isAtOrUnder(relPath: string, folderPath: string): boolean {
  return folderPath === '' || relPath === folderPath || relPath.startsWith(`${folderPath}/`);
}

export class PathRefusal extends Error {}

/** Fails a call in a folder whose disk was taken out. The folder's place may still be there. */
export class MissingDisk extends Error {}

export function isMissing(error: unknown): boolean {
  if (error instanceof MissingDisk) return true;
  return ['ENOENT', 'ENOTDIR'].includes(systemCodeOf(error) ?? '');
}

const REASONS_BY_CODE: Readonly<Record<string, string>> = {
  ENOENT: 'no such file or folder',
  ENOTDIR: 'not a folder',
  EISDIR: 'it is a folder',
  EACCES: 'the system denies access',
  EPERM: 'the system denies access',
  ELOOP: 'it is a link',
  ENOSPC: 'the disk is full',
  EBUSY: 'it is in use, or another disk is mounted there',
  EXDEV: 'another disk is mounted there',
  EROFS: 'the disk is read-only',
  ENAMETOOLONG: 'the name is too long',
};

/** Says in our own words what failed at the path: the system's text names paths that are not the caller's. */
export function failureAt(relPath: string, error: unknown): unknown {
  const code = systemCodeOf(error);
  const place = relPath ? `"${relPath}"` : 'The granted folder';
  return code ? new Error(`${place}: ${REASONS_BY_CODE[code] ?? code}`) : error;
}

export function systemCodeOf(error: unknown): string | undefined {
  return error instanceof Error && 'syscall' in error && 'code' in error
    ? String(error.code)
    : undefined;
}
