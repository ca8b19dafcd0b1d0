import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { createFrameReader, type SidecarReport } from '../../sdk/device-links/sidecar/sidecar-wire';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';

/** "down" is followed by another start, "unavailable" only after a long rest, and "stopped" by none. */
export type SidecarStatus = 'starting' | 'ready' | 'down' | 'unavailable' | 'stopped';

export interface SidecarProcessEvents {
  onStatus(status: SidecarStatus, detail?: string): void;
  onReport(report: Exclude<SidecarReport, { type: 'ready' }>): void;
  onData(id: number, message: Uint8Array): void;
}

const START_TIMEOUT_MS = 30_000;
const EXIT_TIMEOUT_MS = 3000;
const FIRST_RESTART_DELAY_MS = 250;
const MAX_FAILURES = 5;
const FAILURE_WINDOW_MS = 60_000;
/** How long the program rests after five failures, of which the machine's lack of memory may have been the cause. */
const REST_MS = 30 * 60_000;

/** Keeps the sidecar program running. One that has failed five times in a minute is left alone for a while. */
export class SidecarProcess {
  status: SidecarStatus = 'starting';

  readonly #binaryPath: string;
  readonly #events: SidecarProcessEvents;
  #child: ChildProcessWithoutNullStreams | undefined;
  #failureTimes: number[] = [];
  /** The limit of a start, or the delay before the next one. */
  #timer: NodeJS.Timeout | undefined;

  constructor(binaryPath: string, events: SidecarProcessEvents) {
    this.#binaryPath = binaryPath;
    this.#events = events;
  }

  start(): void {
    this.#setStatus('starting');
    try {
      // The host's environment may hold the user's keys. Windows has no sockets without this one.
      const env = { SystemRoot: process.env.SystemRoot };
      this.#watch(spawn(process.execPath, [this.#binaryPath], { env, windowsHide: true }));
    } catch (error) {
      this.#restartLater(errorMessage(error));
    }
  }

  write(frame: Uint8Array): void {
    this.#child?.stdin.write(frame);
  }

  dispose(): void {
    if (this.status === 'stopped') return;
    const child = this.#child;
    this.#child = undefined;
    clearTimeout(this.#timer);
    this.#setStatus('stopped');
    child?.stdin.end();
    setTimeout(() => child?.kill('SIGKILL'), EXIT_TIMEOUT_MS).unref();
  }

  #watch(child: ChildProcessWithoutNullStreams): void {
    const fail = (detail: string) => {
      if (this.#child !== child) return;
      this.#child = undefined;
      child.kill('SIGKILL');
      this.#restartLater(detail);
    };
    child.on('error', (error) => fail(error.message));
    child.once('close', (code, signal) =>
      fail(signal ? `killed by ${signal}` : `exit code ${code}`),
    );
    child.stdin.on('error', () => {}); // a write to a dead process; "close" tells why
    createInterface(child.stderr).on('line', (line) => {
      if (line.trim()) console.warn(`[Sidecar] ${cutOutsideText(line)}`);
    });
    const reader = createFrameReader<SidecarReport>((report) => {
      if (report.type !== 'ready') return this.#events.onReport(report);
      clearTimeout(this.#timer);
      this.#setStatus('ready', `process ${child.pid}`);
    }, this.#events.onData);
    child.stdout.on('data', (chunk: Buffer) => {
      try {
        if (this.#child === child) reader.push(chunk);
      } catch (error) {
        fail(errorMessage(error));
      }
    });
    this.#child = child;
    this.#timer = setTimeout(() => fail('it did not start in time'), START_TIMEOUT_MS).unref();
  }

  #restartLater(detail: string): void {
    clearTimeout(this.#timer);
    const now = performance.now();
    this.#failureTimes = [...this.#failureTimes.filter((at) => now - at < FAILURE_WINDOW_MS), now];
    const failures = this.#failureTimes.length;
    const hasGivenUp = failures >= MAX_FAILURES;
    const delayMs = hasGivenUp ? REST_MS : FIRST_RESTART_DELAY_MS * 2 ** (failures - 1);
    this.#timer = setTimeout(() => this.start(), delayMs);
    if (hasGivenUp) this.#timer.unref();
    this.#setStatus(hasGivenUp ? 'unavailable' : 'down', detail);
  }

  #setStatus(status: SidecarStatus, detail?: string): void {
    this.status = status;
    this.#events.onStatus(status, detail);
  }
}
