/*
 * Serves a store's packages: listing and describing them, reporting what they lack, and adding,
 * releasing, reloading or removing them. One PackageManager is made per opened contract and
 * carries out the changes, while the read tools query the store or the description helpers
 * directly. The required level is set by the wrapper around a tool, except for choosing a version,
 * which checks inside as well. The host is optional for reading: without one, getCapabilities
 * reports no file system.
 */
import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import {
  adminTool,
  provideSystemContract,
  readerTool,
  writerTool,
} from '../../sdk/contracts/provider/system-provider';
import { getPackagesContractDefinition } from '../../sdk/contracts/system/packages';
import type { PackagesContract } from '../../sdk/contracts/system/packages-shape';
import { getUserAccessLevel } from '../../sdk/data/authority/authority';
import { Packages } from '../../sdk/data/packages/packages';
import { AccessLevel } from '../../sdk/system/levels';
import { describePackage, describePackageToAdd, summarizePackage } from '../packages/descriptions';
import { getPackagesHost, peekPackagesHost } from '../packages/host';
import { PackageManager, requireDataContext } from '../packages/package-manager';
import { findOfferedPackages } from '../packages/removed-packages';
import { reportRequirements } from '../packages/requirements-report';

export function providePackages(): void {
  provideSystemContract<PackagesContract>(getPackagesContractDefinition, (dataContext) => {
    const manager = new PackageManager(dataContext);
    const { dataContextId, userContext } = dataContext;
    return {
      observables: { runtimeStates: packageLoaderOf(dataContext).runtimeStates },
      tools: {
        getCapabilities: readerTool(() => ({
          capabilities: { fileSystem: peekPackagesHost() !== undefined },
        })),
        listPackages: readerTool(async () => {
          // Sorted here, and Promise.all keeps the order of its input, so the summaries come out
          // by name however long each one takes.
          const rows = await Packages(dataContext).list({}, { sortBy: ['name'] });
          return {
            packages: await Promise.all(rows.map((row) => summarizePackage(dataContext, row))),
          };
        }),
        getPackage: readerTool(async ({ packageId }) => ({
          package: await describePackage(dataContext, packageId),
        })),
        listPackagesToAdd: readerTool(async () => {
          const found = await findOfferedPackages(dataContext);
          // map also passes the index, so a second parameter added to describePackageToAdd would
          // receive that number.
          return { packages: await Promise.all(found.map(describePackageToAdd)) };
        }),
        getPackageRequirements: readerTool(
          async ({ packageId, fromDataContextId = dataContextId }) => {
            // Resolves the id before any report is made, so an unknown store is refused here.
            // Without fromDataContextId the source is this store.
            const source = requireDataContext(dataContext, fromDataContextId);
            return { requirements: await reportRequirements(dataContext, packageId, source) };
          },
        ),
        uninstallPackage: adminTool(({ packageId }) => manager.uninstall(packageId)),

        createPackage: writerTool((input) => manager.create(input)),
        importPackage: writerTool((input) => manager.import(input)),
        clonePackage: writerTool((input) => manager.clone(input)),
        installPackage: adminTool((input) => manager.install(input)),
        reloadPackage: readerTool(({ packageId }) => manager.reload(packageId)),
        reloadAllPackages: readerTool(() => manager.reloadAll()),
        promotePackageVersion: adminTool((input) => manager.promote(input)),
        linkRemoteRepo: adminTool((input) => manager.linkRemoteRepo(input)),
        installDefaultPackages: adminTool(async () => ({
          installed: await getPackagesHost().installDefaultPackages(dataContextId),
        })),
        activatePackageVersion: readerTool(async (input, { actorUserId }) => {
          // Checked by hand because the tool is open to readers, who may choose a version for
          // their own device. The level is that of the acting user, or of the device's user if the
          // call names none.
          const level = await getUserAccessLevel(dataContext, actorUserId ?? userContext.userId);
          // With scope "group" a Writer is refused, yet the same Writer may leave the scope out.
          // The comparison relies on AccessLevel rising with the rights.
          if (input.scope === 'group' && level < AccessLevel.Admin) {
            throw new Error('Permission denied: only an Admin can select a version for the group');
          }
          return manager.activate(input);
        }),
      },
    };
  });
}
