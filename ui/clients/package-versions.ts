import { getDefaultDataContext, getUserContext } from '../../sdk/context/current';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { FilesContract } from '../../sdk/contracts/system/file-contents';
import type { PackageResult } from '../../sdk/contracts/system/packages-shape';
import { bytesToText } from '../../sdk/crypto/utf8';
import { getUserRole } from '../../sdk/data/authority/authority';
import type { Package } from '../../sdk/data/packages/packages';
import {
  getEffectivePackagePrefs,
  hasDeviceFollowOverride,
  packagePrefsVar,
  readPackagePrefs,
} from '../../sdk/data/packages/preferences';
import { doesTagMatch } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { FILES_MAX_FILE_BYTES, readWholeFile } from '../../sdk/define/whole-file';
import { parseIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/text';
import { filesContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { ask } from '../base/message-boxes';
import { packagesContract } from './packages';
import { ACTIVE_STORE } from './target-store';

const { tools: files } = hostContract<FilesContract>(filesContractId, 1, ACTIVE_STORE);

export type UpdateLevel = 'major' | 'minor' | 'patch';

export interface VersionStatus {
  activePv: PackageVersion;
  /** The largest step to any of the newer versions. */
  newerLevel?: UpdateLevel;
  newestPv?: PackageVersion;
}

export const updateLevelRank: Readonly<Record<UpdateLevel, number>> = {
  major: 3,
  minor: 2,
  patch: 1,
};

const LEVELS = ['major', 'minor', 'patch'] as const;

/** The versions that are newer than the active one, among those whose tag is followed. */
export async function checkVersionStatus(
  packageId: string,
  activePackageVersionId: string,
  followTags?: string,
): Promise<VersionStatus | undefined> {
  const versions = await PackageVersions().list({ packageId });
  const activePv = versions.find(
    ({ packageVersionId }) => packageVersionId === activePackageVersionId,
  );
  if (!activePv) return undefined;

  const status: VersionStatus = { activePv };
  for (const candidate of versions) {
    const level = levelOfUpdate(activePv, candidate);
    if (!level || !doesTagMatch(activePv.versionTag, candidate.versionTag, followTags)) continue;
    const { newerLevel, newestPv } = status;
    if (!newerLevel || updateLevelRank[level] > updateLevelRank[newerLevel])
      status.newerLevel = level;
    if (!newestPv || levelOfUpdate(newestPv, candidate)) status.newestPv = candidate;
  }
  return status;
}

/** The status of the version that this device is set to run. */
export async function readVersionStatus(row: Package): Promise<VersionStatus | undefined> {
  const prefs = await readPackagePrefs(row.packageId);
  const { activePackageVersionId: activeId, followTags } = getEffectivePackagePrefs(row, prefs);
  return activeId ? checkVersionStatus(row.packageId, activeId, followTags) : undefined;
}

/** Watches a package's versions, and this device's choices among them, for a live query. */
export function watchVersions(packageId: string, onChange: () => void) {
  const choices = packagePrefsVar(packageId).subscribe(onChange);
  return [
    { unsubscribe: () => choices.dispose() },
    PackageVersions().dataChanged.subscribe(({ dataObject }) => {
      if (dataObject.packageId === packageId) onChange();
    }),
  ];
}

/** Whether the user may choose versions for everybody in the active store. False when it cannot be told. */
export function isGroupAdmin(): Promise<boolean> {
  return hasRole(GroupMemberRole.Admin);
}

/** Whether the user has at least this role in the active store. False when it cannot be told. */
export async function hasRole(role: GroupMemberRole): Promise<boolean> {
  try {
    const userContext = await getUserContext();
    const { dataContextId } = userContext.defaultDataContext();
    return (await getUserRole(dataContextId, userContext.userId)) >= role;
  } catch {
    return false;
  }
}

/** Chooses a version: for the group if an Admin chooses a release and this device follows it. Nothing if declined. */
export async function activatePackageVersion(
  packageId: string,
  version: PackageVersion,
): Promise<PackageResult | undefined> {
  const { packageVersionId, versionTag = 'dev' } = version;
  if (versionTag !== 'dev' && !(await mayLeaveSandbox(version))) return undefined;
  const prefs = await readPackagePrefs(packageId);
  const isForGroup =
    versionTag !== 'dev' && !hasDeviceFollowOverride(prefs) && (await isGroupAdmin());
  return packagesContract.tools.activatePackageVersion({
    packageId,
    packageVersionId,
    scope: isForGroup ? 'group' : 'device',
  });
}

/** Asks before something runs outside the sandbox. A group's app asks each member itself, when they first open it. */
export async function acceptsAllRights(what: string): Promise<boolean> {
  if ((await getDefaultDataContext()).groupId) return true;
  return ask(
    `${what} could do all that you can on all your computers, such as changing your files or running programs. Go on only if you trust the author.`,
  );
}

/** Asks before a version runs outside the sandbox, unless its package does so already. */
async function mayLeaveSandbox(version: PackageVersion): Promise<boolean> {
  if ((await getDefaultDataContext()).groupId || (await isSandboxed(version))) return true;
  const { state } = (await packagesContract.tools.getPackage({ packageId: version.packageId }))
    .package;
  return state?.running?.executionMode === 'privileged' || acceptsAllRights(`v${version.version}`);
}

/** Whether a version runs in the sandbox. One whose files have yet to come counts as such: nearly all do. */
async function isSandboxed({ packageBundleFileId }: PackageVersion): Promise<boolean> {
  try {
    const { bytes } = await readWholeFile(files.read, packageBundleFileId, {
      maxBytes: FILES_MAX_FILE_BYTES,
    });
    const { manifest } = parseIsolatedPackageArtifact(bytesToText(bytes));
    return manifest.executionMode !== 'privileged';
  } catch {
    return true;
  }
}

/** A later build of the same number counts as a patch. */
function levelOfUpdate(from: PackageVersion, to: PackageVersion): UpdateLevel | undefined {
  if (!from.version || !to.version) return undefined;
  const [fromParts, toParts] = [versionToNumbers(from), versionToNumbers(to)];
  for (const [position, level] of LEVELS.entries()) {
    if (toParts[position] === fromParts[position]) continue;
    return Number(toParts[position]) > Number(fromParts[position]) ? level : undefined;
  }
  return (to.createdAt ?? '') > (from.createdAt ?? '') ? 'patch' : undefined;
}

function versionToNumbers({ version }: PackageVersion): number[] {
  return version.split('.').map(Number);
}
