import type { DataContext } from '../../sdk/context/data-context';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { BUNDLE_KINDS } from './bundle-files';
import { hasRole } from './contexts';
import { goneRowsOf, keepGoneRow } from './gone-rows';

/**
 * Puts back the rows of bundles that a version of the package names. Any Writer's device may delete such a row, as
 * the collector does once no version names it, and a delete does not tell why.
 */
export async function restoreNamedBundles(
  dataContext: DataContext,
  packageId: string,
): Promise<void> {
  if (!dataContext.groupId) return;
  const files = Files(dataContext);
  const versions = await PackageVersions(dataContext).list({ packageId });
  const fileIds = [...new Set(versions.flatMap(bundleIdsOf))];
  const stored = await files.list({ fileId: { $in: fileIds } });
  const storedIds = new Set(stored.map(({ fileId }) => fileId));
  const missingIds = fileIds.filter((fileId) => !storedIds.has(fileId));
  // Nobody would take a Reader's row, and the stores would differ for good.
  if (missingIds.length === 0 || !(await hasRole(dataContext, GroupMemberRole.Writer))) return;
  const gone = await goneRowsOf(dataContext, Files);
  for (const fileId of missingIds) {
    const row = gone.get(fileId);
    if (row) await files.saveFileRecord(row);
  }
}

/** Keeps a deleted file's row if it is a bundle of a version, and answers the packages that it belongs to. */
export async function keepNamedBundle(dataContext: DataContext, file: FileRow): Promise<string[]> {
  // A version may have been deleted just before, and come back.
  const gone = await goneRowsOf(dataContext, PackageVersions, file.fileId);
  const $or = BUNDLE_KINDS.map((kind) => ({ [`${kind}BundleFileId`]: file.fileId }));
  const naming = [...(await PackageVersions(dataContext).list({ $or })), ...gone.values()];
  if (naming.length > 0) await keepGoneRow(dataContext, Files, file);
  return naming.map(({ packageId }) => packageId);
}

function bundleIdsOf(version: PackageVersion): string[] {
  return BUNDLE_KINDS.flatMap((kind) => version[`${kind}BundleFileId`] || []);
}
