import {
  type FilesContract,
  getFilesContractDefinition,
} from '../../../sdk/contracts/system/file-contents';
import { bytesToText } from '../../../sdk/crypto/utf8';
import { FILES_MAX_FILE_BYTES, readWholeFile } from '../../../sdk/define/whole-file';
import { repeatAfterOutage } from '../../../sdk/events/outages';
import { assertPackageBundleIntegrity } from '../../../sdk/package-loading/runnable';
import { consumerPerStore } from '../../clients/per-store';
import type { RunnableVersion } from './runnable-version';

/** A burst of changes to a package's rows loads its bundles once. */
export const RELOAD_DELAY_MS = 200;

const filesFor = consumerPerStore<FilesContract>(getFilesContractDefinition);

/** The text of a version's bundle; empty when it has none. A group's must be the one it signed. */
export async function readBundle(
  { pv, dataContext }: RunnableVersion,
  kind: 'routes' | 'ui',
): Promise<string> {
  const fileId = pv[`${kind}BundleFileId`];
  const text = fileId ? await readBundleText(dataContext.dataContextId, fileId) : '';
  if (text && dataContext.groupId) assertPackageBundleIntegrity(pv, kind, text);
  return text;
}

export async function readBundleText(dataContextId: string, fileId: string): Promise<string> {
  return repeatAfterOutage(async () => {
    const { tools } = await filesFor(dataContextId).get();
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
