/*
 * Provides the tools that show and open folders, tell the application's version and publish a
 * package. The folder tools and the version tool are fixed objects, while the publishing tool is
 * made anew for each data context because it needs that context's user. The resolver joins them
 * and checks the result against the contract before handing it on. Paths given by callers go
 * through resolvePath before they are used.
 */
import type { DataContext } from '../../../sdk/context/data-context';
import {
  provideSystemContract,
  type SystemTools,
} from '../../../sdk/contracts/provider/system-provider';
import {
  type DesktopToolsContract,
  getDesktopToolsContractDefinition,
  type PublishPackageInput,
} from '../../../sdk/contracts/system/desktop-tools';
import { AccessLevel } from '../../../sdk/system/levels';
import { packagesRootDir } from '../../../sdk/system/packages-root';
import { getOrvelAppDir, getUserHomeDirectory, resolvePath } from '../../../server/base/host-paths';
import { getDesktop } from '../../../server/desktop/current';
import { openWithOS } from '../../../server/desktop/open-with-os';
import { publishPackage } from '../../../server/packages/publish-package';
import { describeDirectory } from './describe-directory';

/**
 * The two tools left out are added in the resolver. For the rest the type demands an
 * implementation of each.
 */
type DirectoryTools = Omit<DesktopToolsContract['tools'], 'app-version' | 'publish-package'>;

const { Owner, Reader, Self } = AccessLevel;

/** The level of tools that show and open any path. */
const admission = { accessLevel: Owner };

const directoryToolImplementations: SystemTools<DirectoryTools> = {
  'get-user-home-directory': { ...admission, run: getUserHomeDirectory },
  'get-orvel-data-directory': { ...admission, run: getOrvelAppDir },
  'open-directory-in-os': { ...admission, run: ({ dirPath }) => openDirectory(dirPath) },
  'get-orvel-packages-directory': { ...admission, run: () => resolvePath(packagesRootDir) },
  'describe-directory-contents': {
    ...admission,
    // Without a depth just the folder itself is listed: subfolders are named but not entered.
    run: ({ dirPath, recurseDepth = 0 }) => describeDirectory(resolvePath(dirPath), recurseDepth),
  },
};

/**
 * The desktop is looked up on each call, so this module can load before one is installed.
 */
const appVersionTool = { accessLevel: Reader, run: () => getDesktop().app.version };

export function provideDesktopTools(): void {
  provideSystemContract<DesktopToolsContract>(
    getDesktopToolsContractDefinition,
    resolveDesktopTools,
  );
}

function resolveDesktopTools(dataContext: DataContext) {
  const tools = {
    ...directoryToolImplementations,
    'app-version': appVersionTool,
    'publish-package': publishPackageTool(dataContext),
  };
  // Compares by name when the tools are resolved, so a tool that the contract declares but nothing
  // implements stops here with its name and not at its first call.
  for (const { name } of getDesktopToolsContractDefinition().tools) {
    if (!(name in tools)) throw new Error(`Missing desktop tool implementation: ${name}`);
  }
  return { tools };
}

/**
 * Holds on to the user of the data context, so the caller's input does not decide for whom the
 * package is published.
 */
function publishPackageTool({ userContext }: DataContext) {
  return {
    accessLevel: Self,
    run: (input: PublishPackageInput) => publishPackage(userContext, input),
  };
}

/**
 * A missing path means the root folder. The text is returned only after the opening has succeeded;
 * a failure goes to the caller as an error.
 */
async function openDirectory(dirPath = '/'): Promise<string> {
  const path = resolvePath(dirPath);
  await openWithOS(path);
  return `Opened ${path}`;
}
