import type { DataContext } from '../../../sdk/context/data-context';
import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import type { FilesContract } from '../../../sdk/contracts/system/file-contents';
import { bytesToText } from '../../../sdk/crypto/utf8';
import { FILES_MAX_FILE_BYTES, readWholeFile } from '../../../sdk/define/whole-file';
import { repeatAfterOutage } from '../../../sdk/events/outages';
import { assertPackageBundleIntegrity } from '../../../sdk/package-loading/runnable';
import type { ScreensBundle } from '../../../sdk/package-loading/screens';
import { filesContractId } from '../../../sdk/system/ids';
import { ACTIVE_STORE } from '../../clients/target-store';
import { mayRunScreens } from './consent';

/** A burst of changes to a package's rows loads its bundles once. */
export const RELOAD_DELAY_MS = 200;

const { tools } = hostContract<FilesContract>(filesContractId, 1, ACTIVE_STORE);

/** A version, or what the host has told of the one that it runs. */
export interface BundleOwner {
  pv: ScreensBundle;
  dataContext: DataContext;
}

/** The text of a version's bundle, to be run; empty when it has none. A group's must be signed and agreed to. */
export async function readBundle(
  { pv, dataContext }: BundleOwner,
  kind: 'routes' | 'ui',
): Promise<string> {
  const fileId = pv[`${kind}BundleFileId`];
  if (!fileId) return '';
  const [text, mayRun] = await Promise.all([readBundleText(fileId), mayRunScreens(dataContext)]);
  if (!mayRun) throw new Error('The apps of this group may not run here');
  if (text && dataContext.groupId) assertPackageBundleIntegrity(pv, kind, text);
  return text;
}

async function readBundleText(fileId: string): Promise<string> {
  return repeatAfterOutage(async () => {
    const { bytes } = await readWholeFile(tools.read, fileId, { maxBytes: FILES_MAX_FILE_BYTES });
    return bytesToText(bytes);
  });
}

/** A bundle is the body of a function, and hands over what it offers to its one parameter. */
export async function runBundle<Exports>(
  text: string,
  parameterName: string,
  takeExports: (exports: Exports) => void,
): Promise<void> {
  await new Function(parameterName, text)(takeExports);
}
