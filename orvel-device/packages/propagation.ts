// A release that its author has signed spreads from any of the user's stores into every group in
// which the user is an Admin and which has approved that package. It never adds a package.

import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { packageVersionPromotionTargets } from '../../sdk/contracts/system/package-rules';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { Groups } from '../../sdk/data/groups/groups';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { repinOrvelCoreIfRevoked } from '../../sdk/data/packages/core-repin';
import { getEffectivePackagePrefs } from '../../sdk/data/packages/preferences';
import { isFollowedBy, releasedVersionWithNumber } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { GroupMemberRole } from '../../sdk/system/levels';
import { joinNames } from '../../sdk/util/text';
import { BUNDLE_KINDS, hasSameBundles, versionHashOf } from './bundle-files';
import { hasRole, inPackageTurn, releaseSaveOptions } from './contexts';
import { activateBestEligibleVersion, readApprovedPackage } from './follow-rules';

export interface PropagationResult {
  groupId: string;
  packageId: string;
  packageVersionId: string;
  version: string;
  versionTag: string;
  /** The group has moved its selection to this version. */
  activated: boolean;
}

type CopyOutcome = 'copied' | 'present' | 'refused' | 'missing-files';

interface Release {
  readonly version: PackageVersion;
  readonly source: DataContext;
}

/** Spreads each release when its row changes. It ends with the user context. */
export async function propagatePvOnChanged(given?: UserContext): Promise<void> {
  const userContext = given ?? (await getUserContext());
  /**
   * The releases that were spread already: our own copies come as events too. By id, tag and signature, since a
   * promoted version keeps its id, and a forged row must not stand for the real one.
   */
  const handledKeys = new Set<string>();
  /** Synchronisation may bring a version's row long before the rows of its files. */
  const lackingFiles = new Set<Release>();

  async function spread(release: Release): Promise<void> {
    const { packageVersionId } = release.version;
    lackingFiles.add(release); // first, or the rows could slip by
    const isDeleted = !(await PackageVersions(release.source).get(packageVersionId));
    if (isDeleted || (await propagateToAdminGroups(release))) lackingFiles.delete(release);
    else console.warn(`[propagation] missing files for ${packageVersionId}, retrying...`);
  }
  function spreadInBackground(release: Release): void {
    spread(release).catch((error) => {
      if (userContext.disposed) return;
      const { packageVersionId } = release.version;
      console.error(`[propagation] Unhandled error for ${packageVersionId}:`, error);
    });
  }

  userContext.subscribeToDataChangedAcrossAllGroups<FileRow>(
    Files(userContext.userDataContext),
    ({ dataContext, data: { dataObject: file } }) => {
      for (const release of lackingFiles) {
        const isItsFile = BUNDLE_KINDS.some(
          (kind) => release.version[`${kind}BundleFileId`] === file.fileId,
        );
        if (isItsFile && release.source === dataContext) spreadInBackground(release);
      }
    },
  );
  userContext.subscribeToDataChangedAcrossAllGroups<PackageVersion>(
    PackageVersions(userContext.userDataContext),
    (change) => {
      const { op, dataObject: version } = change.data;
      const key = `${version.packageVersionId}:${version.versionTag}:${version.packageAuthorSignature}`;
      if (op === 'delete' || !isPropagatable(version) || handledKeys.has(key)) return;
      handledKeys.add(key);
      spreadInBackground({ version, source: change.dataContext });
    },
  );
}

