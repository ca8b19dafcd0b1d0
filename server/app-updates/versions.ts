import { isNewerVersion } from '../../sdk/data/packages/version-rules';

export const RELEASE_VERSION = /^\d+\.\d+\.\d+$/;

export function newestVersion(versions: readonly (string | undefined)[]): string {
  let newest = '0.0.0';
  for (const version of versions) {
    if (version && RELEASE_VERSION.test(version) && isNewerVersion(newest, version))
      newest = version;
  }
  return newest;
}
