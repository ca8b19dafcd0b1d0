// An invite link is kept in session storage until the accept screen takes it, so that it outlives
// the reload that follows a first sign-in.

import { extractInviteTokenText } from '../../sdk/invites/tokens';
import { resultOr } from '../../sdk/util/errors';
import { Listeners } from '../../sdk/util/listeners';
import { type HostChannel, OPEN_URL_CHANNEL } from '../../shared/desktop-bridge';
import { dropFragment } from './drop-fragment';

export const PENDING_INVITE_STORAGE_KEY = 'orvel.pendingInviteToken';

const INVITE_LINK = /^[^#]*#invite=|^(orvel:\/\/i|https?:\/\/[^/?#]+\/i)\/?#/;

/** Told of each captured token, also when the same link is opened again. */
export const inviteCaptured = new Listeners('Could not show an invite:');

export function inviteTokenFromUrl(url: string): string | undefined {
  return resultOr(undefined, () =>
    INVITE_LINK.test(url) ? extractInviteTokenText(url) : undefined,
  );
}

export function stashPendingInvite(token: string, storage = window.sessionStorage): void {
  storage.setItem(PENDING_INVITE_STORAGE_KEY, token);
  inviteCaptured.notify();
}

export function peekPendingInvite(storage = window.sessionStorage): string | undefined {
  return storage.getItem(PENDING_INVITE_STORAGE_KEY) ?? undefined;
}

export function consumePendingInvite(storage = window.sessionStorage): string | undefined {
  const token = peekPendingInvite(storage);
  storage.removeItem(PENDING_INVITE_STORAGE_KEY);
  return token;
}

/** Moves an invite from the page's address into the storage. */
export function captureInviteFromLocation(
  location = window.location,
  history = window.history,
  storage = window.sessionStorage,
): string | undefined {
  const token = inviteTokenFromUrl(location.href);
  if (!token) return undefined;
  dropFragment(location, history);
  stashPendingInvite(token, storage);
  return token;
}

/** Takes the invites among the links that the host forwards. Answers the function that stops it. */
export function listenForOpenUrlInvites(): () => void {
  const hostChannel: HostChannel | undefined = Reflect.get(window, 'hostChannel');
  hostChannel?.on(OPEN_URL_CHANNEL, (_event, url) => {
    const token = typeof url === 'string' && inviteTokenFromUrl(url);
    if (token) stashPendingInvite(token);
  });
  return () => hostChannel?.removeAllListeners(OPEN_URL_CHANNEL);
}
