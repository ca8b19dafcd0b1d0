/*
 * Prepares one device's folders, worker build and environment once, then hands back a function
 * that starts a host program on them. Each start shares the same home and user, so a later one
 * finds what an earlier one left there.
 */
import { buildWorker } from '../../scripts/build-worker.mjs';
import { hostEnvironment, NO_DISPLAY } from './application';
import { NO_KEYRING } from './keyring';
import { newUser } from './peers';
import { type Program, startProgram } from './program';
import type { PackageHostCommands } from './programs/package-host';
import { scratchFolder } from './scratch';

export type PackageHost = Program<PackageHostCommands>;

/** A new device of the user, without a display. Answers what starts its host, again and again. */
export async function packageHostStarter(
  user = newUser(),
): Promise<(settings?: Record<string, string>) => Promise<PackageHost>> {
  const [home, publicFolder] = [scratchFolder(), scratchFolder()];
  await buildWorker(publicFolder);
  const env = {
    ...NO_DISPLAY,
    ...NO_KEYRING,
    ...(await hostEnvironment()),
    ORVEL_PUBLIC_DIR: publicFolder,
    SHELL: '/bin/sh',
    USER_ID: user.userId,
    SECRET_KEY: user.keys.secretKey,
  };
  // `settings` is spread last, so a single start can override any variable without affecting the
  // next.
  return (settings) =>
    startProgram('test/support/programs/package-host.ts', {
      home,
      env: { ...env, ...settings },
      isShippedBuild: true,
    });
}
