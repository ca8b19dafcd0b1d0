/*
 * Turns a package that is already built into files for a feed, and answers with a text that says
 * where they are and in what order to upload them. The package is looked up across the user's
 * stores, its folder and build are checked against the requested version, and its signing key is
 * matched with the row. Then the artifacts are built and signed in memory, and the files are
 * written last. Nothing is uploaded here.
 */
import { BUNDLE_FILE_NAMES, type PackageBundles } from '../../orvel-device/packages/bundle-files';
import {
  inPackageTurn,
  packageDataContexts,
  requirePackage,
} from '../../orvel-device/packages/contexts';
import {
  buildPublishArtifacts,
  pointerFileName,
  writeFeedFiles,
} from '../../orvel-device/packages/feed/publish';
import type { IPackageInstallerDeps } from '../../orvel-device/packages/installer-deps';
import {
  DEFAULT_PACKAGE_VERSION,
  describeFolder,
  getPackageLocalPath,
  readBundles,
} from '../../orvel-device/packages/source/package-folder';
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import type { PublishPackageInput } from '../../sdk/contracts/system/desktop-tools';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { trySignPackageAuthorVersion } from '../../sdk/data/packages/author-signing';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import {
  loadPackageSigningKey,
  PACKAGE_SIGNING_KEY_PREFIX,
} from '../../sdk/data/packages/signing-key';
import { UNASKED } from '../../sdk/orm/unasked';
import { readPackageVersion } from '../../sdk/package-loading/package-load';
import { parseIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/text';
import { credentialStore } from '../credentials/credential-store';
import { buildPackageInstallerDeps } from './installer-deps';

/**
 * The row together with the store it came from, since the public key is written back to that same
 * store.
 */
interface FoundPackage {
  dataContext: DataContext;
  row: Package;
}

const getSecretKey = () => credentialStore.getSecretKey();

/** Writes a built package's signed tarball and its pointer, for the user to upload to a feed. */
export async function publishPackage(
  userContext: UserContext,
  input: PublishPackageInput,
): Promise<string> {
  const found = await resolvePackage(input, packageDataContexts(userContext));
  const { dataContext, row } = found;
  const { packageId, name } = row;
  const deps = buildPackageInstallerDeps();
  // A path given by the caller wins over the folder known for the package.
  const folder = input.localPath
    ? deps.resolvePath(input.localPath)
    : await getPackageLocalPath(packageId, dataContext, deps);
  if (!(await deps.fs.exists(folder)))
    throw new Error(`Package directory does not exist: ${folder}`);
  // An empty version counts as none and falls back to package.json.
  const version = input.version || (await readVersion(deps, folder));
  const bundles = await readBuild(deps, folder);
  // The folder, version and build are all checked before the next step, which may write to the
  // package's row. A wrong build therefore changes nothing.
  const manifest = readManifestOf(bundles, packageId, version);
  const publicKey = await settlePublishKey(found);
  // Needed just for the app entries, where the manifest declares none. A manifest with an empty
  // list still counts as declaring them, because `??` passes over null and undefined alone.
  const active = await readPackageVersion(dataContext, row.activePackageVersionId);

  const artifacts = await buildPublishArtifacts({
    packageId,
    version,
    versionTag: input.versionTag,
    bundles,
    publicKey,
    // The build's own, where it declares any: the selected version may be an older one.
    appNavs: manifest.appNavs ?? active?.appNavs,
    createdBy: userContext.userId,
    // A missing signature becomes an error here, inside the building of the artifacts, so no files
    // are written for a release that could not be signed.
    async sign(payload) {
      const signature = await trySignPackageAuthorVersion(payload, getSecretKey);
      if (signature) return signature;
      throw new Error(
        `Failed to sign package ${labelOf(row)}. Signing key is required for remote publish.`,
      );
    },
  });
  // Without an output folder, the files go to dist/publish inside the package's own folder.
  const outputFolder = input.outputDir
    ? deps.resolvePath(input.outputDir)
    : deps.resolvePath(folder, 'dist', 'publish');
  const { tarballPath, pointerPath } = await writeFeedFiles(outputFolder, artifacts);
  const { versionTag, sha256, packageVersionId, path } = artifacts.pointer;
  return [
    `Published "${name}" v${version} (${versionTag})`,
    '',
    `Tarball: ${tarballPath}`,
    `Pointer: ${pointerPath}`,
    `SHA-256: ${sha256}`,
    `Package Version ID: ${packageVersionId}`,
    '',
    "Upload these files to your package's updateUrl:",
    `  1. Upload ${path} first`,
    `  2. Then update ${pointerFileName(versionTag)}`,
  ].join('\n');
}

/**
 * Finds one package by id or by name. The id wins if both are given, and the name is then ignored.
 */
async function resolvePackage(
  { packageId, name }: PublishPackageInput,
  contexts: DataContext[],
): Promise<FoundPackage> {
  if (!packageId && !name) throw new Error('Either packageId or name is required');
  const foundById = new Map<string, FoundPackage>();
  for (const dataContext of contexts) {
    for (const row of await Packages(dataContext).list()) {
      const isMatch = packageId ? row.packageId === packageId : row.name === name;
      // The same package may be in several stores. The first store in the order of `contexts`
      // supplies the row, and the others do not count as further matches.
      if (isMatch && !foundById.has(row.packageId))
        foundById.set(row.packageId, { dataContext, row });
    }
  }
  // Keys are package ids, so a search by id yields one entry at most. A second entry means that
  // two different packages share the name, and the caller has to choose between them.
  const [found, second] = foundById.values();
  if (second) {
    const ids = [...foundById.keys()].join(', ');
    throw new Error(`Multiple packages found with name "${name}": ${ids}. Use packageId instead.`);
  }
  if (found) return found;
  throw new Error(
    packageId ? `Package ${packageId} not found` : `No package found with name "${name}"`,
  );
}

async function readVersion(deps: IPackageInstallerDeps, folder: string): Promise<string> {
  const path = deps.resolvePath(folder, 'package.json');
  // A missing package.json is an error, whereas one that is there but gives no version leads to
  // the default version.
  if (!(await deps.fs.exists(path))) {
    throw new Error(`No package.json found at ${path}. Provide a version explicitly.`);
  }
  return (await describeFolder(deps, folder)).version ?? DEFAULT_PACKAGE_VERSION;
}

async function readBuild(deps: IPackageInstallerDeps, folder: string): Promise<PackageBundles> {
  // Looked for first so that an unbuilt package gets a message saying what to do.
  const path = deps.resolvePath(folder, 'dist', BUNDLE_FILE_NAMES.package);
  if (await deps.fs.exists(path)) return readBundles(deps, folder);
  throw new Error(`Missing dist/package.bundle.js at ${path}. Build the package first.`);
}

/** The build's manifest. Fails if it names another package or number: every device would refuse that release. */
function readManifestOf({ packageBundle }: PackageBundles, packageId: string, version: string) {
  const { manifest } = parseIsolatedPackageArtifact(packageBundle);
  if (manifest.packageId !== packageId) {
    throw new Error(`The build is of package ${manifest.packageId}, not of ${packageId}.`);
  }
  // A version asked for explicitly does not override the build: asking for 1.2.0 with a build of
  // 1.1.0 fails here.
  if (manifest.version !== version) {
    throw new Error(
      `The build is v${manifest.version}, not v${version}. Set the version in package.json and build again.`,
    );
  }
  return manifest;
}

/** The public half of the signing key. Written to the package's row if that has none. */
async function settlePublishKey({ dataContext, row }: FoundPackage): Promise<string> {
  const { packageId } = row;
  const secretKey = await loadPackageSigningKey(packageId, getSecretKey);
  if (!secretKey) {
    throw new Error(
      `No signing key found for package ${labelOf(row)}. Expected a secret persistent variable named "${PACKAGE_SIGNING_KEY_PREFIX}${packageId}" in the personal group.`,
    );
  }
  // Derived from the secret key rather than read from the row, so the two halves belong together.
  const { publicKey } = hydrateKeys(secretKey);
  await inPackageTurn(dataContext, packageId, async () => {
    // The row is read again inside the turn, as the one found earlier may have changed since.
    // Saving that older copy could undo the change.
    const current = await requirePackage(dataContext, packageId);
    // A value of blanks alone counts as no key.
    const pinned = current.publishPublicKey.trim();
    if (!pinned)
      await Packages(dataContext).signAndSave({ ...current, publishPublicKey: publicKey }, UNASKED);
    else if (pinned !== publicKey) {
      throw new Error(
        `Package ${labelOf(row)} publishPublicKey does not match the signing key. Update the package record or use the correct ${PACKAGE_SIGNING_KEY_PREFIX} persistent variable.`,
      );
    }
  });
  return publicKey;
}

/**
 * Gives both name and id, since different packages can share a name.
 */
function labelOf({ name, packageId }: Package): string {
  return `"${name}" (${packageId})`;
}
