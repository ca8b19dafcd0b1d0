/*
 * Reads and edits what a package's folder says about itself, loads its built bundles, and works
 * out which folder on this device belongs to a package id. The search first collects likely places
 * from stored paths and the package's name, then takes the first that has a "package.json". That
 * is only a guess, so the stricter lookup also compares the id inside that file before it trusts
 * the folder.
 */
import { z } from 'zod';
import type { DataContext } from '../../../sdk/context/data-context';
import { withoutLogin } from '../../../sdk/contracts/system/package-rules';
import { Packages } from '../../../sdk/data/packages/packages';
import { readStoredPackageLocalPath } from '../../../sdk/data/packages/preferences';
import { camelCaseToHyphens } from '../../../sdk/util/text';
import { BUNDLE_FILE_NAMES, type PackageBundles } from '../bundle-files';
import { otherDataContexts } from '../contexts';
import type { IPackageInstallerDeps } from '../installer-deps';

export interface PackageInfo {
  packageId?: string;
  name: string;
  version?: string;
  description?: string;
  /** The address of the folder's git origin, without a login. */
  remoteRepo?: string;
}

export const DEFAULT_PACKAGE_VERSION = '0.0.1';

/**
 * An empty or wrongly typed value counts as absent and does not fail the whole parse: a version of
 * 3 or "" gives undefined.
 */
const text = z.string().min(1).optional().catch(undefined);
const packageJsonSchema = z.object({
  name: text,
  version: text,
  description: text,
  orvel: z.object({ packageId: text }).optional().catch(undefined),
});

/** Fails when the folder has no readable "package.json". */
export async function getPackageInfo(
  deps: IPackageInstallerDeps,
  folder: string,
): Promise<PackageInfo> {
  const info = await describeFolder(deps, folder);
  // A folder without a repository or an origin, or a device without git, just leaves the address
  // undefined.
  return { ...info, remoteRepo: await readGitOrigin(deps, folder).catch(() => undefined) };
}

/** All of `getPackageInfo` that takes no program to find out. */
export async function describeFolder(
  { fs, resolvePath }: IPackageInstallerDeps,
  folder: string,
): Promise<PackageInfo> {
  const path = resolvePath(folder, 'package.json');
  if (!(await fs.exists(path))) throw new Error(`There is no package.json in ${folder}`);
  // Object() turns a file that holds only null into an empty object, so the name becomes
  // "unknown".
  const json = Object(await fs.readJson(path));
  const { orvel, name = 'unknown', version, description } = packageJsonSchema.parse({ ...json });
  // A README is optional; without a paragraph in it, the description from "package.json" is used.
  const readme = await fs.readFile(resolvePath(folder, 'README.md')).catch(() => '');
  return {
    packageId: orvel?.packageId,
    name,
    version,
    description: firstParagraph(readme) || description,
  };
}

async function readGitOrigin({ shell }: IPackageInstallerDeps, cwd: string) {
  const { stdout } = await shell.exec('git', ['remote', 'get-url', 'origin'], { cwd });
  return withoutLogin(stdout.trim()) || undefined;
}

export async function editPackageJson(
  { fs, resolvePath }: IPackageInstallerDeps,
  folder: string,
  packageId: string,
  members: Record<string, unknown> = {},
): Promise<void> {
  const path = resolvePath(folder, 'package.json');
  const json = Object(await fs.readJson(path));
  // The order matters: given members replace those in the file, but "orvel" comes last, so they
  // cannot replace the id. Other keys already under "orvel" are kept.
  const edited = { ...json, ...members, orvel: { ...json.orvel, packageId } };
  await fs.writeFile(path, `${JSON.stringify(edited, null, 2)}\n`);
}

export async function readBundles(
  { fs, resolvePath }: IPackageInstallerDeps,
  folder: string,
): Promise<PackageBundles> {
  const pathOf = (name: string) => resolvePath(folder, 'dist', name);
  // A missing file gives undefined. Only the package bundle is required; the routes and UI bundles
  // may be absent.
  const read = async (path: string) => ((await fs.exists(path)) ? fs.readFile(path) : undefined);
  const path = pathOf(BUNDLE_FILE_NAMES.package);
  const packageBundle = await read(path);
  if (packageBundle === undefined) {
    throw new Error(`Required bundle not found: ${path}. Run 'npm run build' first.`);
  }
  return {
    packageBundle,
    routesBundle: await read(pathOf(BUNDLE_FILE_NAMES.routes)),
    uiBundle: await read(pathOf(BUNDLE_FILE_NAMES.ui)),
  };
}

/** The folder where the package's source is, or else would be. It may be missing, or another's. */
export async function getPackageLocalPath(
  packageId: string,
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
): Promise<string> {
  const { fs, resolvePath, packagesRootDir } = deps;
  const candidates: string[] = [];
  // Candidates go in order of preference: the path stored in this context, those stored in the
  // others, then a folder named after the package.
  for (const context of [dataContext, ...otherDataContexts(dataContext)]) {
    const stored = await readStoredPackageLocalPath(packageId, context);
    // The root that holds the packages is not taken as the folder of a single one.
    if (stored && stored !== packagesRootDir) candidates.push(resolvePath(stored));
  }
  const row = await Packages(dataContext).get(packageId);
  const words = row?.name.replace(/[^a-zA-Z0-9]+/g, ' ').trim();
  if (row) candidates.push(resolvePath(packagesRootDir, camelCaseToHyphens(words)));
  for (const folder of candidates) {
    if (await fs.exists(resolvePath(folder, 'package.json'))) return folder;
  }
  // If no candidate has a "package.json", the first is still returned, though it may not exist.
  // Callers must check.
  return candidates[0] ?? resolvePath(packagesRootDir);
}

/** The folder that holds this package's source, not that of another package of the same name. */
export async function findPackageFolder(
  packageId: string,
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
): Promise<string | undefined> {
  const folder = await getPackageLocalPath(packageId, dataContext, deps);
  if (!(await deps.fs.exists(deps.resolvePath(folder, 'package.json')))) return undefined;
  // A folder whose "package.json" names no id is refused too, as undefined never equals the id.
  return (await describeFolder(deps, folder)).packageId === packageId ? folder : undefined;
}

/**
 * Skips headings and blank lines until text starts, then stops at the next of either: "# Title",
 * "", "One", "two", "", "More" gives "One two".
 */
function firstParagraph(markdown: string): string {
  const taken: string[] = [];
  for (const line of markdown.split('\n')) {
    if (line.trim() && !line.startsWith('#')) taken.push(line.trim());
    else if (taken.length > 0) break;
  }
  return taken.join(' ');
}
