/*
 * Gives a package's source folder a remote repository by running git and the GitHub CLI in that
 * folder. The package's name is first turned into a repository name, then the repository is
 * created, the current branch is pushed, and the address that git reports is recorded on the
 * package. The record comes last, so a failure on the way leaves it untouched.
 */
import type { IPackageInstallerDeps } from '../../orvel-device/packages/installer-deps';
import { recordRemoteRepo } from '../../orvel-device/packages/package-manager';
import { findPackageFolder } from '../../orvel-device/packages/source/package-folder';
import type { DataContext } from '../../sdk/context/data-context';
import { Packages } from '../../sdk/data/packages/packages';
import { environmentSetting } from '../../sdk/util/environment';
import { errorMessage } from '../../sdk/util/errors';

/** Pushes the package's folder to a new private repository on GitHub, and records its address. */
export async function linkRemoteRepo(
  dataContext: DataContext,
  packageId: string,
  deps: IPackageInstallerDeps,
): Promise<void> {
  const row = await Packages(dataContext).get(packageId);
  if (!row) throw new Error('Package not found');
  // "My App! 2" becomes "My-App--2" and then "my-app--2": inner runs of hyphens stay, while those
  // at the ends go.
  const name = row.name
    .replace(/[^a-zA-Z0-9]/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase();
  // A name such as "!!!" turns into hyphens alone and ends up empty.
  if (!name) throw new Error('Package name must contain a letter or digit to link a repo');
  try {
    const cwd = await findPackageFolder(packageId, dataContext, deps);
    if (!cwd) throw new Error('The package has no source folder on this device');
    // Trimming makes output of nothing but whitespace an empty string, which the status check
    // below relies on.
    const exec = async (program: string, ...args: string[]) =>
      (await deps.shell.exec(program, args, { cwd })).stdout.trim();
    await recordRemoteRepo(dataContext, packageId, await createRepository(name, exec));
  } catch (cause) {
    throw new Error(`Error linking remote repo: Error: ${errorMessage(cause)}`, { cause });
  }
}

/** Makes a repository: the release's organisation has it, or else the user's own account. */
async function createRepository(
  name: string,
  exec: (program: string, ...args: string[]) => Promise<string>,
): Promise<string> {
  // Porcelain status prints nothing for an unchanged tree. Untracked files count as changes too.
  if (await exec('git', 'status', '--porcelain')) {
    throw new Error(
      'Changes exist in the package directory, please commit or stash them before linking remote repo',
    );
  }
  await exec('gh', '--version').catch(() => {
    throw new Error('Github CLI not installed but is required to create remote repo');
  });
  async function createAndPush(fullName: string): Promise<void> {
    await exec('gh', 'repo', 'create', fullName, '--private', '--source=.');
    const branch = await exec('git', 'branch', '--show-current');
    await exec('git', 'push', '--set-upstream', 'origin', branch);
  }
  const organization = environmentSetting('ORVEL_PACKAGE_REPO_ORGANIZATION');
  // If the attempt under `organization/name` fails, the plain `name` is tried, which the GitHub
  // CLI places under the signed-in account. A failure there reaches the caller.
  if (organization) await createAndPush(`${organization}/${name}`).catch(() => createAndPush(name));
  else await createAndPush(name);
  // Asking git gives the right address whichever account took the repository.
  return exec('git', 'remote', 'get-url', 'origin');
}
