/*
 * Runs the life of the process, from the instance lock to the exit. A launch that fails to get the
 * lock hands its command line to the holder, and the ending waits for that hand-over. `quit` can
 * be held back by a listener; `exit` cannot, and both finish in the same exit listener, which
 * frees the lock and starts any successor.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '../../../sdk/util/errors';
import { relaunchEnvironment } from '../../base/identity-environment';
import { MachineFault } from '../../base/machine-faults';
import type { AppEvents, DesktopApp } from '../types';
import { APP_NAME, findAppPaths, ownCommand, readAppVersion } from './installation';
import { InstanceLock } from './instance-lock';
import { registerScheme } from './scheme';

type Command = ReturnType<typeof ownCommand>;

/** This process as a desktop application: its lock, its end, and its start after that end. */
export class ProcessApp extends EventEmitter<AppEvents> implements DesktopApp {
  readonly name = APP_NAME;
  readonly version = readAppVersion();
  readonly platform = process.platform;
  /**
   * Stays above `isPackaged` and `#lock`: fields are initialised in order, and both read it.
   */
  readonly paths = findAppPaths();
  readonly isPackaged = existsSync(join(this.paths.resources, 'release.json'));
  readonly #lock = new InstanceLock(this.paths.userData);
  readonly #closeWindows: () => Promise<void>;
  #handOver?: Promise<void>;
  #relaunchCommand?: Command;
  #isEnding = false;

  constructor(closeWindows: () => Promise<void>) {
    super();
    this.#closeWindows = closeWindows;
  }

  get isEnding(): boolean {
    return this.#isEnding;
  }

  takeInstanceLock(): boolean {
    // The command line is handed over once; later calls just answer false.
    if (this.#handOver !== undefined) return false;
    if (this.#lock.take((argv) => this.emit('secondInstance', argv))) return true;
    this.#handOver = this.#lock.handOver(process.argv).catch((cause) => {
      const advice = 'Wait until its window comes forward, or end its process and start it again.';
      throw new MachineFault(`${this.name} is running already, but does not answer. ${advice}`, {
        cause,
      });
    });
    // Handles the rejection even if nobody calls `whenHandedOver`, which still fails for those who
    // do. The exit code set here is the one `#end` passes on.
    this.#handOver.catch((error) => {
      console.error(errorMessage(error));
      process.exitCode = 1;
    });
    return false;
  }

  async whenHandedOver(): Promise<void> {
    await this.#handOver;
  }

  stopHearingLaunches(): void {
    this.#lock.stopHearing();
  }

  registerScheme(scheme: string): Promise<void> {
    return registerScheme({ scheme, name: this.name, command: ownCommand(), paths: this.paths });
  }

  quit(): void {
    if (this.#isEnding) return;
    // `emit` runs its listeners synchronously, so `holdBack` counts only when called before a
    // listener first awaits. A quit that was held back can be asked for again, as `#isEnding` is
    // still false.
    let isHeldBack = false;
    this.emit('beforeQuit', {
      holdBack() {
        isHeldBack = true;
      },
    });
    if (!isHeldBack) void this.#end();
  }

  exit(code: number): void {
    // The last to hear of the exit: the stores are closed before another process may have them.
    process.once('exit', () => {
      this.#lock.release();
      if (this.#relaunchCommand) relaunch(this.#relaunchCommand);
    });
    process.exit(code);
  }

  relaunchAfterExit(executablePath?: string): void {
    this.#relaunchCommand = executablePath ? [executablePath] : ownCommand();
  }

  async #end(): Promise<void> {
    this.#isEnding = true;
    // Waits for both to settle, whether they succeed or fail, so a failed hand-over cannot keep
    // the process alive.
    await Promise.allSettled([this.#handOver, this.#closeWindows()]);
    this.exit(Number(process.exitCode ?? 0));
  }
}

function relaunch([program, ...args]: Command): void {
  // A link that started us has been acted on, and must not be opened a second time.
  const kept = process.argv.slice(2).filter((argument) => !argument.startsWith('orvel://'));
  const env = relaunchEnvironment();
  spawn(program, [...args, ...kept], { env, detached: true, stdio: 'ignore' });
}
