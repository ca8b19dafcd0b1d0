import {
  provideSystemContract,
  type SystemTools,
} from '../../../sdk/contracts/provider/system-provider';
import {
  type DesktopToolsContract,
  getDesktopToolsContractDefinition,
} from '../../../sdk/contracts/system/desktop-tools';
import { AccessLevel } from '../../../sdk/system/levels';
import { packagesRootDir } from '../../../sdk/system/packages-root';
import { getOrvelAppDir, getUserHomeDirectory, resolvePath } from '../../../server/base/host-paths';
import { getDesktop } from '../../../server/desktop/current';
import { describeDirectory } from './describe-directory';

type ProvidedTools = Omit<DesktopToolsContract['tools'], 'publish-package'>;

const { Owner, Reader } = AccessLevel;

const directoryToolImplementations: SystemTools<Omit<ProvidedTools, 'app-version'>> = {
  'get-user-home-directory': { accessLevel: Owner, run: getUserHomeDirectory },
  'get-orvel-data-directory': { accessLevel: Owner, run: getOrvelAppDir },
  'open-directory-in-os': { accessLevel: Owner, run: ({ dirPath }) => openDirectory(dirPath) },
  'get-orvel-packages-directory': { accessLevel: Owner, run: () => resolvePath(packagesRootDir) },
  'describe-directory-contents': {
    accessLevel: Owner,
    run: ({ dirPath, recurseDepth = 0 }) => describeDirectory(resolvePath(dirPath), recurseDepth),
  },
};

const appVersionTool = { accessLevel: Reader, run: () => getDesktop().app.version };

export function provideDesktopTools(): void {
  provideSystemContract<{ tools: ProvidedTools }>(
    getDesktopToolsContractDefinition,
    resolveDesktopTools,
  );
}

function resolveDesktopTools() {
  return { tools: { ...directoryToolImplementations, 'app-version': appVersionTool } };
}

async function openDirectory(dirPath = '/'): Promise<string> {
  const path = resolvePath(dirPath);
  const failure = await getDesktop().shell.openPath(path);
  if (failure) throw new Error(`Could not open ${path}: ${failure}`);
  return `Opened ${path}`;
}