/** Spreads the releases that are stored already. */
export async function discoverAndPropagateVersions(
  userContext: UserContext,
): Promise<PropagationResult[]> {
  const targets = await findAdminGroups(userContext);
  const groups = [...userContext.groupDataContexts.values()].sort((first, second) =>
    first.dataContextId.localeCompare(second.dataContextId),
  );
  const copies: { target: DataContext; version: PackageVersion }[] = [];
  for (const source of targets.length > 0 ? [userContext.userDataContext, ...groups] : []) {
    // A damaged store says so elsewhere, and must not keep the releases of the others back.
    const versions = await PackageVersions(source)
      .list()
      .catch(() => []);
    for (const version of versions.filter(isPropagatable)) {
      for (const target of targets.filter((group) => group !== source)) {
        const outcome = await copyVersion(version, source, target).catch((error) => {
          console.error(`[propagation] Error backfilling ${version.packageVersionId}:`, error);
        });
        if (outcome === 'copied') copies.push({ target, version });
      }
    }
  }

  const selectedIdsByKey = new Map<string, string | undefined>();
  const results: PropagationResult[] = [];
  for (const { target, version: copied } of copies) {
    const { packageId, packageVersionId, version, versionTag } = copied;
    const groupId = target.dataContextId;
    const key = `${groupId}:${packageId}`;
    if (!selectedIdsByKey.has(key)) {
      const selectedId = await activate(target, packageId).catch((error) => {
        console.error(`[propagation] Could not update ${packageId} in ${groupId}:`, error);
        return undefined;
      });
      selectedIdsByKey.set(key, selectedId);
    }
    const activated = selectedIdsByKey.get(key) === packageVersionId;
    results.push({
      groupId,
      packageId,
      packageVersionId,
      version,
      versionTag: versionTag || 'stable',
      activated,
    });
  }
  return results;
}

/** Names the groups that refuse a release because they know the package by another signing key. */
export async function otherKeyWarning(
  source: DataContext,
  version: PackageVersion,
): Promise<string | undefined> {
  const { packageId, packageVersionId, packageAuthorSignature } = version;
  const warnings: string[] = [];
  for (const target of packageAuthorSignature ? await findAdminGroups(source.userContext) : []) {
    const approved = await readApprovedPackage(target, packageId);
    if (!approved || (await PackageVersions(target).get(packageVersionId))) continue;
    if (verifyPackageAuthorSignature(version, approved.publishPublicKey).valid) continue;
    const inGroup = `-c ${target.dataContextId}`;
    warnings.push(
      `The group ${target.dataContextId} goes by another signing key, so this release does not reach it. To release it there, run: orvel packages reload ${packageId} ${inGroup}, and then promote the dev version that it stores, with ${inGroup} too.`,
    );
  }
  return warnings.join('\n') || undefined;
}

/** Names the groups that pass a release over because they have another one of the same number. */
export async function takenNumberWarning(
  release: PackageVersion,
  source: DataContext,
): Promise<string | undefined> {
  if (!isPropagatable(release)) return undefined;
  const { packageId, version } = release;
  const { userDataContext } = source.userContext;
  const names: string[] = [];
  for (const group of await findAdminGroups(source.userContext)) {
    if (group === source) continue;
    const versions = await PackageVersions(group).list({ packageId });
    if (!releasedVersionWithNumber(versions, release)) continue;
    if (!(await readApprovedPackage(group, packageId))) continue;
    const row = await Groups(userDataContext).get(group.dataContextId);
    names.push(row?.name ?? group.dataContextId);
  }
  if (names.length === 0) return undefined;
  return `${joinNames(names)} already had another v${version}, and keeps it. To update it there, bump the version in package.json, rebuild, reload, and release again.`;
}

/** Names the groups that would take the release, but stay where somebody has pinned them, or gone back to. */
export async function pinnedGroupsWarning(
  release: PackageVersion,
  source: DataContext,
): Promise<string | undefined> {
  if (!isPropagatable(release)) return undefined;
  const { packageId } = release;
  const warnings: string[] = [];
  for (const group of await findAdminGroups(source.userContext)) {
    const row = group === source ? undefined : await readApprovedPackage(group, packageId);
    if (row?.versionFollowRange !== 'pinned') continue;
    const selected = await readPackageVersion(group, row.activePackageVersionId);
    const unpinned = getEffectivePackagePrefs({ ...row, versionFollowRange: 'latest' });
    if (!selected || !isFollowedBy(selected, release, unpinned)) continue;
    const name = await storeNameOf(source.userContext, group.dataContextId);
    warnings.push(
      `${name} is pinned to v${selected.version}, and stays on it. To update it, run: orvel packages activate ${packageId} --group -c ${group.dataContextId}`,
    );
  }
  return warnings.join('\n') || undefined;
}

/** Answers false while the source has yet to get the files. */
async function propagateToAdminGroups({ version, source }: Release): Promise<boolean> {
  const targets = (await findAdminGroups(source.userContext)).filter((group) => group !== source);
  const outcomes = await Promise.all(
    targets.map((target) =>
      propagate(version, source, target).catch((error) => {
        if (source.userContext.disposed) return;
        console.error(
          `[propagation] Failed ${version.packageVersionId} -> ${target.dataContextId}:`,
          error,
        );
      }),
    ),
  );
  return !outcomes.includes('missing-files');
}

