import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { constants } from 'node:os';
import { createInterface } from 'node:readline';
import { Readable, Writable } from 'node:stream';
import { sleep } from '../../../sdk/util/timers';
import { programEnvironment } from '../../base/identity-environment';
import type { AppEvents, ProcessEnd } from '../types';
import { browserCommand, NO_DISPLAY } from './command';
import { type Protocol, ProtocolPipe } from './devtools-pipe';
import { NoWindowError } from './no-window-error';
import { prepareProfile } from './profile';

// Tries to start a browser. One whose host was killed takes a moment to end, and a new one defers to it.
const START_ATTEMPTS = 25;
const START_PAUSE_MS = 200;
const CLOSE_TIMEOUT_MS = 5000;

type Permissions = Record<string, Protocol.Browser.PermissionSetting>;

/** The window's page may not read the clipboard: packages draw in it, and a copied secret key may lie there. */
const WINDOW_PERMISSIONS: Permissions = {
  'clipboard-read': 'denied',
  'clipboard-write': 'granted',
};
const HIDDEN_PERMISSIONS: Permissions = {
  'clipboard-read': 'granted',
  'clipboard-write': 'granted',
  notifications: 'granted',
  'idle-detection': 'granted',
};

/** One run of the user's browser, with one window. It ends by itself when our pipes close. */
export class Browser extends EventEmitter<Pick<AppEvents, 'processGone'>> {
  readonly pipe: ProtocolPipe;
  readonly profileFolder: string;
  readonly ended: Promise<ProcessEnd>;
  readonly #child: ChildProcess;
  #windowTargetId = '';
  #hiddenContext?: Promise<string>;
  #hasNoDisplay = false;

  /** `signal` ends the wait: a browser may never answer, as where debugging it is forbidden. */
  static async start(profileFolder: string, signal?: AbortSignal): Promise<Browser> {
    for (let attempt = 1; ; attempt++) {
      signal?.throwIfAborted();
      const browser = new Browser(profileFolder);
      const giveUp = () => void browser.close();
      signal?.addEventListener('abort', giveUp);
      const end = await Promise.race([browser.#findWindow(), browser.ended]);
      signal?.removeEventListener('abort', giveUp);
      if (!end) return browser;
      signal?.throwIfAborted();
      if (browser.#hasNoDisplay) throw new NoWindowError(NO_DISPLAY);
      if (end.exitCode !== 0 || attempt === START_ATTEMPTS) {
        throw new NoWindowError(`the browser stopped while starting (exit code ${end.exitCode})`);
      }
      await sleep(START_PAUSE_MS);
    }
  }

  private constructor(profileFolder: string) {
    super();
    const { program, args } = browserCommand(profileFolder);
    prepareProfile(profileFolder);
    this.profileFolder = profileFolder;
    // Detached, so that Ctrl+C reaches the host alone, which then stops everything in order.
    this.#child = spawn(program, args, {
      env: programEnvironment(),
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
    });
    const [, , complaints, calls, answers] = this.#child.stdio;
    if (!complaints || !(calls instanceof Writable) || !(answers instanceof Readable)) {
      throw new NoWindowError('the browser could not be started');
    }
    this.pipe = new ProtocolPipe(calls, answers);
    createInterface(complaints).on('line', (line) => this.#readComplaint(line));
    this.ended = new Promise((resolve) => {
      this.#child.on('exit', (code, signal) => resolve(describeEnd(code, signal)));
      this.#child.on('error', () => resolve({ reason: 'launch-failed', exitCode: 'unknown' }));
    });
  }

  get windowTargetId(): string {
    return this.#windowTargetId;
  }

  /** A session of the browser apart from the window's, for pages that may do more than it. */
  hiddenContext(): Promise<string> {
    this.#hiddenContext ??= this.#openHiddenContext();
    return this.#hiddenContext;
  }

  async #openHiddenContext(): Promise<string> {
    const { browserContextId } = await this.pipe.root.send('Target.createBrowserContext');
    this.#setPermissions(HIDDEN_PERMISSIONS, browserContextId);
    return browserContextId;
  }

  #setPermissions(permissions: Permissions, browserContextId?: string): void {
    for (const [name, setting] of Object.entries(permissions)) {
      const permission = { permission: { name }, setting, browserContextId };
      this.pipe.root.tell('Browser.setPermission', permission);
    }
  }

  async close(): Promise<void> {
    this.pipe.root.tell('Browser.close');
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), CLOSE_TIMEOUT_MS);
    await this.ended;
    clearTimeout(timer);
  }

  /** The first page is our window. Any later one is a browser's window, and is closed at once. */
  #findWindow(): Promise<void> {
    const { root } = this.pipe;
    root.tell('Target.setDiscoverTargets', { discover: true });
    this.#setPermissions(WINDOW_PERMISSIONS);
    return new Promise((resolve) => {
      root.on('Target.targetCreated', ({ targetInfo: { type, url, targetId } }) => {
        if (type !== 'page' || url.startsWith('devtools:')) return;
        if (this.#windowTargetId) root.tell('Target.closeTarget', { targetId });
        else this.#windowTargetId = targetId;
        resolve();
      });
    });
  }

  /** The debugging interface tells nothing of the browser's other processes. Its error output does. */
  #readComplaint(line: string): void {
    this.#hasNoDisplay ||= /Missing X server|Failed to connect to Wayland/.test(line);
    const gpuExitCode = /GPU process exited unexpectedly: exit_code=(-?\d+)/.exec(line)?.[1];
    if (gpuExitCode) {
      this.emit('processGone', { type: 'GPU', reason: 'crashed', exitCode: Number(gpuExitCode) });
    } else if (line.includes('Network service crashed')) {
      const name = 'Network Service';
      this.emit('processGone', { type: 'Utility', name, reason: 'crashed', exitCode: 'unknown' });
    }
  }
}

function describeEnd(code: number | null, signal: NodeJS.Signals | null): ProcessEnd {
  if (!signal)
    return { reason: code === 0 ? 'clean-exit' : 'crashed', exitCode: code ?? 'unknown' };
  const isKilled = signal === 'SIGKILL' || signal === 'SIGTERM';
  return { reason: isKilled ? 'killed' : 'crashed', exitCode: constants.signals[signal] };
}
