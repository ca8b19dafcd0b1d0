import { createHmac } from 'node:crypto';
import { newToken } from '../../sdk/crypto/keys';
import { ICE_SERVERS_CALL, type IceServer } from '../../sdk/services/calls';
import type { Service } from '../service';
import type { Settings } from '../settings';

// A device asks again every hour, and a link through TURN must outlive several of those.
const CREDENTIAL_LIFETIME_SECONDS = 24 * 60 * 60;

export function serveIceServers({ links, settings }: Service): void {
  links.answer(ICE_SERVERS_CALL, () => iceServersOf(settings));
}

export function iceServersOf({ stunUrls, turnUrls, turnSecret }: Settings): IceServer[] {
  const servers: IceServer[] = [];
  if (stunUrls.length > 0) servers.push({ urls: stunUrls });
  if (turnUrls.length > 0) {
    servers.push({ urls: turnUrls, ...(turnSecret && newTurnCredentials(turnSecret)) });
  }
  return servers;
}

/** A login that the TURN server can check by itself, since it knows the secret too. The name says when it ends. */
function newTurnCredentials(secret: string) {
  const expiresAt = Math.floor(Date.now() / 1000) + CREDENTIAL_LIFETIME_SECONDS;
  const username = `${expiresAt}:${newToken(9)}`;
  return { username, credential: createHmac('sha1', secret).update(username).digest('base64') };
}
