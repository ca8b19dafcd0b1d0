import { useObservable } from '../../../base/hooks/use-observable';
import { allPackages } from '../../../navigation/apps/all-packages';
import { appPath } from '../../../navigation/apps/app-catalog';
import { type PackageDisplay, packageToAddDisplay } from '../packages-to-add';

/** How a package of the active store presents itself, with the path of its first app. */
export function useAppDisplay(
  packageId: string,
  fallbackName?: string,
): PackageDisplay & { path?: string } {
  const [packages] = useObservable(allPackages);
  const pkg = packages.find((each) => each.packageId === packageId);
  const name = pkg?.name || fallbackName || 'This package';
  const firstApp = pkg?.appNavs?.[0];
  return {
    ...packageToAddDisplay({ packageId, name, appNavs: pkg?.appNavs }),
    path: firstApp && appPath(packageId, firstApp),
  };
}
