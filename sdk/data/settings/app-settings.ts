import { deviceVar, userVar } from './persistent-var';
import { updateVariable } from './update-variable';

export const ORVEL_SERVICES_TOKEN_VAR = 'ORVEL_SERVICES_TOKEN';
export const ORVEL_SERVICES_REGISTERED_VAR = 'ORVEL_SERVICES_REGISTERED';

/** The token that the cloud service issued at registration. */
export const servicesTokenPvar = userVar(ORVEL_SERVICES_TOKEN_VAR, {
  defaultValue: '',
  isSecret: true,
});

/** The time of that registration; empty while there is none. */
export const registrationStatusPvar = userVar(ORVEL_SERVICES_REGISTERED_VAR, { defaultValue: '' });

export const installAppUpdatesOnRestart = deviceVar('installAppUpdatesOnRestart', {
  defaultValue: true,
});

/** Whether the user's other devices, and people trusted as the user, may update this one. */
export const allowRemoteAppUpdateRestart = deviceVar('allowRemoteAppUpdateRestart', {
  defaultValue: true,
});

export const hasShownWelcomeModal = deviceVar('hasShownWelcomeModal', { defaultValue: false });

export function persistOrvelServicesToken(token: string): Promise<void> {
  return updateVariable(servicesTokenPvar, () => token);
}

/** The token goes first: without it, the user must not count as registered. */
export async function persistOrvelServicesRegistration(token: string): Promise<void> {
  await persistOrvelServicesToken(token);
  await updateVariable(registrationStatusPvar, () => new Date().toISOString());
}
