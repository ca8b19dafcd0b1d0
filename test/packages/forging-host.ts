// The whole application, with what a member needs to write any package row that the group takes.
import '../../server/main';
import { saveBundles } from '../../orvel-device/packages/bundle-files';
import { requirePackage } from '../../orvel-device/packages/contexts';
import { readRequestedVersion } from '../../orvel-device/packages/descriptions';
import { getPackagesHost } from '../../orvel-device/packages/host';
import { installAllPackageBundles } from '../../orvel-device/packages/source/install-bundles';
import { getUserContext } from '../../sdk/context/current';
import { Files } from '../../sdk/data/files/files-table';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { assertPackageVersionRunnable } from '../../sdk/package-loading/runnable';
import { serveCommands } from '../support/commands';
import { memberCommands } from '../support/member-commands';
import { packageRow } from '../support/package-rows';

const storeOf = async (groupId: string) => (await getUserContext()).getDataContext(groupId);

const commands = {
  ...memberCommands,
  async plantPackage(groupId: string, changes: Partial<Package>): Promise<void> {
    await Packages(await storeOf(groupId)).signAndSave(packageRow(changes));
  },
  /** Puts other screens into the package's dev version, and leaves its hash as it was. */
  async swapScreens(
    groupId: string,
    packageId: string,
    uiBundle: string,
    changes: Partial<PackageVersion>,
  ): Promise<void> {
    const store = await storeOf(groupId);
    const version = await PackageVersions(store).findOne({ packageId, versionTag: 'dev' });
    if (!version) throw new Error('The dev version has not arrived');
    const { uiBundleFileId, uiBundleFileHash } = await saveBundles(store, version, {
      packageBundle: 'unused',
      uiBundle,
    });
    const swapped = { ...version, uiBundleFileId, uiBundleFileHash, ...changes };
    await PackageVersions(store).signAndSave(swapped);
  },
  /** The code that this device's window would run for the package. */
  async screensToRun(groupId: string, packageId: string): Promise<string> {
    const store = await storeOf(groupId);
    const row = await requirePackage(store, packageId);
    const version = await readRequestedVersion(store, row);
    if (!version?.uiBundleFileId) throw new Error('No screens are selected');
    await assertPackageVersionRunnable(row, version, store);
    return new TextDecoder().decode(await Files(store).getFileContents(version.uiBundleFileId));
  },
  /** As the window asks for each time that it loads. */
  async reloadAll(groupId: string): Promise<void> {
    await installAllPackageBundles(await storeOf(groupId), getPackagesHost().installerDeps);
  },
};
export type ForgingCommands = typeof commands;

serveCommands(commands);
