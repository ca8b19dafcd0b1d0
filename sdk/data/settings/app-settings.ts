import type { UserContext } from '../../context/user-context';
import { deviceVar, userVar } from './persistent-var';
import { updateVariable } from './update-variable';

export const ORVEL_SERVICES_TOKEN_VAR = 'ORVEL_SERVICES_TOKEN';
export const ORVEL_SERVICES_REGISTERED_VAR = 'ORVEL_SERVICES_REGISTERED';

/** The token that the cloud service issued at registration. */
export const servicesTokenPvar = servicesTokenOf();

/** The time of that registration; empty while there is none. */
export const registrationStatusPvar = registrationStatusOf();

export const installAppUpdatesOnRestart = deviceVar('installAppUpdatesOnRestart', {
  defaultValue: true,
});

/** Whether the user's other devices, and people trusted as the user, may update this one. */
export const allowRemoteAppUpdateRestart = deviceVar('allowRemoteAppUpdateRestart', {
  defaultValue: true,
});

/** What the user picks; any client may have stored any value. Who shows the window applies it. */
export type ColorModePreference = 'auto' | 'light' | 'dark';
export const colorModePreference = deviceVar<ColorModePreference>('colorModePreference', {
  defaultValue: 'dark',
});

/** The window stopped answering, and has not answered since. */
export const isWindowHung = deviceVar('isWindowHung', { defaultValue: false });

export const hasShownWelcomeModal = welcomeStatusOf();

/** Takes the process's user context by default, as the next two functions do. */
export function welcomeStatusOf(userContext?: UserContext) {
  return deviceVar('hasShownWelcomeModal', { defaultValue: false, userContext });
}

function servicesTokenOf(userContext?: UserContext) {
  return userVar(ORVEL_SERVICES_TOKEN_VAR, { defaultValue: '', isSecret: true, userContext });
}

export function registrationStatusOf(userContext?: UserContext) {
  return userVar(ORVEL_SERVICES_REGISTERED_VAR, { defaultValue: '', userContext });
}

export function persistOrvelServicesToken(token: string): Promise<void> {
  return updateVariable(servicesTokenPvar, () => token);
}

/** The token goes first: without it, the user must not count as registered. */
export async function persistOrvelServicesRegistration(
  token: string,
  userContext?: UserContext,
): Promise<void> {
  await updateVariable(servicesTokenOf(userContext), () => token);
  await updateVariable(registrationStatusOf(userContext), () => new Date().toISOString());
}
