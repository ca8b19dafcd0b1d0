import { isPackageRepositoryUrl } from '../../../sdk/contracts/system/package-rules';
import type {
  PackageResult,
  PackagesTools,
  PackageToAdd,
} from '../../../sdk/contracts/system/packages-shape';
import { Packages } from '../../../sdk/data/packages/packages';
import { isid } from '../../../sdk/util/ids';
import { ask, tell } from '../../base/message-boxes';
import { plainFailure } from '../../base/plain-failure';
import { packagesContract } from '../../clients/packages';
import { mainContentPath } from '../../navigation/main-content-path';
import { mayAdd } from '../apps/packages-to-add';

/** One way for a package to come into the active store. */
export interface Addition {
  call(tools: PackagesTools): Promise<Pick<PackageResult, 'packageId' | 'warning'>>;
  failureText(message: string): string;
}

/** A typed text is a repository's address, a package's id, or else the name of a local package. */
export function textToAddition(text: string): Addition & { isWanted(): Promise<boolean> } {
  if (isPackageRepositoryUrl(text)) {
    return {
      isWanted: () => ask(`Add remote package: ${text}`),
      call: async (tools) => ({ packageId: (await tools.clonePackage({ url: text })).packageId }),
      failureText: (message) => `Error adding remote package: ${message.replace(/\s+/g, ' ')}`,
    };
  }
  if (isid(text)) {
    return {
      isWanted: async () =>
        (await ask(`Install package ${text} into this context`)) && mayAdd(await findOffer(text)),
      call: (tools) => tools.installPackage({ packageId: text }),
      failureText: (message) => `Error installing package: ${message}`,
    };
  }
  return {
    isWanted: () => ask(`Create or import local package: ${text}`),
    call: (tools) => tools.createPackage({ name: text }),
    failureText: (message) => `Error creating package: ${message}`,
  };
}

/** The package that the host would install by this id: the first that any of the user's other stores has. */
async function findOffer(packageId: string): Promise<PackageToAdd[]> {
  const { packages } = await packagesContract.tools.listPackagesToAdd();
  return packages.filter((item) => item.packageId === packageId).slice(0, 1);
}

/** Adds the package, shows its screen and answers its id. It never fails: the user is told instead. */
export async function addAndShow({ call, failureText }: Addition): Promise<string | undefined> {
  try {
    const { packageId, warning } = await call(packagesContract.tools);
    if (!(await Packages().get(packageId))) return undefined;
    if (warning) await tell(warning);
    mainContentPath(`packages/${packageId}`);
    return packageId;
  } catch (error) {
    await tell(failureText(plainFailure(error)));
    return undefined;
  }
}