async function propagate(
  version: PackageVersion,
  source: DataContext,
  target: DataContext,
): Promise<CopyOutcome> {
  const outcome = await copyVersion(version, source, target);
  if (outcome === 'copied' || outcome === 'present') await activate(target, version.packageId);
  return outcome;
}

function copyVersion(
  version: PackageVersion,
  source: DataContext,
  target: DataContext,
): Promise<CopyOutcome> {
  return inPackageTurn(target, version.packageId, async () => {
    const approved = await readApprovedPackage(target, version.packageId);
    if (!approved) return 'refused';
    const stored = await PackageVersions(target).get(version.packageVersionId);
    // No release has the id of a dev version, so only somebody in its way has stored one there.
    const present = stored?.versionTag === 'dev' ? undefined : stored;
    if (present && !isPromotionOf(present, version)) return 'present';
    const { packageVersionId, signedAt } = version;
    const options = await releaseSaveOptions(target, approved, packageVersionId, signedAt);
    if (!options) return 'refused';
    const { publishPublicKey } = await repinOrvelCoreIfRevoked(target, approved);
    if (!verifyPackageAuthorSignature(version, publishPublicKey).valid) return 'refused';

    if (present) {
      // All that the signature covers, or it would not hold for the target's row.
      const { versionTag, packageAuthorSignature, appNavs, createdBy, createdAt } = version;
      const signed = { versionTag, packageAuthorSignature, appNavs, createdBy, createdAt };
      await PackageVersions(target).signAndSave({ ...present, ...signed }, options);
      return 'copied';
    }
    const files = await findBundleFiles(version, source);
    if (!files) return 'missing-files';
    for (const file of files) await Files(target).saveFileRecord(file, source);
    const { history: _history, signedContextId: _context, signedAt: _at, ...copy } = version;
    const packageVersionHash = versionHashOf(version.version, version);
    await PackageVersions(target).signAndSave(
      { ...copy, packageVersionHash },
      { ...options, restoreIfDeleted: true },
    );
    return 'copied';
  });
}

/** Answers the version that the group has moved to, if it has. */
async function activate(target: DataContext, packageId: string): Promise<string | undefined> {
  const { activated, activePackageVersionId } = await inPackageTurn(target, packageId, () =>
    activateBestEligibleVersion(target, { packageId }),
  );
  return activated ? activePackageVersionId : undefined;
}

/** Nothing unless the source has the row of each bundle, with the hash that the version names. */
async function findBundleFiles(
  version: PackageVersion,
  source: DataContext,
): Promise<FileRow[] | undefined> {
  const files: FileRow[] = [];
  for (const kind of BUNDLE_KINDS) {
    const field = `${kind}BundleFileId` as const;
    const [fileId, hash] = [version[field], version[`${kind}BundleFileHash`]];
    if (!fileId && !hash && kind !== 'package') continue;
    if (!fileId || !hash) {
      console.error(
        `[propagation] Malformed ${field} on ${version.packageVersionId}: id=${fileId}, hash=${hash}`,
      );
      return undefined;
    }
    const file = await Files(source).get(fileId);
    if (!file) return undefined;
    if (file.fileHash !== hash) {
      console.error(
        `[propagation] Hash mismatch on ${field} for ${version.packageVersionId}: expected ${hash}, got ${file.fileHash}`,
      );
      return undefined;
    }
    files.push(file);
  }
  return files;
}

async function findAdminGroups(userContext: UserContext): Promise<DataContext[]> {
  const groups = [...userContext.groupDataContexts.values()];
  const answers = await Promise.all(
    groups.map((group) => hasRole(group, GroupMemberRole.Admin).catch(() => false)),
  );
  return groups.filter((_, index) => answers[index]);
}

function isPropagatable({ packageAuthorSignature, versionTag }: PackageVersion): boolean {
  return !!packageAuthorSignature && versionTag !== 'dev';
}

function isPromotionOf(present: PackageVersion, incoming: PackageVersion): boolean {
  const higherTags: string[] = packageVersionPromotionTargets(present.versionTag || 'stable');
  return (
    higherTags.includes(incoming.versionTag || 'stable') &&
    present.packageId === incoming.packageId &&
    present.version === incoming.version &&
    hasSameBundles(present, incoming)
  );
}
