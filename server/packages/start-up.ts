// Keeps packages up to date once the runtime has booted. None of it holds or fails the boot.
import { hasRole, inPackageTurn, packageDataContexts } from '../../orvel-device/packages/contexts';
import { ensureOrvelCore } from '../../orvel-device/packages/core-package';
import type { PackageHttpClient } from '../../orvel-device/packages/feed/http-client';
import { checkAndInstallPackageRemoteVersion } from '../../orvel-device/packages/feed/install-release';
import { runSelectedVersion } from '../../orvel-device/packages/follow-changes';
import {
  discoverAndPropagateVersions,
  propagatePvOnChanged,
} from '../../orvel-device/packages/propagation';
import {
  ensurePackageVersionAppNavs,
  hasUsersBuilds,
  installPackageFromBundles,
} from '../../orvel-device/packages/source/install-bundles';
import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { Logger } from '../../sdk/logging/logger';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { orvelCorePublishPublicKey } from '../../sdk/system/core-package';
import { GroupMemberRole } from '../../sdk/system/levels';
import { environmentSetting } from '../../sdk/util/environment';
import { buildPackageInstallerDeps } from './installer-deps';

const logger = new Logger('orvel-init');

const REMOTE_CHECK_DELAY_MS = 60_000;

/** The base address of the makers' feed is a setting of the release. */
const FEED_URL = environmentSetting('ORVEL_PACKAGE_FEED_URL');
/** The core's feed, if its publisher is known: else whoever answered there first would become that. */
const ORVEL_CORE_UPDATE_URL =
  FEED_URL && orvelCorePublishPublicKey ? `${FEED_URL}/packages/orvel-core` : undefined;

export function startPackageServices(userContext: UserContext): void {
  const start = (work: Promise<unknown>, failure: string) =>
    void work.catch((error) => {
      if (!userContext.disposed) logger.error(failure, error);
    });
  start(propagatePvOnChanged(userContext), 'Failed to start package propagation watcher:');
  logger.log('Package propagation watcher started');
  start(ensureOrvelCoreInContext(userContext, userContext.userId), 'Failed to ensure orvel-core:');
  start(syncDevBundles(userContext), 'Failed to sync dev bundles:');
  start(backfill(userContext), 'Failed to propagate the stored package versions:');
  setTimeout(
    () => start(scheduleRemoteCheck(userContext), 'Remote update check failed:'),
    REMOTE_CHECK_DELAY_MS,
  ).unref();
}

/** Installs the default packages. A group takes the copy that another store has, if there is one. */
export async function seedOrvelCore(dataContextId?: string): Promise<boolean> {
  const userContext = await getUserContext();
  const targetId = dataContextId ?? userContext.userId;
  const copyFromContexts = targetId === userContext.userId ? [] : packageDataContexts(userContext);
  return ensureOrvelCoreInContext(userContext, targetId, { copyFromContexts });
}

export async function ensureOrvelCoreInContext(
  userContext: UserContext,
  dataContextId: string,
  { copyFromContexts }: { copyFromContexts?: DataContext[] } = {},
): Promise<boolean> {
  const dataContext = userContext.getDataContext(dataContextId);
  const { http } = buildPackageInstallerDeps();
  const options = { http, updateUrl: ORVEL_CORE_UPDATE_URL, copyFromContexts };
  const isInstalled = await ensureOrvelCore(userContext, dataContext, options);
  if (isInstalled) logger.log(`Installed orvel-core in ${dataContextId}`);
  return isInstalled;
}

/** Takes in the builds that were made while the host was down. Does so under `npm run dev` only. */
export async function syncDevBundles(userContext: UserContext): Promise<void> {
  if (environmentSetting('NODE_ENV') !== 'development') return;
  const dataContext = userContext.getDataContext(userContext.currentlyActiveGroupId());
  await dataContext.packageLoader?.catalogReady;
  for (const row of await Packages(dataContext).list()) {
    if (row.disabled || !(await hasUsersBuilds(dataContext, row.packageId))) continue;
    await syncDevBundle(dataContext, row).catch(() => {}); // most packages have no folder here
  }
  logger.log('Dev bundle sync complete');
}

/** Looks for releases once, for the packages in the personal store and in the groups that the user runs. */
export async function scheduleRemoteCheck(userContext: UserContext): Promise<void> {
  const { http } = buildPackageInstallerDeps();
  if (!http) return;
  for (const dataContext of packageDataContexts(userContext)) {
    await checkFeedsOf(dataContext, http).catch(() => {}); // a damaged store says so elsewhere
  }
}

/** Spreads the stored releases, after the first loads, which the user is waiting for. */
async function backfill(userContext: UserContext): Promise<void> {
  await userContext.defaultDataContext().packageLoader?.catalogReady;
  await discoverAndPropagateVersions(userContext);
}

async function syncDevBundle(
  dataContext: DataContext,
  { packageId, activePackageVersionId }: Package,
) {
  const deps = buildPackageInstallerDeps();
  const active = await readPackageVersion(dataContext, activePackageVersionId);
  if (active?.versionTag === 'dev')
    return void (await installPackageFromBundles(dataContext, deps, packageId));
  await installPackageFromBundles(dataContext, deps, packageId, {
    skipResolve: true,
    skipLoad: true,
  });
  if (active)
    await ensurePackageVersionAppNavs(dataContext, deps, packageId, active.packageVersionId);
  // Learning a version's apps has loaded it, in the place of the one that the device has chosen.
  await inPackageTurn(dataContext, packageId, () => runSelectedVersion(dataContext, packageId));
}

async function checkFeedsOf(dataContext: DataContext, http: PackageHttpClient): Promise<void> {
  if (!(await hasRole(dataContext, GroupMemberRole.Admin))) return;
  for (const row of await Packages(dataContext).list()) {
    if (!row.updateUrl || row.disabled) continue;
    for (const tag of followedTags(row)) {
      try {
        const installed = await checkAndInstallPackageRemoteVersion(dataContext, row, tag, http);
        if (!installed) continue;
        const { packageVersion, activated } = installed;
        logger.log(
          `[remote-check] Installed ${row.name} ${packageVersion.version} (${tag}) in ${dataContext.dataContextId}, activated=${activated}`,
        );
      } catch (error) {
        logger.error(`[remote-check] Failed for ${row.name} (${tag}):`, error);
      }
    }
  }
}

function followedTags({ followVersionTags }: Package): string[] {
  const listed = (followVersionTags || 'stable').split(',').map((tag) => tag.trim());
  const tags = listed.flatMap((tag) => (tag === '*' ? ['stable', 'beta'] : tag));
  return [...new Set(tags)].filter((tag) => tag && tag !== 'dev');
}
