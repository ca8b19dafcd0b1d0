import { hostContract } from '../../../sdk/contracts/host-client/host-contract';
import type { FilesContract } from '../../../sdk/contracts/system/file-contents';
import { bytesToText } from '../../../sdk/crypto/utf8';
import { FILES_MAX_FILE_BYTES, readWholeFile } from '../../../sdk/define/whole-file';
import { repeatAfterOutage } from '../../../sdk/events/outages';
import { assertPackageBundleIntegrity } from '../../../sdk/package-loading/runnable';
import { filesContractId } from '../../../sdk/system/ids';
import { ACTIVE_STORE } from '../../clients/target-store';
import type { RunnableVersion } from './runnable-version';

/** A burst of changes to a package's rows loads its bundles once. */
export const RELOAD_DELAY_MS = 200;

const { tools } = hostContract<FilesContract>(filesContractId, 1, ACTIVE_STORE);

/** The text of a version's bundle; empty when it has none. A group's must be the one it signed. */
export async function readBundle(
  { pv, dataContext }: RunnableVersion,
  kind: 'routes' | 'ui',
): Promise<string> {
  const fileId = pv[`${kind}BundleFileId`];
  const text = fileId ? await readBundleText(fileId) : '';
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
