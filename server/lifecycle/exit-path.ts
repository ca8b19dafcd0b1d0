import { disposeScheduler } from '../../orvel-device/scheduler/scheduler';
import { peekUserContext } from '../../sdk/context/current';
import { withTimeout } from '../../sdk/util/timers';
import { getDesktop } from '../desktop/current';
import { clearCopiedSecret } from './secret-clipboard';

/** Finishes an exit by itself: it quits, relaunches or installs. */
export type AppExitHandler = (exit: { relaunch: boolean }) => Promise<void>;

const SCHEDULER_SHUTDOWN_TIMEOUT_MS = 5000;
const ISOLATED_RUNTIME_SHUTDOWN_TIMEOUT_MS = 10_000;
const RESTART_SHUTDOWN_TIMEOUT_MS = 15_000;

export const { quitApp, setAppExitHandler, shutdownForRestart, installAppShutdownHandlers } =
  createExitPath();

/** The one road of every quit, restart and signal. It holds them back until the runtimes stop. */
export function createExitPath() {
  let exitHandler: AppExitHandler | undefined;
  let runtimeShutdown: Promise<void> | undefined;
  let isRelaunchRequested = false;
  let hasExitStarted = false;
  let isShutdownComplete = false;

  function quitApp({ relaunch = false }: { relaunch?: boolean } = {}): void {
    isRelaunchRequested ||= relaunch;
    getDesktop().app.quit();
  }

  function setAppExitHandler(handler: AppExitHandler): void {
    exitHandler = handler;
  }

  /** Stops the runtimes for an exit that somebody else will make. Every later quit goes through at once. */
  async function shutdownForRestart(): Promise<void> {
    // The shutdown itself never fails, and running out of time ends the wait quietly.
    await withTimeout(shutDown(), RESTART_SHUTDOWN_TIMEOUT_MS, 'Timed out').catch(() => {});
    isShutdownComplete = true;
  }

  function installAppShutdownHandlers(): void {
    getDesktop().app.on('beforeQuit', (request) => {
      if (isShutdownComplete) return;
      request.holdBack();
      void startExit();
    });
    process.on('SIGINT', () => exitOnSignal('SIGINT (Ctrl+C)'));
    process.on('SIGTERM', () => exitOnSignal('SIGTERM'));
    process.on('SIGHUP', () => exitOnSignal('SIGHUP')); // the terminal has been closed
    // Node's own answer to this signal is a port through which any program of this machine can run code in here.
    process.on('SIGUSR1', () => {});
  }

  function exitOnSignal(name: string): void {
    console.log('');
    console.log(`Received ${name}`);
    void startExit();
  }

  async function startExit(): Promise<void> {
    if (hasExitStarted) return;
    hasExitStarted = true;
    try {
      if (exitHandler) return await exitHandler({ relaunch: isRelaunchRequested });
    } catch (error) {
      console.error('App exit handler failed; exiting without it', error);
    }
    await shutDown();
    isShutdownComplete = true;
    const { app } = getDesktop();
    if (isRelaunchRequested) app.relaunchAfterExit();
    app.quit();
  }

  async function shutDown(): Promise<void> {
    getDesktop().app.stopHearingLaunches();
    runtimeShutdown ??= stopRuntimes();
    await runtimeShutdown;
    await clearCopiedSecret();
  }

  return { quitApp, setAppExitHandler, shutdownForRestart, installAppShutdownHandlers };
}

async function stopRuntimes(): Promise<void> {
  const userContext = peekUserContext();
  if (!userContext) return;
  try {
    await withTimeout(
      disposeScheduler(userContext),
      SCHEDULER_SHUTDOWN_TIMEOUT_MS,
      'Timed out while stopping the scheduler',
    );
  } catch (error) {
    console.error('Failed to stop scheduler before exit', error);
  }
  try {
    await withTimeout(
      userContext.disposeIsolatedRuntimes(),
      ISOLATED_RUNTIME_SHUTDOWN_TIMEOUT_MS,
      'Timed out while stopping isolated package runtimes',
    );
  } catch (error) {
    console.error('Failed to stop all isolated package runtimes before exit', error);
  }
}
