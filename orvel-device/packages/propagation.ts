// A release that its author has signed spreads from any of the user's stores into the personal store and every group in
// which the user is an Admin, if that has approved the package. It never adds a package.

import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { packageVersionPromotionTargets } from '../../sdk/contracts/system/package-rules';
import type { FileRow } from '../../sdk/data/files/file-row';
import { Files } from '../../sdk/data/files/files-table';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { repinOrvelCoreIfRevoked } from '../../sdk/data/packages/core-repin';
import { Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deletedAt } from '../store/past-versions';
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
   * The releases that were spread already: our own copies come as events too. A key has the id, tag and signature,
   * since a beta made stable keeps its id, and a forged row must not stand for the real one.
   */
  const handledKeys = new Set<string>();
  /** Synchronisation may bring a version's row long before the rows of its files. */
  const lackingFiles = new Set<Release>();

  async function spread(release: Release): Promise<void> {
    const { packageVersionId } = release.version;
    lackingFiles.add(release); // before the files are looked for, since their rows may arrive meanwhile
    const isDeleted = !(await PackageVersions(release.source).get(packageVersionId));
    if (isDeleted || (await propagateToTargets(release))) lackingFiles.delete(release);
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
  const targets = await findTargets(userContext);
  const groups = [...userContext.groupDataContexts.values()].sort((first, second) =>
    first.dataContextId.localeCompare(second.dataContextId),
  );
  const found: { target: DataContext; version: PackageVersion; isCopied: boolean }[] = [];
  for (const source of [userContext.userDataContext, ...groups]) {
    // A damaged store says so elsewhere, and must not keep the releases of the others back.
    const versions = await PackageVersions(source)
      .list()
      .catch(() => []);
    for (const version of versions.filter(isPropagatable)) {
      for (const target of targets.filter((store) => store !== source)) {
        const outcome = await copyVersion(version, source, target).catch((error) => {
          console.error(`[propagation] Error backfilling ${version.packageVersionId}:`, error);
        });
        const isCopied = outcome === 'copied';
        // Nobody else selects it in the personal store, if this device was quit or lacked the code after copying it.
        const isUnfinished = outcome === 'present' && !target.groupId;
        if (isCopied || isUnfinished) found.push({ target, version, isCopied });
      }
    }
  }

  const selectedIdsByKey = new Map<string, string | undefined>();
  const results: PropagationResult[] = [];
  for (const { target, version: release, isCopied } of found) {
    const { packageId, packageVersionId, version, versionTag } = release;
    const groupId = target.dataContextId;
    const key = `${groupId}:${packageId}`;
    if (!selectedIdsByKey.has(key)) {
      const selectedId = await activate(target, packageId).catch((error) => {
        console.error(`[propagation] Could not update ${packageId} in ${groupId}:`, error);
        return undefined;
      });
      selectedIdsByKey.set(key, selectedId);
    }
    if (!isCopied) continue;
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

/** Answers false while the source has yet to get the files. */
async function propagateToTargets({ version, source }: Release): Promise<boolean> {
  const targets = (await findTargets(source.userContext)).filter((store) => store !== source);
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
    const stored = await PackageVersions(target).get(version.packageVersionId);
    // A group's dev version under a release's id is there to keep that release out, and is replaced. The user's own stays.
    const isInTheWay = target.groupId && stored?.versionTag === 'dev';
    const present = isInTheWay ? undefined : stored;
    if (present && !isPromotionOf(present, version)) return 'present';
    const approved = await readApprovedPackage(target, version.packageId);
    if (!approved) return 'refused';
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
    if (!target.groupId && (await isDecidedOn(target, packageVersionId))) return 'refused';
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

/**
 * Whether the user has deleted the version from their own store, or selected it, though it is not here. Any member could
 * bring a deleted release back, by signing it anew. And under the id of a selected one, another's would get its privileges.
 */
async function isDecidedOn(store: DataContext, packageVersionId: string): Promise<boolean> {
  if ((await deletedAt(PackageVersions(store), packageVersionId)) !== undefined) return true;
  return !!(await Packages(store).findOne({ activePackageVersionId: packageVersionId }));
}

/** Answers the version that the group has moved to, if it has. */
async function activate(target: DataContext, packageId: string): Promise<string | undefined> {
  const { activated, activePackageVersionId } = await inPackageTurn(target, packageId, () =>
    activateBestEligibleVersion(target, { packageId }),
  );
  return activated ? activePackageVersionId : undefined;
}

/** The rows of the version's bundles in the source, if all are there with the hashes that the version names. */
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

async function findTargets(userContext: UserContext): Promise<DataContext[]> {
  return [userContext.userDataContext, ...(await findAdminGroups(userContext))];
}

export async function findAdminGroups(userContext: UserContext): Promise<DataContext[]> {
  const groups = [...userContext.groupDataContexts.values()];
  const answers = await Promise.all(
    groups.map((group) => hasRole(group, GroupMemberRole.Admin).catch(() => false)),
  );
  return groups.filter((_, index) => answers[index]);
}

export function isPropagatable({ packageAuthorSignature, versionTag }: PackageVersion): boolean {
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
