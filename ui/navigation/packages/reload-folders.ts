import { reloadPackagesOnPageRefresh } from '../../../sdk/data/packages/preferences';
import { sleep } from '../../../sdk/util/timers';
import { packagesContract } from '../../clients/packages';

/** The longest that the window waits for the host, which then goes on by itself. */
const WAIT_MS = 30_000;

/** Has the host read its package folders again, so that reloading the window shows a new build. */
export async function reloadPackageFolders(): Promise<void> {
  await reloadPackagesOnPageRefresh.loadingPromise;
  if (reloadPackagesOnPageRefresh()) await Promise.race([reloadAndReport(), sleep(WAIT_MS)]);
}

async function reloadAndReport(): Promise<void> {
  try {
    const { tools } = packagesContract;
    if (!(await tools.getCapabilities()).capabilities.fileSystem) return;
    const { skipped, results } = await tools.reloadAllPackages();
    if (skipped) console.warn(skipped);
    for (const { ok, name, error, warning } of results) {
      if (ok === false) console.warn(`[packages] Reloading ${name} failed: ${error}`);
      if (warning) console.warn(`[packages] ${name}: ${warning}`);
    }
  } catch (error) {
    console.warn('[packages] Reloading package folders failed:', error);
  }
}
