import type { UserContext } from '../../sdk/context/user-context';
import {
  persistOrvelServicesRegistration,
  registrationStatusOf,
  welcomeStatusOf,
} from '../../sdk/data/settings/app-settings';
import type { AnchorKeyEntry } from '../../sdk/identity/anchor-document';
import { handOversOf } from '../../sdk/key-resolution/succession';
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
  const token = await registerOrAuthenticate(cloudServer, await ownHandOvers(userContext));
  await persistOrvelServicesRegistration(token, userContext);
  return token;
}

/**
 * Without a mailbox at the service no invite would reach the user there. They may have been offline at
 * the end of the welcome, which registers them, or when they replaced the key that the service knows.
 */
export function registerOnceReached(userContext: UserContext, cloudServer: CloudServer): void {
  async function bringUpToDate(): Promise<void> {
    const isWelcomed = await welcomeStatusOf(userContext).loadingPromise;
    const registeredAt = await registrationStatusOf(userContext).loadingPromise;
    const handOvers = await ownHandOvers(userContext);
    if (registeredAt()) await registerOrAuthenticate(cloudServer, handOvers);
    // An email binds a key there too, which may have been replaced since.
    else if (isWelcomed() || handOvers.length > 0) await register(userContext, cloudServer);
  }
  cloudServer.onConnected(() => {
    bringUpToDate().catch((error) => {
      if (userContext.disposed) return;
      console.warn('Could not register with the cloud service:', errorMessage(error));
    });
  });
}

/** Binds the user's id to their key at the service, or shows again that it is. Answers its token. */
export async function registerOrAuthenticate(
  cloudServer: CloudServer,
  handOvers: AnchorKeyEntry[] = [],
): Promise<string> {
  const cloud = await cloudServer.reach();
  const { localDevice } = cloud.connection;
  const nonce = await cloud.call(REGISTRATION_NONCE_CALL, undefined, PROMPTLY);
  const statement = registrationStatement(localDevice, cloud.origin, nonce);
  const signed = localDevice.signObjectWithSecretKey(statement);
  const { token } = await cloud.call(REGISTER_CALL, { ...signed, handOvers }, PROMPTLY);
  return token;
}

async function ownHandOvers(userContext: UserContext): Promise<AnchorKeyEntry[]> {
  const profile = await userContext.getMe();
  return profile ? handOversOf(profile) : [];
}
