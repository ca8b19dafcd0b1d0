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
import { unrefTimer, withTimeout } from '../../sdk/util/timers';
import { Backoff } from '../net/backoff';
import type { CloudConnection } from '../net/cloud-connection';
import type { CloudServer } from '../net/cloud-server';

/** The welcome dialog stays open for so long. */
const PATIENCE_MS = 4000;
/** How long a busy service may take to answer. After that the connection is closed, and the next one registers anew. */
const ANSWER_TIMEOUT_MS = 60_000;
/** The longest pause between two tries. The service takes few newcomers an hour from one address, as an office's. */
const LONGEST_RETRY_MS = 10 * 60_000;

const registrationsByConnection = new WeakMap<CloudConnection, Promise<string>>();

/** Registers now, and answers the service's token within seconds, or fails. A later token is kept all the same. */
export async function register(
  userContext: UserContext,
  cloudServer: CloudServer,
): Promise<string> {
  await cloudServer.reach();
  const registration = registerForAllDevices(userContext, cloudServer);
  return withTimeout(registration, PATIENCE_MS, 'The cloud service did not answer yet');
}

/**
 * Registers the user whenever the service can be reached, until that has worked. The welcome and a change of key
 * register them too, but the service may have been out of reach then, and without a mailbox there no invite arrives.
 */
export function registerOnceReached(userContext: UserContext, cloudServer: CloudServer): void {
  const welcomeStatus = welcomeStatusOf(userContext);
  async function bringUpToDate(): Promise<void> {
    const isWelcomed = await welcomeStatus.loadingPromise;
    const registeredAt = await registrationStatusOf(userContext).loadingPromise;
    const handOvers = await ownHandOvers(userContext);
    if (registeredAt()) return void (await registerOrAuthenticate(cloudServer, handOvers));
    // An email binds a key there too, which may have been replaced since.
    const isKnown = isWelcomed() || handOvers.length > 0;
    if (isKnown) await registerForAllDevices(userContext, cloudServer);
  }
  const backoff = new Backoff(LONGEST_RETRY_MS);
  let retryTimer: NodeJS.Timeout | undefined;
  const begin = () => {
    clearTimeout(retryTimer);
    bringUpToDate().then(
      () => backoff.reset(),
      (error) => {
        if (userContext.disposed) return;
        if (backoff.failures === 0)
          console.warn('Could not register with the cloud service:', errorMessage(error));
        backoff.fail();
        // A try needs a connection. Where there is none, the next one begins anew.
        const tryAgain = () => cloudServer.current && begin();
        retryTimer = unrefTimer(setTimeout(tryAgain, backoff.remainingMs));
      },
    );
  };
  cloudServer.onConnected(begin);
  welcomeStatus.subscribe(() => cloudServer.current && begin());
}

async function registerForAllDevices(
  userContext: UserContext,
  cloudServer: CloudServer,
): Promise<string> {
  const token = await registerOrAuthenticate(cloudServer, await ownHandOvers(userContext));
  await persistOrvelServicesRegistration(token, userContext);
  return token;
}

/** Binds the user's id to their key at the service, or shows again that it is. Answers its token. */
export async function registerOrAuthenticate(
  cloudServer: CloudServer,
  handOvers: AnchorKeyEntry[] = [],
): Promise<string> {
  const cloud = await cloudServer.reach();
  // Callers share one registration: with a second nonce, the service would refuse what was signed for the first.
  const registration =
    registrationsByConnection.get(cloud) ??
    proveKey(cloud, handOvers).finally(() => registrationsByConnection.delete(cloud));
  registrationsByConnection.set(cloud, registration);
  return registration;
}

async function proveKey(cloud: CloudConnection, handOvers: AnchorKeyEntry[]): Promise<string> {
  const { localDevice } = cloud.connection;
  const patiently = { timeoutMs: ANSWER_TIMEOUT_MS };
  const nonce = await cloud.call(REGISTRATION_NONCE_CALL, undefined, patiently);
  const statement = registrationStatement(localDevice, cloud.origin, nonce);
  const signed = localDevice.signObjectWithSecretKey(statement);
  const { token } = await cloud.call(REGISTER_CALL, { ...signed, handOvers }, patiently);
  return token;
}

async function ownHandOvers(userContext: UserContext): Promise<AnchorKeyEntry[]> {
  const profile = await userContext.getMe();
  return profile ? handOversOf(profile) : [];
}
