// The three ways in which a folder becomes a package of a store. They end alike: a signing key,
// a signed row, the folder recorded for this device, and its build installed as the dev version.
import type { DataContext } from '../../../sdk/context/data-context';
import { withoutLogin } from '../../../sdk/contracts/system/package-rules';
import { readLastApproved } from '../../../sdk/data/packages/approval';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { packageLocalPathVar } from '../../../sdk/data/packages/preferences';
import {
  ensurePackageSigningKey,
  PACKAGE_SIGNING_KEY_PREFIX,
  type PackageSigningKeyOptions,
} from '../../../sdk/data/packages/signing-key';
import type { PackageVersion } from '../../../sdk/data/packages/versions';
import { getPersistentVar } from '../../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../../sdk/data/settings/update-variable';
import type { Unsigned } from '../../../sdk/data/signing/signed-save';
import { ASKED, UNASKED } from '../../../sdk/orm/unasked';
import { isSelectionApproved } from '../../../sdk/package-loading/runnable';
import { orvelRootUserId } from '../../../sdk/system/ids';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deepEqual } from '../../../sdk/util/deep-equal';
import { environmentSetting } from '../../../sdk/util/environment';
import { hasIdForm, newid } from '../../../sdk/util/ids';
import { camelCaseToHyphens } from '../../../sdk/util/text';
import { hasRole, inPackageTurn, packageDataContexts } from '../contexts';
import type { IPackageInstallerDeps } from '../installer-deps';
import { assertPackageDevTools, installAndBuild, startRepository } from './dev-tools';
import { deriveRepoSlug, nameToFolderSlug } from './folder-names';
import { installPackageFromBundles } from './install-bundles';
import { makeFolder } from './make-folder';
import { describeFolder, editPackageJson, getPackageInfo, readBundles } from './package-folder';
import { copyTemplate, fillPlaceholders } from './template';

type KeyOptions = Pick<PackageSigningKeyOptions, 'personalContext' | 'resolveSigningPublicKey'> & {
  getKeySeed?(packageId: string): Promise<Uint8Array>;
};

export interface AddedPackage {
  packageId: string;
  localPath: string;
  packageVersion: PackageVersion;
  warning?: string;
}

/** Clones from addresses that begin so, in lower case, arrive enabled. Unset, none does. */
const TRUSTED_PACKAGE_REPO_PREFIX = environmentSetting('ORVEL_TRUSTED_PACKAGE_REPO_PREFIX');

/** Makes a package from the template. A folder that exists is imported instead. */
export async function createPackage(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  options: KeyOptions & { name: string; location?: string; author?: string; templateRepo?: string },
): Promise<AddedPackage & { created: boolean; templateWarning?: string }> {
  const { name, location, author, templateRepo } = options;
  const localPath = location
    ? deps.resolvePath(location)
    : await folderForNew(dataContext, deps, name);
  const made = await makeFolder(deps, localPath, async (folder) => {
    await assertPackageDevTools(deps);
    const [packageId, contractId, appScreenId] = [newid(), newid(), newid()];
    const templateWarning = await copyTemplate(deps, folder, templateRepo);
    await editPackageJson(deps, folder, packageId, {
      name: camelCaseToHyphens(name),
      ...(author && { author }),
      repository: undefined,
    });
    await fillPlaceholders(deps, folder, { name, packageId, contractId, appScreenId });
    await installAndBuild(deps, folder);
    await startRepository(deps, folder);
    return { packageId, templateWarning };
  });
  if (!made) {
    const importOptions = { ...options, location: localPath, displayName: name };
    return { ...(await importExistingPackage(dataContext, deps, importOptions)), created: false };
  }

  const { packageId, templateWarning } = made;
  const place = { packageId, name, localPath };
  const added = await register(dataContext, deps, place, options, () => ({}));
  return { ...added, created: true, templateWarning };
}

export async function importExistingPackage(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  options: KeyOptions & { location: string; displayName?: string },
): Promise<AddedPackage> {
  const localPath = deps.resolvePath(options.location);
  const { packageId, description, remoteRepo, ...info } = await getPackageInfo(deps, localPath);
  if (!packageId || !hasIdForm(packageId)) throw new Error(notAPackage(localPath));
  const name = options.displayName || info.name;
  return register(dataContext, deps, { packageId, name, localPath }, options, () => ({
    // The row's name changes only if the user gives one: the folder's would rename the app for the whole group.
    ...(options.displayName && { name }),
    ...(description && { description }),
    ...(remoteRepo && { remoteRepo }),
  }));
}

export async function clonePackage(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  options: Omit<KeyOptions, 'personalContext'> & {
    remoteRepo: string;
    location?: string;
    skipBuild?: boolean;
    disabled?: boolean;
  },
): Promise<AddedPackage & { remoteRepo: string }> {
  const { remoteRepo: address, location, skipBuild } = options;
  await assertPackageDevTools(deps, { requireNode: !skipBuild });
  const localPath = location
    ? deps.resolvePath(location)
    : deps.resolvePath(deps.packagesRootDir, folderNameOf(address));
  await makeFolder(deps, localPath, async (folder) => {
    await deps.shell.exec('git', ['clone', '--', address, folder]);
    // The id is added before the folder is moved into place: one there without an id would fail every later try.
    const { packageId = '' } = await describeFolder(deps, folder);
    if (!hasIdForm(packageId)) await editPackageJson(deps, folder, newid());
    if (!skipBuild) await installAndBuild(deps, folder);
  });

  const { packageId = '', name, description = '' } = await describeFolder(deps, localPath);
  if (!hasIdForm(packageId)) throw new Error(`${notAPackage(localPath)} (missing orvel.packageId)`);

  const remoteRepo = withoutLogin(address);
  const disabled = options.disabled ?? !isTrustedRepository(remoteRepo);
  const added = await register(
    dataContext,
    deps,
    { packageId, name, localPath },
    { ...options, personalContext: dataContext.userContext.userDataContext },
    (existing) => (existing ? {} : { description, disabled, remoteRepo }),
  );
  return { ...added, remoteRepo };
}

