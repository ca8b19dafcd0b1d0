/*
 * Starts hosts for the desktop tests and waits for their pages. launchHost returns once the
 * program is started, startHost also waits for the page, and each host is remembered so that it is
 * stopped after the tests, even failed ones.
 */
import assert from 'node:assert/strict';
import { after } from 'node:test';
import { eventually } from '../support/eventually';
import { HEADLESS } from '../support/headless';
import { type Program, type ProgramOptions, startProgram } from '../support/program';
import type { HostCommands } from './host';

export type Host = Program<HostCommands>;

const hosts: Host[] = [];
after(() => Promise.all(hosts.map((host) => host.stop())));

export async function launchHost({ env, ...options }: ProgramOptions = {}): Promise<Host> {
  // The caller's env is spread last, so a test can override each default.
  const host = await startProgram<HostCommands>('test/desktop/host.ts', {
    ...options,
    env: { ...HEADLESS, ORVEL_PUBLIC_DIR: 'test/desktop/public', ...env },
  });
  hosts.push(host);
  return host;
}

export async function startHost(options?: ProgramOptions): Promise<Host> {
  const host = await launchHost(options);
  await host.call('whenLoaded');
  return host;
}

/**
 * The script runs again on each try, so it must not change the page.
 */
export function untilPageSays(host: Host, script: string, expected: unknown): Promise<void> {
  return eventually(async () => assert.deepEqual(await host.call('run', script), expected));
}

/** Does something that ends the page's document, and waits for the next one. */
export async function replacingDocument(host: Host, action: () => unknown): Promise<void> {
  // The mark dies with its document. In the next one isOld is missing and reads as false, which
  // tells a new page from an old one that is still there.
  await host.call('run', 'window.isOld = true');
  await action();
  await untilPageSays(host, '[window.isOld ?? false, window.bridgeAtStart]', [false, 'object']);
  await host.call('whenLoaded');
}
