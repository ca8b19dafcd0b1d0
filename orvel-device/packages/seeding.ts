/*
 * Puts a package into a store from code held in memory, without a folder or a download.
 * `seedPackageInContext` makes sure of the row, saves the bundles, signs a version that refers to
 * them, and signs the row again to select it. The check for an earlier version and all the writes
 * share one turn for the package, so they must stay inside that callback.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { UNASKED } from '../../sdk/orm/unasked';
import { newid } from '../../sdk/util/ids';
import { saveBundles } from './bundle-files';
import { inPackageTurn } from './contexts';
import { loadAndCapture } from './source/install-bundles';

/**
 * Only these fields can be filled in later. A different name, creator or disabled state in the
 * call leaves an existing row as it is.
 */
const FILLED_FIELDS = [
  'description',
  'publishPublicKey',
  'versionFollowRange',
  'followVersionTags',
  'updateUrl',
  'remoteRepo',
] as const;

export type PackageRecordFields = Pick<Package, 'packageId' | 'name' | 'createdBy'> &
  Partial<Pick<Package, (typeof FILLED_FIELDS)[number]>>;

export interface SeedBundle {
  version: string;
  versionTag: string;
  packageBundleCode: string;
  routesBundleCode?: string;
  uiBundleCode?: string;
}

/** Creates the row, or fills its empty fields. What is set is never overwritten. */
export async function ensurePackageRecord(
  dataContext: DataContext,
  fields: PackageRecordFields,
): Promise<Package> {
  const { packageId, name, createdBy } = fields;
  const existing = await Packages(dataContext).get(packageId);
  // An empty string counts as a gap, like a missing value. If the row has a description but no
  // `updateUrl` and the call gives both, only `updateUrl` is filled.
  const gaps = FILLED_FIELDS.filter((field) => fields[field] && !existing?.[field]);
  if (existing && gaps.length === 0) return existing;
  const fresh = {
    packageId,
    name,
    createdBy,
    description: '',
    disabled: false,
    publishPublicKey: '',
  };
  const filled = Object.fromEntries(gaps.map((field) => [field, fields[field]]));
  return Packages(dataContext).signAndSave(
    { ...(existing ?? fresh), ...filled },
    { ...UNASKED, restoreIfDeleted: true },
  );
}

/** Stores and selects a first version from code in memory. False when the store has one already. */
export function seedPackageInContext(
  dataContext: DataContext,
  seed: PackageRecordFields &
    SeedBundle & { packageAuthorSignature?: string; loadAfterSeed?: boolean },
): Promise<boolean> {
  const { packageId, versionTag, packageAuthorSignature, createdBy } = seed;
  return inPackageTurn(dataContext, packageId, async () => {
    const isKnown = await Packages(dataContext).get(packageId);
    // A row without a version does not stop the seeding, so one that broke off after the row was
    // written can be completed by a later call.
    if (isKnown && (await PackageVersions(dataContext).findOne({ packageId }))) return false;
    const row = await ensurePackageRecord(dataContext, seed);
    const version = await PackageVersions(dataContext).signAndSave(
      {
        ...(await saveBundles(dataContext, seed, {
          packageBundle: seed.packageBundleCode,
          routesBundle: seed.routesBundleCode,
          uiBundle: seed.uiBundleCode,
        })),
        packageVersionId: newid(),
        versionTag,
        packageAuthorSignature,
        createdBy,
        createdAt: new Date().toISOString(),
      },
      UNASKED,
    );
    // Selected only once the version is stored, so the row never points to one that is missing.
    const selected = { ...row, activePackageVersionId: version.packageVersionId };
    await Packages(dataContext).signAndSave(selected, UNASKED);
    if (seed.loadAfterSeed) await loadAndCapture(dataContext, version);
    return true;
  });
}
