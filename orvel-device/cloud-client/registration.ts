import type { UserContext } from '../../sdk/context/user-context';
import {
  persistOrvelServicesRegistration,
  registrationStatusOf,
  welcomeStatusOf,
} from '../../sdk/data/settings/app-settings';
import {
  REGISTER_CALL,
  REGISTRATION_NONCE_CALL,
  registrationStatement,
} from '../../sdk/services/calls';
import { errorMessage } from '../../sdk/util/errors';
import type { CloudServer } from '../net/cloud-server';

// The welcome dialog stays open until we have an answer.
const PROMPTLY = { timeoutMs: 4000 };

/** Registers the user, and notes it for all their devices. Answers the service's token. */
export async function register(
  userContext: UserContext,
  cloudServer: CloudServer,
): Promise<string> {
  const token = await registerOrAuthenticate(cloudServer);
  await persistOrvelServicesRegistration(token, userContext);
  return token;
}

/**
 * The end of the welcome registers the user, who may be offline then. Without a mailbox at the
 * service no invite would reach them there, so it is done when the service is next reached.
 */
export function registerOnceReached(userContext: UserContext, cloudServer: CloudServer): void {
  async function registerIfOwed(): Promise<void> {
    const isWelcomed = await welcomeStatusOf(userContext).loadingPromise;
    const registeredAt = await registrationStatusOf(userContext).loadingPromise;
    if (isWelcomed() && !registeredAt()) await register(userContext, cloudServer);
  }
  cloudServer.onConnected(() => {
    registerIfOwed().catch((error) => {
      if (userContext.disposed) return;
      console.warn('Could not register with the cloud service:', errorMessage(error));
    });
  });
}

/** Binds the user's id to their key at the service, or shows again that it is. Answers its token. */
export async function registerOrAuthenticate(cloudServer: CloudServer): Promise<string> {
  const cloud = await cloudServer.reach();
  const { localDevice } = cloud.connection;
  const nonce = await cloud.call(REGISTRATION_NONCE_CALL, undefined, PROMPTLY);
  const statement = registrationStatement(localDevice, cloud.origin, nonce);
  const signed = localDevice.signObjectWithSecretKey(statement);
  const { token } = await cloud.call(REGISTER_CALL, signed, PROMPTLY);
  return token;
}
