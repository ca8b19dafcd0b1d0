/*
 * Registers how the Identity contract is resolved, and puts its tools together from the pairing
 * controller, the key tools and the session functions below. The host is asked for its controller
 * and session at each resolution, and the level needed for changes follows from whether a data
 * context came with it. Signing in and out act on the credentials the host stores, whereas
 * registering with the cloud service works on the running user context. getSession compares the
 * two.
 */
import { peekUserContext } from '../../sdk/context/current';
import { registerContractResolver } from '../../sdk/contracts/provider/resolvers';
import { systemResolution, toolFor } from '../../sdk/contracts/provider/system-provider';
import {
  getIdentityContractDefinition,
  IDENTITY_CONTRACT_VERSION,
} from '../../sdk/contracts/system/identity';
import type { IdentityContract, IdentityTools } from '../../sdk/contracts/system/identity-shape';
import type { ContractResolution } from '../../sdk/contracts/types';
import { assertWholeSecretKey } from '../../sdk/crypto/secret-key-check';
import { ORVEL_SERVICES_REGISTERED_VAR } from '../../sdk/data/settings/app-settings';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { identityContractId } from '../../sdk/system/ids';
import { AccessLevel } from '../../sdk/system/levels';
import { register } from '../cloud-client/registration';
import { refuseReplacedKey } from '../identity/refuse-replaced-key';
import type { DevicePairingController } from '../pairing/controller';
import { getDeviceRuntime } from '../runtime/device-runtime';
import { type KeySession, keyTools } from './identity-keys';

/** What only the host can do with the signed-in identity. */
export interface IdentitySession extends KeySession {
  /** Clears the credentials, and restarts the application on a later turn. */
  logout(): Promise<void>;
}

export interface IdentityHost {
  controller: DevicePairingController;
  session: IdentitySession;
}

/** Provides the Identity contract, also before anybody has signed in. */
export function registerIdentityContractResolver(
  resolveHost: () => IdentityHost | Promise<IdentityHost>,
): void {
  registerContractResolver(
    identityContractId,
    IDENTITY_CONTRACT_VERSION,
    // Before sign-in no caller has an access level. Afterwards only the user may change who is signed in.
    async ({ dataContext }) =>
      identityResolution(await resolveHost(), dataContext ? AccessLevel.Self : AccessLevel.None),
    { requiresUserContext: false },
  );
}

/**
 * The change level guards every tool but getSession, which is fixed at None so that a caller can
 * ask who is signed in whatever its own level.
 */
function identityResolution(
  { controller, session }: IdentityHost,
  changeLevel: AccessLevel,
): ContractResolution {
  const tool = toolFor(changeLevel);
  return systemResolution<IdentityContract>(getIdentityContractDefinition(), {
    tools: {
      startSource: tool(({ code }) => controller.startSource(code)),
      startDestination: tool((given) => controller.startDestination(given)),
      approve: tool(({ sessionId }) => controller.approve(sessionId)),
      reject: tool(({ sessionId }) => controller.reject(sessionId)),
      cancel: tool(({ sessionId }) => controller.cancel(sessionId)),
      ...keyTools(session, changeLevel),
      getSession: toolFor(AccessLevel.None)(() => getSession(session)),
      signIn: tool((credentials) => signIn(session, credentials)),
      signOut: tool(() => signOut(session)),
      registerWithOrvelServices: tool(registerWithOrvelServices),
    },
    observables: { state: controller.state },
  });
}

type SignInInput = Parameters<IdentityTools['signIn']>[0];

/**
 * Tells who is signed in by the stored credentials, and whether that user has registered, as far
 * as the running context can tell.
 */
async function getSession(session: IdentitySession): ReturnType<IdentityTools['getSession']> {
  const userId = await session.getUserId();
  if (!userId) return { registered: false };
  const userContext = peekUserContext();
  // The stored user may have no running context yet, or another user's may still be running. The
  // registration is kept in the user's own data, so false here means that it could not be looked
  // up.
  if (userContext?.userId !== userId) return { userId, registered: false };
  const variables = PersistentVars(userContext.userDataContext);
  const registeredAt = await variables.getPersistentVarValue(ORVEL_SERVICES_REGISTERED_VAR);
  // Only the presence of a value counts, not what it says.
  return { userId, registered: Boolean(registeredAt) };
}

/**
 * Both checks come before the credentials are stored, so a refused key leaves the stored ones
 * untouched.
 */
async function signIn(session: IdentitySession, { userId, secretKey }: SignInInput) {
  assertWholeSecretKey(secretKey);
  const custody = await session.getKeyCustody?.();
  // The key staged for this user goes into the check as well. A host without custody has none, and
  // passes undefined.
  await refuseReplacedKey({ userId, secretKey }, await custody?.getStagedKey(userId));
  await session.setUserIdAndSecretKey(userId, secretKey);
  return {};
}

async function signOut(session: IdentitySession) {
  // The restart comes on a later turn, which leaves time for this call to return its answer.
  await session.logout();
  return {};
}

async function registerWithOrvelServices() {
  const userContext = peekUserContext();
  // A running context is asked for, not stored credentials, because the cloud server is taken from
  // that context's runtime.
  if (!userContext) throw new Error('Sign in before registering with the cloud service');
  const { cloudServer } = getDeviceRuntime(userContext).connectionManager;
  return { token: await register(userContext, cloudServer) };
}
