import type { DataContext } from '../context/data-context';
import { hashValue } from '../crypto/hashes';
import { Files } from '../data/files/files-table';
import {
  PACKAGE_VERSION_MANIFEST_FORMAT,
  type PackageVersionManifest,
  PackageVersionManifests,
} from '../data/packages/manifests';
import type { Package } from '../data/packages/packages';
import type { PackageVersion } from '../data/packages/versions';
import {
  looksLikeIsolatedPackageArtifact,
  readIsolatedPackageEnvelope,
} from '../package-runtime/artifact/text';
import type {
  IsolatedPackageArtifact,
  IsolatedPackageManifest,
} from '../package-runtime/artifact/types';
import { assertIsolatedPackageArtifact } from '../package-runtime/artifact/validate';
import { DEFERRED_PROVIDER_SOURCE } from '../package-runtime/artifact/vocabulary';
import { errorMessage } from '../util/errors';
import { withTimeout } from '../util/timers';
import { readLocalBundle } from './local-bundle';
import { assertPackageBundleIntegrity } from './runnable';

/** A version of a package, and the store in which both rows lie. */
export interface SelectedVersion {
  dataContext: DataContext;
  row: Package;
  version: PackageVersion;
}

/** The source of a version's artifact. The manifest is stored, so most starts read no bundle. */
export type SelectedBundle = { identity: string } & (
  | { source: 'folder' | 'file'; text: string }
  | { source: 'manifest'; stored: PackageVersionManifest }
);

/** A version with its artifact, ready to be installed. */
export interface PackageBuild extends SelectedVersion {
  artifact: IsolatedPackageArtifact;
  /** Equal for two builds only if they are the same code. */
  identity: string;
  isFromFolder: boolean;
  /** The manifest's text in the bundle's file, if that was read. */
  manifestText?: string;
  loadProviderSource?(): Promise<string>;
}

/** How long a load waits for files, which takes hours on a slow link. The next load waits for this one. */
export const FILES_PATIENCE_MS = 30_000;

export interface BundleSource {
  /** The package's source folder on this device. */
  localPath?: string;
  /** Asks no other device for files: at a start, all calls of the store wait for its packages. */
  onlyFilesHere?: boolean;
}

/** Finds the artifact that was stored with the version, if it is on this device. */
export async function readSelectedBundle(
  selected: SelectedVersion,
  { onlyFilesHere }: Pick<BundleSource, 'onlyFilesHere'> = {},
): Promise<SelectedBundle | undefined> {
  const hash = selected.version.packageBundleFileHash;
  const stored = await readStoredManifest(selected);
  if (stored) return { source: 'manifest', stored, identity: `file:${hash}` };
  const text = await readBundleFile(selected, onlyFilesHere);
  if (!text) return undefined;
  return { source: 'file', text, identity: hash ? `file:${hash}` : `code:${hashValue(text)}` };
}

/** Reads the artifact from the package's source folder, which only a dev version is taken from. */
export async function selectLocalBundle(
  { version }: SelectedVersion,
  localPath?: string,
): Promise<SelectedBundle | undefined> {
  const text = localPath && version.versionTag === 'dev' && (await readLocalBundle(localPath));
  return text ? { source: 'folder', text, identity: `local:${hashValue(text)}` } : undefined;
}

export function assertHoldsArtifact(
  { name, packageId }: Pick<Package, 'name' | 'packageId'>,
  bundleText: string,
): void {
  if (looksLikeIsolatedPackageArtifact(bundleText)) return;
  throw new Error(
    `Package '${name}' (${packageId}) is not an isolated package artifact. This version of Orvel runs only packages built with @orvel-app/orvel-sdk/define and orvel-package.`,
  );
}

/** Fails unless the artifact is valid. */
export function bundleToBuild(selected: SelectedVersion, bundle: SelectedBundle): PackageBuild {
  const build = {
    ...selected,
    identity: bundle.identity,
    isFromFolder: bundle.source === 'folder',
  };
  const rules = { requireCurrentGuestApi: true, packageName: selected.row.name };
  if (bundle.source === 'manifest') {
    const { manifest, hasProviderSource } = bundle.stored;
    const providerSource = hasProviderSource ? DEFERRED_PROVIDER_SOURCE : '';
    const artifact: unknown = { manifest: JSON.parse(manifest), providerSource };
    assertIsolatedPackageArtifact(artifact, rules);
    const loadProviderSource = () => readProviderSource(selected, manifest);
    return { ...build, artifact, ...(hasProviderSource && { loadProviderSource }) };
  }
  const artifact = readIsolatedPackageEnvelope(bundle.text);
  const manifestText = manifestTextOf(artifact); // first, for validation normalises it in place
  assertIsolatedPackageArtifact(artifact, rules);
  return { ...build, artifact, ...(!build.isFromFolder && { manifestText }) };
}

