/** Asks an executable that would start the application to run the given script. Node does anyway. */
const INTERPRETER_SWITCH = 'ORVEL_RUN_AS_NODE';

export function orvelWrapperScript(
  executable: string,
  script: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== 'win32') return `#!/bin/bash\n${execLine(executable, script)} "$@"\n`;
  const lines = [
    '@echo off',
    'setlocal DisableDelayedExpansion',
    `set ${INTERPRETER_SWITCH}=1`,
    `${quoteForCmd(executable)} ${quoteForCmd(script)} %*`,
  ];
  return `${lines.join('\r\n')}\r\n`;
}

/** The script that Git runs for "orvel://" remotes; on Windows through a POSIX shell of its own. */
export function gitRemoteHelperScript(
  executable: string,
  script: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const toPosix = (path: string) => (platform === 'win32' ? path.replaceAll('\\', '/') : path);
  return `#!/bin/sh\n${execLine(toPosix(executable), toPosix(script))} git-remote-helper "$@"\n`;
}

function execLine(executable: string, script: string): string {
  return `${INTERPRETER_SWITCH}=1 exec ${quoteForShell(executable)} ${quoteForShell(script)}`;
}

function quoteForShell(path: string): string {
  return `'${path.replaceAll("'", "'\\''")}'`;
}

function quoteForCmd(path: string): string {
  return `"${path.replaceAll('%', '%%')}"`;
}
