import type { DataContext } from '../../sdk/context/data-context';
import { Files } from '../../sdk/data/files/files-table';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { computePackageVersionHash } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import type {
  IsolatedPackageManifest,
  IsolatedProvidedContract,
  IsolatedToolDeclaration,
} from '../../sdk/package-runtime/artifact/types';
import { ISOLATED_PACKAGE_MAGIC } from '../../sdk/package-runtime/artifact/vocabulary';
import type { IsolatedTableDeclaration } from '../../sdk/package-runtime/gateways/types';
import { newid } from '../../sdk/util/ids';
import { packageRow, packageVersionRow } from './package-rows';

/** A build of a package: whatever of the manifest differs from an empty one, and its bundles. */
export interface TestBuild extends Partial<IsolatedPackageManifest> {
  providerSource?: string;
  versionTag?: string;
  /** The whole text of the package bundle, such as the build tool's. Give its `version` with it. */
  bundle?: string;
  routesBundle?: string;
  uiBundle?: string;
}

export interface StoredPackage {
  packageId: string;
  row: Package;
  version: PackageVersion;
}

/**
 * Stores a package as its rows and files, signed by the store's user, with this build selected.
 * It does not load it. The process needs a chunk store: a host's, or a `MemoryChunkStore`.
 */
export async function storePackage(
  dataContext: DataContext,
  build: TestBuild = {},
  changes: Partial<Package> = {},
): Promise<StoredPackage> {
  const packageId = build.packageId ?? newid();
  const version = await storeVersion(dataContext, packageId, build);
  const row = await Packages(dataContext).signAndSave(
    packageRow({
      packageId,
      createdBy: dataContext.userContext.userId,
      activePackageVersionId: version.packageVersionId,
      ...changes,
    }),
  );
  return { packageId, row, version };
}

/** A further version, which the package's row does not select. */
export async function storeVersion(
  dataContext: DataContext,
  packageId: string,
  build: TestBuild = {},
): Promise<PackageVersion> {
  const { version = '1.0.0', versionTag = 'stable', appNavs, routesBundle, uiBundle } = build;
  const save = (kind: string, text: string) =>
    Files(dataContext).saveFile(
      { name: `${packageId}-${kind}.bundle.js`, mimeType: 'application/javascript', keep: false },
      text,
    );
  const code = await save('package', build.bundle ?? artifactText({ packageId, ...build }));
  const routes = routesBundle === undefined ? undefined : await save('routes', routesBundle);
  const ui = uiBundle === undefined ? undefined : await save('uis', uiBundle);
  const hashes = [code.fileHash, routes?.fileHash, ui?.fileHash] as const;
  return PackageVersions(dataContext).signAndSave(
    packageVersionRow({
      packageId,
      version,
      versionTag,
      packageVersionHash: computePackageVersionHash(version, versionTag, ...hashes),
      packageBundleFileId: code.fileId,
      packageBundleFileHash: code.fileHash,
      ...(routes && { routesBundleFileId: routes.fileId, routesBundleFileHash: routes.fileHash }),
      ...(ui && { uiBundleFileId: ui.fileId, uiBundleFileHash: ui.fileHash }),
      ...(appNavs && { appNavs }),
      createdBy: dataContext.userContext.userId,
    }),
  );
}

/** A build whose only table is this one, and whose number follows the table's. */
export function buildWithTable(declaration: IsolatedTableDeclaration): TestBuild {
  const { packageId, tableName: name, versionNumber = 1, indexes, ...table } = declaration;
  const fields = [...table.fields];
  const tables = [
    { ...table, name, versionNumber, fields, ...(indexes && { indexes: [...indexes] }) },
  ];
  return { packageId, version: `${versionNumber}.0.0`, tables };
}

/** Not validated, so that a test can store a broken one. */
export function artifactText(build: TestBuild): string {
  const { providerSource, versionTag, bundle, routesBundle, uiBundle, ...declared } = build;
  const manifest = { version: '1.0.0', provides: [], consumes: [], guestApi: 3, ...declared };
  const needsCode = manifest.provides.length > 0 || manifest.tables !== undefined;
  const artifact = { manifest, providerSource: providerSource ?? (needsCode ? 'void 0;' : '') };
  return `${ISOLATED_PACKAGE_MAGIC}\n${JSON.stringify(artifact)}\n`;
}

/** A new contract for a manifest's `provides`. A tool that is only named has no declared fields. */
export function providedContract(
  name: string,
  tools: (string | (Partial<IsolatedToolDeclaration> & { name: string }))[] = ['run'],
): IsolatedProvidedContract {
  return {
    contractId: newid(),
    version: 1,
    name,
    tools: tools.map((tool) => ({
      usageDescription: 'For a test',
      inputFields: [],
      outputFields: [],
      ...(typeof tool === 'string' ? { name: tool } : tool),
    })),
    tables: [],
    observables: [],
    events: [],
    alsoImplements: [],
  };
}

/** The entry of a manifest's `consumes` for this contract. */
export function consuming({ contractId, version }: { contractId: string; version: number }) {
  return { contractId, version };
}
