import { keyOfContract } from '../contracts/contract-key';
import { contractShapeChanges, jsonForm } from '../contracts/registry/shape-changes';
import { isNewerVersion, releasedVersionWithNumber } from '../data/packages/version-rules';
import { PackageVersions } from '../data/packages/versions';
import { isolatedContractToDefinition } from '../package-runtime/artifact/definition';
import type { IsolatedPackageManifest } from '../package-runtime/artifact/types';
import { type PackageBuild, readManifest } from './bundles';

/**
 * Two Admins who have not heard of each other can release different builds under one number, with
 * different shapes of the same contract. The group then chooses one, and a device may have run the
 * other. Answers whether this is such a release, or a later one that keeps to such a release's shapes.
 */
export async function hasRival({ dataContext, row, version, artifact }: PackageBuild) {
  if (version.versionTag === 'dev') return false; // its author is held to what has been released
  const { packageId } = row;
  const versions = await PackageVersions(dataContext).list({ packageId });
  const rivals = versions.filter(
    (other) =>
      other.versionTag !== 'dev' &&
      !isNewerVersion(version.version, other.version) &&
      releasedVersionWithNumber(versions, other),
  );
  if (rivals.some(({ packageVersionId }) => packageVersionId === version.packageVersionId))
    return true;
  for (const rival of rivals) {
    const manifest = await readManifest({ dataContext, row, version: rival });
    if (manifest && hasSameContracts(manifest, artifact.manifest)) return true;
  }
  return false;
}

function hasSameContracts(before: IsolatedPackageManifest, after: IsolatedPackageManifest) {
  const definitionsOf = ({ provides, tables }: IsolatedPackageManifest) =>
    provides.map((contract) => jsonForm(isolatedContractToDefinition(contract, tables)));
  const beforeByKey = new Map(definitionsOf(before).map((each) => [keyOfContract(each), each]));
  return definitionsOf(after).every((definition) => {
    const earlier = beforeByKey.get(keyOfContract(definition));
    return earlier && contractShapeChanges(earlier, definition).length === 0;
  });
}
