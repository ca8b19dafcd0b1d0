/*
 * Carries a package between two data contexts in order of dependence: the bundle files, then the
 * version that refers to them, then the package row that selects this version. If a step throws,
 * the later ones do not run, so a failed copy writes no package row. Nothing here undoes the steps
 * already done.
 */
import type { DataContext } from '../../context/data-context';
import type { SaveOptions } from '../../orm/types';
import { ASKED } from '../../orm/unasked';
import { Files } from '../files/files-table';
import { type Package, Packages } from './packages';
import { type PackageVersion, PackageVersions } from './versions';

/** Copies the package with its selected version, both signed anew. Other versions stay behind. */
export async function copyPackageToAnotherDataContext(
  packageId: string,
  from: DataContext,
  to: DataContext,
  decidedBy: SaveOptions = ASKED,
): Promise<Package> {
  const row = await Packages(from).get(packageId);
  if (!row) throw new Error(`Package ${packageId} not found in fromDataContext`);
  const { activePackageVersionId } = row;
  const version =
    activePackageVersionId && (await PackageVersions(from).get(activePackageVersionId));
  if (version) {
    await copyBundleRecords(version, from, to);
    // `restoreIfDeleted` follows the spread, so it wins over whatever the caller's options say.
    await PackageVersions(to).signAndSave(version, { ...decidedBy, restoreIfDeleted: true });
  }
  return Packages(to).signAndSave(row, { ...decidedBy, restoreIfDeleted: true });
}

async function copyBundleRecords(
  version: PackageVersion,
  from: DataContext,
  to: DataContext,
): Promise<void> {
  const fileIdsByLabel = {
    'Version package bundle': version.packageBundleFileId,
    'Version routes bundle': version.routesBundleFileId,
    'Version UI bundle': version.uiBundleFileId,
  };
  // Bundles without a file id are skipped. A record that the source lacks causes a warning, and
  // the copy goes on.
  for (const [label, fileId] of Object.entries(fileIdsByLabel)) {
    if (!fileId) continue;
    const file = await Files(from).get(fileId);
    if (file) await Files(to).saveFileRecord(file, from);
    else console.warn(`${label} file ${fileId} not found in source context`);
  }
}
