/*
 * Declares tools that report local folders and the application version, open or describe a
 * directory, and publish a package. Callers type their calls with the interface, while the
 * definition gives the same tools as names, descriptions and input fields. The hyphenated names
 * are the link between the two, so each key of the interface must equal the string passed to
 * `tool`. Registration happens on loading, and each call of the getter returns a separate copy.
 */
import { desktopToolsContractId } from '../../system/ids';
import { declareSystemContract, freshCopies, tool } from './declare';

export const DESKTOP_TOOLS_CONTRACT_VERSION = 1;

export interface DesktopToolsContract {
  /**
   * The tools all answer with a plain string. Their declarations name no outputs, so `tool` gives
   * each an empty `outputFields` list.
   */
  tools: {
    'get-user-home-directory'(): Promise<string>;
    'get-orvel-data-directory'(): Promise<string>;
    'open-directory-in-os'(input?: { dirPath?: string }): Promise<string>;
    'get-orvel-packages-directory'(): Promise<string>;
    'describe-directory-contents'(input: {
      dirPath: string;
      /**
       * The definition gives this field an object rather than a description string, because only
       * an object can also carry `defaultValue`. An absent depth is declared to mean 0, which
       * lists the directory without going into its subdirectories.
       */
      recurseDepth?: number;
    }): Promise<string>;
    'app-version'(): Promise<string>;
    'publish-package'(input: PublishPackageInput): Promise<string>;
  };
}

/**
 * Every field is optional to the compiler, so `{}` type-checks, yet the tool's description
 * requires `packageId` or `name`. That rule can't be read from the type, and the remaining fields
 * override defaults.
 */
export interface PublishPackageInput {
  packageId?: string;
  name?: string;
  localPath?: string;
  versionTag?: string;
  version?: string;
  outputDir?: string;
}

export const getDesktopToolsContractDefinition = freshCopies(
  declareSystemContract(desktopToolsContractId, DESKTOP_TOOLS_CONTRACT_VERSION, () => ({
    name: 'System Desktop Tools',
    description: 'Local desktop folders, the application version and package publishing.',
    tools: [
      tool('get-user-home-directory', "Get the path to the user's home directory"),
      tool('get-orvel-data-directory', 'Get the path to the directory where Orvel stores its data'),
      tool(
        'open-directory-in-os',
        "Open a path to a directory of file in the OS's file UI (Explorer on Windows and Finder on Mac OS).  Pass in the path to the directory to show, if no path is passed in the root directory is shown",
        {
          inputs: {
            'dirPath?: string':
              'Path to the directory to show. Omitting the path will open the root directory.',
          },
        },
      ),
      tool(
        'get-orvel-packages-directory',
        'Get the path to the directory where Orvel stores its packages',
      ),
      tool(
        'describe-directory-contents',
        'Gets all files and subdirectories in a directory and returns a string representation of them',
        {
          inputs: {
            'dirPath: string': 'Path to the directory to describe.',
            'recurseDepth?: number': {
              description:
                'The depth to recurse into subdirectories. 0 means no recursion. Default is 0.',
              defaultValue: 0,
            },
          },
        },
      ),
      tool(
        'app-version',
        'This tool returns the version of the app.  Rarely used, but useful for debugging.',
      ),
      tool(
        'publish-package',
        "Build a signed package tarball and its pointer record, to upload by hand. Needs the package signing key in the user's personal store.",
        {
          inputs: {
            'packageId?: string': 'The package id. Either this or name is required.',
            'name?: string': 'The exact package name.',
            'localPath?: string': "Overrides the package's source folder.",
            'versionTag?: string': 'The release channel; "stable" by default.',
            'version?: string': "Overrides the version of the package's package.json.",
            'outputDir?: string': 'The artifact folder; "dist/publish" by default.',
          },
        },
      ),
    ],
  })),
);
