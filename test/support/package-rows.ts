/*
 * Makes unsigned package and version rows filled with defaults, each overridable through
 * `changes`. Ids are new on every call, so a version belongs to a given package only when the
 * caller passes that package's `packageId`. A key present with the value undefined also replaces
 * its default.
 */
import type { Package } from '../../sdk/data/packages/packages';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import type { Unsigned } from '../../sdk/data/signing/signed-save';
import { newid } from '../../sdk/util/ids';

export function packageRow(changes?: Partial<Package>): Unsigned<Package> {
  const names = { name: 'Notes', description: '', publishPublicKey: '' };
  return { packageId: newid(), createdBy: newid(), ...names, ...changes };
}

export function packageVersionRow(changes?: Partial<PackageVersion>): Unsigned<PackageVersion> {
  return {
    packageVersionId: newid(),
    packageId: newid(),
    version: '1.0.0',
    packageVersionHash: 'version-hash',
    packageBundleFileId: newid(),
    packageBundleFileHash: 'bundle-hash',
    createdBy: newid(),
    createdAt: '2024-01-01T00:00:00.000Z',
    ...changes,
  };
}
