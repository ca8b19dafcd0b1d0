import { packageLoaderOf } from '../../sdk/contracts/catalog/describe';
import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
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

const { Reader, Writer, Admin } = AccessLevel;

export function providePackages(): void {
  provideSystemContract<PackagesContract>(getPackagesContractDefinition, (dataContext) => {
    const manager = new PackageManager(dataContext);
    const { dataContextId, userContext } = dataContext;
    return {
      observables: { runtimeStates: packageLoaderOf(dataContext).runtimeStates },
      tools: {
        getCapabilities: {
          accessLevel: Reader,
          run: () => ({ capabilities: { fileSystem: peekPackagesHost() !== undefined } }),
        },
        listPackages: {
          accessLevel: Reader,
          async run() {
            const rows = await Packages(dataContext).list({}, { sortBy: ['name'] });
            return {
              packages: await Promise.all(rows.map((row) => summarizePackage(dataContext, row))),
            };
          },
        },
        getPackage: {
          accessLevel: Reader,
          run: async ({ packageId }) => ({
            package: await describePackage(dataContext, packageId),
          }),
        },
        listPackagesToAdd: {
          accessLevel: Reader,
          async run() {
            const found = await findOfferedPackages(dataContext);
            return { packages: await Promise.all(found.map(describePackageToAdd)) };
          },
        },
        getPackageRequirements: {
          accessLevel: Reader,
          async run({ packageId, fromDataContextId = dataContextId }) {
            const source = requireDataContext(dataContext, fromDataContextId);
            return { requirements: await reportRequirements(dataContext, packageId, source) };
          },
        },
        uninstallPackage: {
          accessLevel: Admin,
          run: ({ packageId }) => manager.uninstall(packageId),
        },

        createPackage: { accessLevel: Writer, run: (input) => manager.create(input) },
        importPackage: { accessLevel: Writer, run: (input) => manager.import(input) },
        clonePackage: { accessLevel: Writer, run: (input) => manager.clone(input) },
        installPackage: { accessLevel: Admin, run: (input) => manager.install(input) },
        reloadPackage: { accessLevel: Reader, run: ({ packageId }) => manager.reload(packageId) },
        reloadAllPackages: { accessLevel: Reader, run: () => manager.reloadAll() },
        promotePackageVersion: { accessLevel: Admin, run: (input) => manager.promote(input) },
        linkRemoteRepo: { accessLevel: Admin, run: (input) => manager.linkRemoteRepo(input) },
        installDefaultPackages: {
          accessLevel: Admin,
          run: async () => ({
            installed: await getPackagesHost().installDefaultPackages(dataContextId),
          }),
        },
        activatePackageVersion: {
          accessLevel: Reader,
          async run(input, { actorUserId }) {
            const level = await getUserAccessLevel(dataContext, actorUserId ?? userContext.userId);
            if (input.scope === 'group' && level < Admin) {
              throw new Error(
                'Permission denied: only an Admin can select a version for the group',
              );
            }
            return manager.activate(input);
          },
        },
      },
    };
  });
}
