import { platform } from './platform';

/** A variable of the environment, of which the window has few and the sandbox none. Empty counts as unset. */
export function environmentSetting(name: string): string | undefined {
  const variables = platform.process?.env ?? platform.desktopAPI?.settings;
  return variables?.[name] || undefined;
}

/** A variable that holds a wait in milliseconds; nothing when it holds anything else. */
export function environmentDelayMs(name: string): number | undefined {
  // A blank text reads as 0, which would do away with the wait unasked.
  const delayMs = Number(environmentSetting(name)?.trim() || Number.NaN);
  return Number.isFinite(delayMs) && delayMs >= 0 ? delayMs : undefined;
}
