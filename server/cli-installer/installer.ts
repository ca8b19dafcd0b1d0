/*
 * Installs the `orvel` terminal command in the user's home directory. The bundled script is first
 * copied into `orvel/cli`, together with a readme and a configuration file; then two small
 * wrappers in `.local/bin` are written that run that copy with the application's own executable,
 * one for terminals and one for Git. Last, that folder is put on the PATH if it is not there yet.
 * The order matters, because the wrappers only hold paths and are useless without the synced
 * script.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { errorMessage } from '../../sdk/util/errors';
import { isPlainObject } from '../../sdk/util/plain-object';
import { CLI_CONFIG_PATH, type CliConfig } from '../../shared/cli-files';
import { getUserHomeDirectory } from '../base/host-paths';
import { replaceFile, writeContextFile } from '../base/write-files';
import { getDesktop } from '../desktop/current';
import { CLI_FILENAME, CLI_README_MD } from './readme';
import { getPathInstruction, isOnPath, tryAddToPath } from './search-path';
import { gitRemoteHelperScript, orvelWrapperScript } from './wrappers';

export interface CliInstallResult {
  success: boolean;
  /** A text for the user. */
  message: string;
  /** The user has to put the wrappers' folder on the PATH by hand. */
  needsPathUpdate: boolean;
  wrapperPath: string;
}

const EXECUTABLE = 0o755;
const READABLE = 0o644;
const INSTALLED = 'CLI installed successfully!\n\n';

const inHome = (...path: string[]) => join(getUserHomeDirectory(), ...path);
const localBinDir = () => inHome('.local', 'bin');
const syncedScriptPath = () => inHome('orvel', 'cli', CLI_FILENAME);
const getBundledCliPath = () => join(getDesktop().app.paths.resources, 'cli', CLI_FILENAME);
const gitHelperPath = () => join(localBinDir(), 'git-remote-orvel');

/** Runs at every start, so that the command always matches the application. Never fails. */
export async function installCliCommand(): Promise<CliInstallResult> {
  const wrapperPath = getWrapperScriptPath();
  const failure = { success: false, needsPathUpdate: false, wrapperPath };
  await syncCliFiles();
  const script = syncedScriptPath();
  // The sync logs its errors instead of throwing, so the file itself is the test. A copy from an
  // earlier start is good enough to go on with.
  if (!existsSync(script)) {
    return { ...failure, message: 'Failed to sync CLI files. Please try restarting the app.' };
  }
  try {
    const { platform } = getDesktop().app;
    const { execPath } = process;
    replaceFile(wrapperPath, orvelWrapperScript(execPath, script, platform), EXECUTABLE);
    replaceFile(gitHelperPath(), gitRemoteHelperScript(execPath, script, platform), EXECUTABLE);
    // A PATH that could not be changed still counts as success: the wrappers are in place, and
    // `needsPathUpdate` tells the caller about the rest.
    return { success: true, wrapperPath, ...(await putOnPath(wrapperPath, platform)) };
  } catch (error) {
    return { ...failure, message: `Failed to install CLI: ${errorMessage(error)}` };
  }
}

/** Brings the tool's script up to date. Never fails; where there is none to copy, an earlier copy stays. */
export async function syncCliFiles(): Promise<void> {
  const source = getBundledCliPath();
  if (!existsSync(source)) return console.log('CLI source not found, skipping sync:', source);
  try {
    writeContextFile(inHome('orvel', 'cli', 'README.md'), CLI_README_MD);
    // Read without an encoding, so the bytes are copied as they are. If this throws, the
    // configuration is not written either.
    replaceFile(syncedScriptPath(), readFileSync(source), EXECUTABLE);
    writeConfig();
    console.log('CLI synced to:', syncedScriptPath());
  } catch (error) {
    console.error('Failed to sync CLI files:', error);
  }
}

export function isCliInstalled(): boolean {
  return existsSync(getWrapperScriptPath());
}

export function getWrapperScriptPath(): string {
  return join(localBinDir(), getDesktop().app.platform === 'win32' ? 'orvel.cmd' : 'orvel');
}

/** The synced files and the PATH stay as they are. */
export function uninstallCliCommand(): Pick<CliInstallResult, 'success' | 'message'> {
  // Nothing to remove is a success, so a second call does no harm.
  if (!isCliInstalled()) return { success: true, message: 'CLI command was not installed.' };
  try {
    rmSync(getWrapperScriptPath());
    // With `force`, a helper that is already gone is no error.
    rmSync(gitHelperPath(), { force: true });
    return { success: true, message: 'CLI command uninstalled successfully.' };
  } catch (error) {
    return { success: false, message: `Failed to uninstall CLI: ${errorMessage(error)}` };
  }
}

export function isNodeAvailable(): boolean {
  // If `node` cannot be started at all, the status is null and nothing is thrown, so the answer is
  // false.
  return spawnSync('node', ['--version'], { stdio: 'ignore' }).status === 0;
}

/** The tool runs from a copy, and could not tell by itself where the application is. */
function writeConfig(): void {
  const path = inHome(CLI_CONFIG_PATH);
  const { paths, isPackaged } = getDesktop().app;
  // The path is made absolute, since a relative one would mean something else in the folder where
  // the tool is run.
  const config: CliConfig = {
    appPath: resolve(process.argv[1] ?? process.execPath),
    resourcesPath: paths.resources,
    startCommand: isPackaged ? 'orvel-desktop' : 'npm start',
  };
  // Keeps all else that somebody has put into the file.
  const text = `${JSON.stringify({ ...readConfig(path), ...config }, null, 2)}\n`;
  replaceFile(path, text, READABLE);
}

/**
 * A file that is absent, unreadable, malformed or holds no plain object counts as empty, so
 * `writeConfig` then starts afresh.
 */
function readConfig(path: string): object {
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isPlainObject(content) ? content : {};
  } catch {
    return {};
  }
}

async function putOnPath(
  wrapperPath: string,
  platform: NodeJS.Platform,
): Promise<Pick<CliInstallResult, 'message' | 'needsPathUpdate'>> {
  const done = (text: string) => ({ message: INSTALLED + text, needsPathUpdate: false });
  const folder = localBinDir();
  // This looks at the PATH that the running process was given, which may lack a folder that a
  // shell profile adds.
  if (isOnPath(folder)) return done("You can now use the 'orvel' command from any terminal.");

  const update = await tryAddToPath(folder, platform);
  if (!update.success) {
    const message = `CLI installed to: ${wrapperPath}\n\nCould not automatically update your PATH. Please add ~/.local/bin to your PATH manually:\n\n${getPathInstruction(folder, platform)}`;
    return { message, needsPathUpdate: true };
  }
  if (platform === 'win32') {
    return done(
      "Your PATH has been updated. Please restart any open terminals to use the 'orvel' command.",
    );
  }
  // The profiles lie directly in the home directory, so the bare name is enough: "/home/a/.zshrc"
  // becomes ".zshrc", shown as "~/.zshrc".
  const profile = update.profilePath ? basename(update.profilePath) : 'shell profile';
  return done(
    `Your ${profile} has been updated. To start using the 'orvel' command:\n\n• Open a new terminal, or\n• Run: source ~/${profile}`,
  );
}
