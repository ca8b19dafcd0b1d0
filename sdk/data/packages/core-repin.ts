import type { DataContext } from '../../context/data-context';
import { UNASKED } from '../../orm/unasked';
import { orvelCorePublishPublicKey } from '../../system/core-package';
import { orvelCorePackageId } from '../../system/ids';
import { isRevokedPublisherKey } from './author';
import { type Package, Packages } from './packages';

/** The release's own keys if absent. */
export interface RepinOptions {
  currentPublicKey?: string;
  revokedPublicKeys?: readonly string[];
}

/** The one case in which a pinned publisher key is replaced: a withdrawn key of the core package. */
export function needsOrvelCoreRepin(
  { packageId, publishPublicKey }: Package,
  { currentPublicKey = orvelCorePublishPublicKey, revokedPublicKeys }: RepinOptions = {},
): boolean {
  if (packageId !== orvelCorePackageId || !currentPublicKey) return false;
  return (
    publishPublicKey !== currentPublicKey &&
    isRevokedPublisherKey(publishPublicKey, revokedPublicKeys)
  );
}

/** Answers the row to use from now on. Never fails: a member below Admin may not save it. */
export async function repinOrvelCoreIfRevoked(
  dataContext: DataContext,
  row: Package,
  options: RepinOptions = {},
): Promise<Package> {
  const { currentPublicKey: publishPublicKey = orvelCorePublishPublicKey } = options;
  if (!publishPublicKey || !needsOrvelCoreRepin(row, options)) return row;
  const { dataContextId } = dataContext;
  try {
    const repinned = await Packages(dataContext).signAndSave({ ...row, publishPublicKey }, UNASKED);
    console.warn(
      `[orvel-core-trust-anchor] Replaced revoked orvel-core publisher key in ${dataContextId}`,
    );
    return repinned;
  } catch (error) {
    console.error(
      `[orvel-core-trust-anchor] Could not re-pin orvel-core in ${dataContextId}:`,
      error,
    );
    return row;
  }
}

export async function repinInstalledOrvelCoreIfRevoked(
  dataContext: DataContext,
  options?: RepinOptions,
): Promise<Package | undefined> {
  const row = await Packages(dataContext).get(orvelCorePackageId);
  return row && repinOrvelCoreIfRevoked(dataContext, row, options);
}
