import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { updateCliAuthFile } from './cli-auth-file';

const cliDbAccessEnabled = deviceVar('cliDbAccessEnabled', { defaultValue: false });

/** Absent until the setting has loaded or the user has chosen. */
let isEnabled: boolean | undefined;

/** Whether the command-line tool may query the stores. */
export function isDbAccessEnabled(): boolean {
  return isEnabled ?? false;
}

/** Completes once somebody is signed in. A choice made before that holds over the stored one. */
export async function initDbAccessFromStorage(): Promise<void> {
  await cliDbAccessEnabled.loadingPromise;
  isEnabled ??= cliDbAccessEnabled() === true;
  updateCliAuthFile(isEnabled);
}

/** Holds at once, although it can be stored only once somebody is signed in. */
export function setDbAccessEnabled(enabled: boolean): void {
  isEnabled = enabled;
  updateCliAuthFile(enabled);
  updateVariable(cliDbAccessEnabled, () => enabled).catch(() => {}); // the variable has logged why
}
