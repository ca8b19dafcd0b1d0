// A package's views are loaded when the first of them is shown, and again when the host runs others.
import { getDefaultDataContext } from '../../../sdk/context/current';
import type { ScreensBundle } from '../../../sdk/package-loading/screens';
import {
  dropOrvelUIRoutes,
  type IOrvelUI,
  orvelUIRoutes,
  orvelUIsById,
  packageReloaded,
} from '../routes/registry';
import { readBundle, runBundle } from './bundle-text';
import { type NamedPackage, resolveRunnableVersion } from './runnable-version';

interface Load {
  /** The file of the views, as the host has told of the version that it runs. Absent while it runs none. */
  runningFileId?: string;
  hasFailed?: boolean;
  completion: Promise<void>;
}

const loadsByPackageId = new Map<string, Load>();
/** The files of the views that this window has run last. */
const fileIdsByPackageId = new Map<string, string | undefined>();

/**
 * Loads the views of the version that the host runs: others would look for tools that are not there
 * yet, or no longer. Without `running`, those of the selected one. The same views are loaded once,
 * unless that has failed.
 */
export function loadUIBundle(owner: NamedPackage, running?: ScreensBundle): Promise<void> {
  const runningFileId = running && (running.uiBundleFileId ?? '');
  const earlier = loadsByPackageId.get(owner.packageId);
  if (earlier && earlier.runningFileId === runningFileId && !earlier.hasFailed)
    return earlier.completion;
  const load: Load = { runningFileId, completion: Promise.resolve() };
  loadsByPackageId.set(owner.packageId, load);
  load.completion = runLoad(owner, load, readUIBundle(owner, running)).then(() => {
    if (earlier) packageReloaded(Date.now());
  });
  return load.completion;
}

/** Takes out a removed package's views and the routes to them. Answers whether its views had run. */
export function dropUIBundle(packageId: string): boolean {
  loadsByPackageId.delete(packageId);
  const routes = orvelUIRoutes().filter((route) => route.packageId === packageId);
  for (const { orvelUIId } of routes) orvelUIsById.delete(orvelUIId);
  dropOrvelUIRoutes(routes);
  return fileIdsByPackageId.delete(packageId);
}

interface UIBundle {
  fileId?: string;
  /** Empty when there is no version that may run, or it has no views. */
  text: string;
}

/** The views to run; nothing when the same ones have run already: run anew, they would begin with empty fields. */
async function readUIBundle(
  owner: NamedPackage,
  running?: ScreensBundle,
): Promise<UIBundle | undefined> {
  const version = running
    ? { pv: running, dataContext: await getDefaultDataContext() }
    : await resolveRunnableVersion(owner);
  const fileId = version?.pv.uiBundleFileId;
  if (fileId && fileId === fileIdsByPackageId.get(owner.packageId)) return undefined;
  return { fileId, text: version ? await readBundle(version, 'ui') : '' };
}

async function runLoad(
  { packageId, name }: NamedPackage,
  load: Load,
  read: Promise<UIBundle | undefined>,
): Promise<void> {
  console.log(`loading ui bundle for ${name}`);
  const startMs = Date.now();
  await Promise.allSettled([read]);
  // Run now, an overtaken load would put the older views in place of the newer.
  const newest = loadsByPackageId.get(packageId);
  if (newest !== load) return newest?.completion;
  try {
    const bundle = await read;
    if (!bundle) return;
    const { fileId, text } = bundle;
    fileIdsByPackageId.delete(packageId);
    await runBundle<{ uis?: IOrvelUI[] }>(text, 'exportUIs', ({ uis = [] }) => {
      for (const ui of uis) orvelUIsById.set(ui.orvelUIId, ui);
    });
    fileIdsByPackageId.set(packageId, fileId);
    const sizeKB = Math.round(text.length / 1000);
    console.log(`finished loading ui bundle for ${name}: ${Date.now() - startMs}ms, ${sizeKB} KB`);
  } catch (error) {
    load.hasFailed = true;
    console.error(`Error while loading ui module for ${name}`, error);
    throw error;
  }
}
