import type { DataContext } from '../../sdk/context/data-context';
import { computeFileHash } from '../../sdk/data/files/file-hash';
import { Files } from '../../sdk/data/files/files-table';
import { computePackageVersionHash } from '../../sdk/data/packages/version-rules';
import type { PackageVersion } from '../../sdk/data/packages/versions';

/** The texts of one build. An empty one counts as absent. */
export interface PackageBundles {
  packageBundle: string;
  routesBundle?: string;
  uiBundle?: string;
}

export type BundleHashes = Pick<
  PackageVersion,
  'packageBundleFileHash' | 'routesBundleFileHash' | 'uiBundleFileHash'
>;

export const BUNDLE_KINDS = ['package', 'routes', 'ui'] as const;

/** The names of a build's files in a package's `dist`, in a tarball, and after the package's id in a store. */
export const BUNDLE_FILE_NAMES = {
  package: 'package.bundle.js',
  routes: 'routes.bundle.js',
  ui: 'uis.bundle.js',
} as const;

export function hashBundles({
  packageBundle,
  routesBundle,
  uiBundle,
}: PackageBundles): BundleHashes {
  return {
    packageBundleFileHash: computeFileHash(packageBundle),
    ...(routesBundle && { routesBundleFileHash: computeFileHash(routesBundle) }),
    ...(uiBundle && { uiBundleFileHash: computeFileHash(uiBundle) }),
  };
}

export function hasSameBundles(first: BundleHashes, second: BundleHashes): boolean {
  return versionHashOf('', first) === versionHashOf('', second);
}

export function versionHashOf(version: string, hashes: BundleHashes): string {
  const [packageHash = '', ...others] = BUNDLE_KINDS.map((kind) => hashes[`${kind}BundleFileHash`]);
  return computePackageVersionHash(version, undefined, packageHash, others[0], others[1]);
}

/**
 * Whether the store has the very bytes that the version names. In a group, any Writer can store a dev
 * version anew with the same hashes and other files, which would then be released in its author's name.
 */
export async function hasStoredBundles(
  dataContext: DataContext,
  version: PackageVersion,
): Promise<boolean> {
  if (!dataContext.groupId) return true;
  for (const kind of BUNDLE_KINDS) {
    const [fileId, hash] = [version[`${kind}BundleFileId`], version[`${kind}BundleFileHash`]];
    if (!hash) continue;
    const bytes =
      fileId &&
      (await Files(dataContext)
        .getFileContents(fileId)
        .catch(() => undefined));
    if (!bytes || computeFileHash(bytes) !== hash) return false;
  }
  return true;
}

/** Stores the bundles as files, and answers the fields of a version row that follow from them. */
export async function saveBundles(
  dataContext: DataContext,
  { packageId, version }: Pick<PackageVersion, 'packageId' | 'version'>,
  { packageBundle, routesBundle, uiBundle }: PackageBundles,
) {
  const save = (text: string, name: string) =>
    saveBundleFile(dataContext, text, `${packageId}-${name}`);
  const code = await save(packageBundle, BUNDLE_FILE_NAMES.package);
  const routes = routesBundle ? await save(routesBundle, BUNDLE_FILE_NAMES.routes) : undefined;
  const ui = uiBundle ? await save(uiBundle, BUNDLE_FILE_NAMES.ui) : undefined;
  const files = {
    packageBundleFileId: code.fileId,
    packageBundleFileHash: code.fileHash,
    ...(routes && { routesBundleFileId: routes.fileId, routesBundleFileHash: routes.fileHash }),
    ...(ui && { uiBundleFileId: ui.fileId, uiBundleFileHash: ui.fileHash }),
  };
  return { packageId, version, packageVersionHash: versionHashOf(version, files), ...files };
}

export async function saveBundleFile(
  dataContext: DataContext,
  text: string,
  name: string,
): Promise<{ fileId: string; fileHash: string }> {
  // The collector knows bundles by this type and `keep`, and deletes those that no version names any more.
  const metadata = { name, mimeType: 'application/javascript', keep: false };
  const { fileId, fileHash } = await Files(dataContext).saveFile(metadata, text);
  return { fileId, fileHash };
}