async function register(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  { packageId, name, localPath }: { packageId: string; name: string; localPath: string },
  { personalContext, resolveSigningPublicKey, getKeySeed }: KeyOptions,
  changesOf: (existing?: Package) => Partial<Package>,
): Promise<AddedPackage> {
  const { userDataContext } = dataContext.userContext;
  await readBundles(deps, localPath); // a folder that was never built must leave no row behind
  await inPackageTurn(dataContext, packageId, async () => {
    const packages = Packages(dataContext);
    const stored = await packages.get(packageId);
    // A row that no Admin has approved is ignored: any Writer can add one, with a key and a feed of their choosing.
    const isApproved = !stored || (await isSelectionApproved(stored, dataContext));
    const existing = isApproved ? stored : await readLastApproved(packages, packageId);
    const pinned = existing?.publishPublicKey.trim();
    // Whoever has a key for the package may work on a group's that goes by another. Who has none may have lost this one.
    const hasKey = await getPersistentVar(PACKAGE_SIGNING_KEY_PREFIX + packageId, userDataContext);
    const publishPublicKey =
      (hasKey && pinned) ||
      (await ensurePackageSigningKey({
        personalContext,
        packageId,
        packageName: name,
        // Another group's key is not taken: its Admins would release the next version.
        existingPublishPublicKey:
          pinned || (await Packages(userDataContext).get(packageId))?.publishPublicKey,
        resolveSigningPublicKey,
        getKeySeed: getKeySeed && (() => getKeySeed(packageId)),
      }));
    const fresh = { packageId, name, description: '', createdBy: orvelRootUserId, disabled: false };
    // A stored row is left to Admins: its settings are theirs, and a Writer's signature could stop the app for everybody.
    if (!stored || (await hasRole(dataContext, GroupMemberRole.Admin))) {
      const row: Unsigned<Package> = {
        ...(existing ?? fresh),
        ...changesOf(existing),
        publishPublicKey,
      };
      // A new personal row yields to one from another device, which may be on its way with a release selected.
      const decidedBy = existing || dataContext.groupId ? ASKED : UNASKED;
      // An unchanged row is not signed again: that would overrule whoever has pinned or removed the package since.
      if (!existing || !deepEqual(row, stored))
        await packages.signAndSave(row, { ...decidedBy, restoreIfDeleted: true });
    }
    await updateVariable(packageLocalPathVar(packageId, dataContext), () => localPath);
  });
  const installed = await installPackageFromBundles(dataContext, deps, packageId, { localPath });
  return {
    packageId,
    localPath,
    packageVersion: installed.packageVersion,
    warning: installed.warning,
  };
}

/** Goes past the folders of other packages, installed or not: "C++" and "C#" both ask for "c". */
async function folderForNew(
  dataContext: DataContext,
  deps: IPackageInstallerDeps,
  name: string,
): Promise<string> {
  const wanted = deps.resolvePath(deps.packagesRootDir, nameToFolderSlug(name));
  for (let count = 1; ; count++) {
    const folder = count === 1 ? wanted : `${wanted}-${count}`;
    const source = await describeFolder(deps, folder).catch(() => undefined);
    if (!source?.packageId) return folder;
    const names = await findPackageNames(dataContext, source.packageId);
    // A package that no store knows, such as an earlier account's, has only the name in its folder.
    const isItsOwn =
      names.length > 0 ? names.includes(name) : source.name === camelCaseToHyphens(name);
    if (isItsOwn) return folder;
  }
}

/** The package's names in the user's stores, or those that it had there when it was uninstalled. */
async function findPackageNames(
  { userContext }: DataContext,
  packageId: string,
): Promise<string[]> {
  const rows = packageDataContexts(userContext).map(async (each) => {
    const packages = Packages(each);
    return (await packages.get(packageId)) ?? readLastApproved(packages, packageId);
  });
  return (await Promise.all(rows)).flatMap((row) => row?.name ?? []);
}

function folderNameOf(address: string): string {
  const name = deriveRepoSlug(address);
  if (/^\.{0,2}$|[/\\]/.test(name)) {
    throw new Error(`The address ${withoutLogin(address)} does not end in a repository's name`);
  }
  return name;
}

/** Git follows ".." in an address, which would lead out of the trusted organisation. */
function isTrustedRepository(address: string): boolean {
  if (!TRUSTED_PACKAGE_REPO_PREFIX || /\.\.|%/.test(address)) return false;
  return address.toLowerCase().startsWith(TRUSTED_PACKAGE_REPO_PREFIX);
}

function notAPackage(folder: string): string {
  return `Directory already exists at ${folder} but does not contain a valid Orvel package`;
}
