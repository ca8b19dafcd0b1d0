import type { ChildProcess } from 'node:child_process';

export const OUT_OF_MEMORY = 'The package ran out of memory';

const KEPT_STDERR_CHARS = 4096;
/** A program that a privileged package started can hold the pipes open long after the exit. */
const LAST_OUTPUT_WAIT_MS = 200;

/** Resolves when the process has ended, with the reason in words for the package's health. */
export function exitReasonOf(child: ChildProcess): Promise<string> {
  let lastStderr = '';
  let isOutOfMemory = false;
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    const recent = lastStderr + text;
    isOutOfMemory ||= /FATAL ERROR: .*out of memory/.test(recent);
    lastStderr = recent.slice(-KEPT_STDERR_CHARS);
  });
  return new Promise((resolve) => {
    child.once('exit', (code, signal) => {
      const timer = setTimeout(explain, LAST_OUTPUT_WAIT_MS);
      child.once('close', explain);
      function explain(): void {
        clearTimeout(timer);
        const ending = `The package's worker ended with ${signal ?? `exit code ${code}`}`;
        const details = lastStderr.trim();
        resolve(isOutOfMemory ? OUT_OF_MEMORY : ending + (details && `: ${details}`));
      }
    });
  });
}
