/*
 * Brings the core package into a store that has no version of it yet. The sources are tried one
 * after another until one succeeds: first copies from the given stores, then the feed and the
 * bundle, in the order the options ask for. Each try goes through `attempt`, which turns a failure
 * into false, so a broken source only passes the turn to the next one.
 */
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { copyPackageToAnotherDataContext } from '../../sdk/data/packages/copy';
import { repinInstalledOrvelCoreIfRevoked } from '../../sdk/data/packages/core-repin';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import { UNASKED } from '../../sdk/orm/unasked';
import { orvelCorePackageRepoUrl, orvelCorePublishPublicKey } from '../../sdk/system/core-package';
import { orvelCorePackageId as packageId } from '../../sdk/system/ids';
import { isReleasedByCorePublisher } from '../../sdk/write-checks/package-versions';
import { inPackageTurn } from './contexts';
import type { PackageHttpClient } from './feed/http-client';
import { checkAndInstallPackageRemoteVersion } from './feed/install-release';
import { runSelectedVersion } from './follow-changes';
import { ensurePackageRecord, type SeedBundle, seedPackageInContext } from './seeding';

export interface OrvelCoreOptions {
  http?: PackageHttpClient;
  updateUrl?: string;
  /** "stable" if absent. */
  followTag?: string;
  copyFromContexts?: DataContext[];
  bundle?: SeedBundle;
  /** Tries the bundle before the feed. */
  preferBundle?: boolean;
}

/** Installs the core package where it is missing: from another store, the feed or a bundle. Answers whether it did. */
export async function ensureOrvelCore(
  userContext: UserContext,
  dataContext: DataContext,
  options: OrvelCoreOptions = {},
): Promise<boolean> {
  // Comes before the early return, so that stores which already have the package get this too. It
  // runs outside `attempt`: an error here fails the whole call.
  await repinInstalledOrvelCoreIfRevoked(dataContext);
  // Any version row is enough, selected or not. A package row without versions doesn't count, so
  // an install that got no further than its record is tried again.
  if (await PackageVersions(dataContext).findOne({ packageId })) return false;

  const { http, updateUrl, followTag = 'stable', copyFromContexts = [], bundle } = options;
  // Shared by the feed and the bundle. `followTag` only picks the tag for the install below, while
  // the row follows "stable" whatever that was.
  const record = {
    packageId,
    name: 'orvel-core',
    description: 'The app and the general tools that every store has.',
    createdBy: userContext.userId,
    publishPublicKey: orvelCorePublishPublicKey,
    versionFollowRange: 'latest' as const,
    followVersionTags: 'stable',
    updateUrl,
    remoteRepo: orvelCorePackageRepoUrl,
  };
  const fromFeed = () =>
    attempt('remote install', async () => {
      if (!http || !updateUrl) return false;
      const row = await ensurePackageRecord(dataContext, record);
      return !!(await checkAndInstallPackageRemoteVersion(dataContext, row, followTag, http));
    });
  const fromBundle = () =>
    attempt('bundle seed', async () => {
      if (!bundle) return false;
      return seedPackageInContext(dataContext, { ...record, ...bundle, loadAfterSeed: true });
    });

  for (const source of copyFromContexts.filter((other) => other !== dataContext)) {
    if (await attempt(`copy from ${source.dataContextId}`, () => copyCore(source, dataContext)))
      return true;
  }
  // These are functions, not promises, so the second source is touched only after the first has
  // answered false. With `preferBundle` but no bundle, `fromBundle` answers false at once and the
  // feed is asked.
  const [first, second] = options.preferBundle ? [fromBundle, fromFeed] : [fromFeed, fromBundle];
  return (await first()) || second();
}

/** Copies the core package. From a group, only what the makers have released: its Admins could have others. */
async function copyCore(source: DataContext, target: DataContext): Promise<boolean> {
  const selectedId = (await Packages(source).get(packageId))?.activePackageVersionId;
  const selected = selectedId && (await PackageVersions(source).get(selectedId));
  if (!selected || (source.groupId && !isReleasedByCorePublisher(selected))) return false;
  // The copy and the start share one turn, so that no other change to this package that takes
  // turns comes between them. Turns don't nest, so this must not be called from within one for the
  // same package and store.
  await inPackageTurn(target, packageId, async () => {
    await copyPackageToAnotherDataContext(packageId, source, target, UNASKED);
    await runSelectedVersion(target, packageId);
  });
  return true;
}

/**
 * Catches rejections only. The methods passed here are async or call an async function, so what
 * they throw arrives as one.
 */
function attempt(what: string, method: () => Promise<boolean>): Promise<boolean> {
  return method().catch((error) => {
    console.warn(`[orvel-core-installer] ${what} failed:`, error);
    return false;
  });
}