/** The version's manifest, or nothing for a bundle that is no longer here or that this build cannot read. */
export async function readManifest(
  selected: SelectedVersion,
): Promise<IsolatedPackageManifest | undefined> {
  try {
    const bundle = await readSelectedBundle(selected);
    return bundle && bundleToBuild(selected, bundle).artifact.manifest;
  } catch {
    return undefined;
  }
}

/** The version's manifest, if it is on this device: no other one is asked for the bundle. */
export async function readManifestHere(
  selected: SelectedVersion,
): Promise<IsolatedPackageManifest | undefined> {
  const { dataContext, version } = selected;
  const isHere =
    (await readStoredManifest(selected)) ??
    (await Files(dataContext).isHere(version.packageBundleFileId));
  return isHere ? readManifest(selected) : undefined;
}

export async function hasRunHere(selected: SelectedVersion): Promise<boolean> {
  return (await readStoredManifest(selected)) !== undefined;
}

export function hasProviderCode({ providerSource }: IsolatedPackageArtifact): boolean {
  return /\S/.test(providerSource);
}

async function readStoredManifest({
  dataContext,
  version,
}: SelectedVersion): Promise<PackageVersionManifest | undefined> {
  if (!version.packageBundleFileHash) return undefined;
  try {
    const stored = await PackageVersionManifests(dataContext).get(version.packageVersionId);
    const isCurrent =
      stored?.format === PACKAGE_VERSION_MANIFEST_FORMAT &&
      stored.packageId === version.packageId &&
      stored.packageBundleFileHash === version.packageBundleFileHash;
    return isCurrent ? stored : undefined;
  } catch (error) {
    console.warn(
      `[PackageLoader] Couldn't read the stored manifest of ${version.packageId} v${version.version}; reading its bundle`,
      errorMessage(error),
    );
    return undefined;
  }
}

/**
 * Keeps the manifest of a build that has started, so that later starts need not read its bundle. Stored earlier, it
 * would have a broken build installed before its code is tried, in place of a working one.
 */
export async function storeManifest(build: PackageBuild): Promise<void> {
  const { dataContext, version, artifact, manifestText: manifest } = build;
  const { packageVersionId, packageId, packageBundleFileHash } = version;
  if (!manifest || !packageBundleFileHash) return;
  try {
    // biome-ignore lint/plugin: these rows never leave the device
    await PackageVersionManifests(dataContext).save({
      packageVersionId,
      packageId,
      packageBundleFileHash,
      format: PACKAGE_VERSION_MANIFEST_FORMAT,
      manifest,
      hasProviderSource: hasProviderCode(artifact),
    });
  } catch (error) {
    console.warn(
      `[PackageLoader] Couldn't store the manifest of ${packageId} v${version.version}`,
      errorMessage(error),
    );
  }
}

async function readProviderSource(
  selected: SelectedVersion,
  manifestText: string,
): Promise<string> {
  const label = `The bundle of ${selected.row.name} v${selected.version.version}`;
  const text = await readBundleFile(selected);
  if (!text) throw new Error(`${label} is not on this device`);
  const envelope = readIsolatedPackageEnvelope(text);
  const { providerSource } = Object(envelope);
  if (manifestTextOf(envelope) === manifestText && typeof providerSource === 'string') {
    return providerSource;
  }
  throw new Error(`${label} doesn't match the manifest it was registered with`);
}

/** Answers false while others have yet to send the version's code. They go on, and it is to be tried again. */
export async function hasBundleFile(
  { dataContext, version }: Pick<SelectedVersion, 'dataContext' | 'version'>,
  onlyFilesHere = false,
): Promise<boolean> {
  const files = Files(dataContext);
  const fileId = version.packageBundleFileId;
  if (!fileId || (await files.isHere(fileId))) return !!fileId;
  if (onlyFilesHere) return false;
  const fetched = files.fetchFile(fileId);
  return withTimeout(fetched, FILES_PATIENCE_MS, 'Still fetching').catch(() => false);
}

async function readBundleFile(
  selected: SelectedVersion,
  onlyFilesHere?: boolean,
): Promise<string | undefined> {
  if (!(await hasBundleFile(selected, onlyFilesHere))) return undefined;
  const { dataContext, version } = selected;
  const bytes = await Files(dataContext).getFileContents(version.packageBundleFileId);
  if (!bytes) return undefined;
  if (dataContext.groupId) assertPackageBundleIntegrity(version, 'package', bytes);
  return new TextDecoder().decode(bytes);
}

function manifestTextOf(envelope: unknown): string {
  return JSON.stringify(Object(envelope).manifest);
}
