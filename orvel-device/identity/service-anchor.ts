import { Device } from '../../sdk/device-links/device';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { NO_SERVICE_MESSAGE, ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { type AnchorSession, NO_SESSION_MESSAGE } from '../../sdk/services/registry';
import type { ServiceCall } from '../../sdk/services/service-call';
import { errorMessage } from '../../sdk/util/errors';
import { CloudConnection } from '../net/cloud-connection';

/** The session that a mailed code or a passkey has opened. It is kept in memory only: it ends within minutes. */
let openSession: { userId: string; token: string } | undefined;

/** The registry of the cloud service that this host uses, if it uses one. */
export function serviceAnchor(): AnchorRef | undefined {
  if (!ORVEL_SERVICES_URL || !URL.canParse(ORVEL_SERVICES_URL)) return undefined;
  return { type: 'orvel-services', url: new URL(ORVEL_SERVICES_URL).origin };
}

export function requireServiceAnchor(): AnchorRef {
  const anchor = serviceAnchor();
  if (!anchor) throw new Error(NO_SERVICE_MESSAGE);
  return anchor;
}

/** The one anchor that this host can write to. */
export function isServiceAnchor({ type, url }: AnchorRef): boolean {
  return type === 'orvel-services' && new URL(url).origin === serviceAnchor()?.url;
}

/** The account's service, where this host uses another, or the same one under a new address. */
export function isOtherService(anchor: AnchorRef): boolean {
  return anchor.type === 'orvel-services' && !isServiceAnchor(anchor);
}

/** Tells the user that this host cannot write to the account's service: it uses another, or the service has moved. */
export function otherServiceError({ url }: AnchorRef): Error {
  return new Error(
    `The cloud service on record for this account is ${url}. If it has moved, bind the recovery email again. Otherwise start Orvel with ORVEL_SERVICES_URL=${url} for this.`,
  );
}

/** The addresses of the registries in a list, and of our own service. */
export function registriesAmong(anchors: readonly AnchorRef[]): string[] {
  const registries = [...anchors, serviceAnchor()].flatMap((anchor) =>
    anchor?.type === 'orvel-services' ? anchor.url : [],
  );
  return [...new Set(registries)];
}

/** Calls a registry over a link of its own, under no identity: a host that recovers a key has none yet. */
export async function callRegistry<Request, Answer>(
  call: ServiceCall<Request, Answer>,
  request: NoInfer<Request>,
  url = requireServiceAnchor().url,
): Promise<Answer> {
  const cloud = await CloudConnection.open(url, new Device()).catch((error) => {
    throw new Error(`The cloud service at ${url} is not reachable: ${errorMessage(error)}`);
  });
  try {
    return await cloud.call(call, request);
  } finally {
    cloud.dispose();
  }
}

/** Answers what a caller may know of the session. */
export function holdSession(userId: string, { token, expiresIn }: AnchorSession) {
  openSession = { userId, token };
  return { expiresIn };
}

export function sessionTokenOf(userId: string): string {
  requireServiceAnchor();
  if (openSession?.userId !== userId) throw new Error(NO_SESSION_MESSAGE);
  return openSession.token;
}
