// The recovery email and passkeys. The user's key binds them; either then opens, without that key,
// a short session in which the cloud service publishes a new key or anchor list.
import {
  signEmailBind,
  signEmailStatus,
  signEmailUnbind,
  signPasskeyRegister,
  signSessionRequest,
} from '../../sdk/identity/account-statements';
import {
  type AnchorSession,
  EMAIL_BIND_FINISH_CALL,
  EMAIL_BIND_START_CALL,
  EMAIL_SESSION_FINISH_CALL,
  EMAIL_SESSION_START_CALL,
  EMAIL_STATUS_CALL,
  EMAIL_UNBIND_CALL,
  PASSKEY_BIND_FINISH_CALL,
  PASSKEY_BIND_START_CALL,
  PASSKEY_SESSION_FINISH_CALL,
  PASSKEY_SESSION_START_CALL,
  recoveryEmailSchema,
} from '../../sdk/services/registry';
import { errorMessage } from '../../sdk/util/errors';
import { type Account, signedRequest } from './account';
import { addServiceAnchor, isServiceOnRecord, restoreLostAnchors } from './anchor-list';
import { callRegistry, holdSession } from './service-anchor';

/** The bound email. One that was bound only half-way recovers nothing, so it counts as none and is bound again. */
export async function getRecoveryEmail(account: Account): Promise<{ email?: string }> {
  const answer = await callRegistry(EMAIL_STATUS_CALL, signedRequest(account, signEmailStatus));
  return answer.email && (await isServiceOnRecord(account)) ? answer : {};
}

export async function bindEmailStart(account: Account, email: string): Promise<void> {
  await callRegistry(EMAIL_BIND_START_CALL, bindRequest(account, email));
}

export async function bindEmailVerify(account: Account, email: string, code: string) {
  const request = { ...bindRequest(account, email), code };
  await putServiceOnRecord(account, 'email', await callRegistry(EMAIL_BIND_FINISH_CALL, request));
}

export async function unbindEmail(account: Account): Promise<void> {
  await callRegistry(EMAIL_UNBIND_CALL, signedRequest(account, signEmailUnbind));
}

/** `asker` is the signed-in account, or only the id of one whose key is lost. */
export async function startAnchorSession(asker: Account | string): Promise<void> {
  await callRegistry(EMAIL_SESSION_START_CALL, sessionRequest(asker));
}

export async function confirmAnchorSession(asker: Account | string, code: string) {
  const request = { ...sessionRequest(asker), code };
  const session = await callRegistry(EMAIL_SESSION_FINISH_CALL, request);
  const held = holdSession(request.userId, session);
  if (typeof asker !== 'string') await restoreLostAnchors(asker);
  return held;
}

export async function passkeyRegisterStart(account: Account, origin: string) {
  const request = { ...signedRequest(account, signPasskeyRegister), origin };
  const { options } = await callRegistry(PASSKEY_BIND_START_CALL, request);
  if (await isServiceOnRecord(account)) return { options };
  // No passkey is excluded: for one that was saved only half-way, the authenticator would refuse to make another.
  return { options: { ...options, excludeCredentials: [] } };
}

export async function passkeyRegisterFinish(account: Account, response: object): Promise<void> {
  const request = { userId: account.userContext.userId, response: { ...response } };
  const session = await callRegistry(PASSKEY_BIND_FINISH_CALL, request);
  await putServiceOnRecord(account, 'passkey', session);
}

export function passkeyAuthStart(userId: string, origin: string) {
  return callRegistry(PASSKEY_SESSION_START_CALL, { userId, origin });
}

export async function passkeyAuthFinish(userId: string, response: object) {
  const request = { userId, response: { ...response } };
  return holdSession(userId, await callRegistry(PASSKEY_SESSION_FINISH_CALL, request));
}

function sessionRequest(asker: Account | string) {
  return typeof asker === 'string' ? { userId: asker } : signedRequest(asker, signSessionRequest);
}

function bindRequest(account: Account, email: string) {
  if (!recoveryEmailSchema.safeParse(email).success) throw new Error('That is no email address');
  const sign: typeof signEmailStatus = (request, key) => signEmailBind({ ...request, email }, key);
  return { ...signedRequest(account, sign), email };
}

/** Makes the service an anchor, so that the new factor can recover the account. The session stays open. */
async function putServiceOnRecord(account: Account, factor: string, session: AnchorSession) {
  holdSession(account.userContext.userId, session);
  await addServiceAnchor(account).catch((error) => {
    throw new Error(
      `The ${factor} is saved, but cannot recover this account yet. ${errorMessage(error)}`,
    );
  });
}
