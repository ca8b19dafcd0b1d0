import { type ChildProcess, execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { access, cp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { packagesRootDir } from '../../sdk/system/packages-root';
import { feedHttpClient, type PackageHttpClient } from './feed/http-client';

/** What package management needs of the computer that it runs on. */
export interface IPackageInstallerDeps {
  /** Joins the parts to an absolute path. A leading "~" is the home folder. */
  resolvePath(...parts: string[]): string;
  packagesRootDir: string;
  /** The git address of the template that new packages are made from. */
  defaultTemplateRepo: string;
  fs: {
    exists(path: string): Promise<boolean>;
    list(folder: string): Promise<string[]>;
    readJson(path: string): Promise<unknown>;
    readFile(path: string): Promise<string>;
    writeFile(path: string, text: string): Promise<void>;
    copyFolder(from: string, to: string): Promise<void>;
    move(from: string, to: string): Promise<void>;
    remove(path: string): Promise<void>;
  };
  shell: {
    /** Runs a program, never through a command interpreter. A failure's message is what the program printed. */
    exec(program: string, args: string[], options?: { cwd?: string }): Promise<{ stdout: string }>;
  };
  http?: PackageHttpClient;
}

export interface InstallerHost {
  /** The PATH in which the user's own tools are found. Asked for when the first program runs. */
  shellPath(): Promise<string>;
  resolvePath(path: string): string;
  defaultTemplateRepo: string;
}

const MAX_OUTPUT_BYTES = 20 * 1024 * 1024;

/** Git's own settings for giving up on a server that has fallen silent. It waits for ever without them. */
const GIT_PATIENCE = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '60' };

/** Programs that end with the host: npm would go on writing into a folder that nobody waits for. */
const runningPrograms = new Set<ChildProcess>();
process.on('exit', () => {
  for (const program of runningPrograms) program.kill();
});

export function buildPackageInstallerDeps(host: InstallerHost): IPackageInstallerDeps {
  return {
    resolvePath: (...parts) => host.resolvePath(join(...parts)),
    packagesRootDir,
    defaultTemplateRepo: host.defaultTemplateRepo,
    fs: {
      exists: (path) =>
        access(path).then(
          () => true,
          () => false,
        ),
      list: (folder) => readdir(folder),
      readJson: async (path) => JSON.parse(await readFile(path, 'utf8')),
      readFile: (path) => readFile(path, 'utf8'),
      writeFile: (path, text) => writeFile(path, text),
      copyFolder: (from, to) => cp(from, to, { recursive: true, verbatimSymlinks: true }),
      move: rename,
      remove: (path) => rm(path, { recursive: true, force: true }),
    },
    shell: {
      exec: async (program, args, options) =>
        runProgram(program, args, await host.shellPath(), options?.cwd),
    },
    http: feedHttpClient,
  };
}

function runProgram(name: string, args: string[], path: string, cwd?: string) {
  const npmScript = name === 'npm' && process.platform === 'win32' && findNpmScript(path);
  const [program, programArgs] = npmScript ? ['node', [npmScript, ...args]] : [name, args];
  // Nobody could answer a prompt: the host has no terminal, or one that the user isn't looking at.
  const env = { ...GIT_PATIENCE, ...process.env, PATH: path, GIT_TERMINAL_PROMPT: '0' };
  const options = { cwd, env, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
  return new Promise<{ stdout: string }>((resolve, reject) => {
    const child = execFile(program, programArgs, options, (error, stdout, stderr) => {
      runningPrograms.delete(child);
      if (!error) return resolve({ stdout });
      // Node's text for a program that ran quotes the arguments, and an address may hold a login.
      const isSystemFailure = typeof error.code === 'string';
      const printed =
        stderr.trim() || stdout.trim() || `${name} ended with ${error.code ?? error.signal}`;
      reject(new Error(isSystemFailure ? error.message : printed));
    });
    runningPrograms.add(child);
    child.stdin?.end();
  });
}

/** Finds npm's own script: on Windows `npm` is a batch file, which only a command interpreter could run. */
function findNpmScript(path: string): string | undefined {
  return path
    .split(delimiter)
    .map((folder) => join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js'))
    .find((script) => existsSync(script));
}
