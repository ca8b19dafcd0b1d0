// How the interface reaches the user's desktop over the local network when it runs in a browser, which has to allow
// that. The host there fills the state and the handler; the desktop never does.
import { deviceVar } from '../../../sdk/data/settings/persistent-var';
import { observable } from '../../../sdk/events/observable';

export interface LocalNetworkAccessState {
  /** The browser's permission to reach devices on the local network. */
  permission: 'prompt' | 'granted' | 'denied' | 'unsupported';
  /** The user's desktop that offers a direct connection. */
  desktop?: { name: string };
  cellular?: boolean;
  connecting?: boolean;
  /** The operating system keeps the browser off the local network. */
  androidBlocked?: boolean;
  lastResult?: { ok: boolean; message: string };
}

export const localNetworkAccess = observable<LocalNetworkAccessState>();

export const localNetworkOfferDismissed = deviceVar('localNetwork:offerDismissed', {
  defaultValue: false,
});

export const localNetworkAndroidNoticeDismissed = deviceVar('localNetwork:androidNoticeDismissed', {
  defaultValue: false,
});

/** The site as the browser's own questions and settings name it. */
export const SITE_NAME = window.location.host || 'this site';

export const ANDROID_LOCAL_NETWORK_HELP =
  'Android may be blocking Chrome from your local network. Check Settings → Apps → Chrome → Permissions → Nearby devices → Allow. If it is already allowed, check the desktop and its firewall.';

export const CHROME_LOCAL_NETWORK_HELP = `Chrome is blocking ${SITE_NAME} from devices on your local network. To allow it: Chrome → Settings → Site settings → All sites → ${SITE_NAME} → allow devices on your local network.`;

let connectHandler: (() => unknown) | undefined;

export function setLocalNetworkConnectHandler(handler: () => unknown): void {
  connectHandler = handler;
}

/** Has the host connect. Never fails: the outcome is told through `lastResult`. */
export async function connectOnLocalNetwork(): Promise<void> {
  try {
    await connectHandler?.();
  } catch (error) {
    console.warn('[LocalNetwork] Connect failed', error);
  }
}

export function shouldOfferLocalNetwork(
  state: LocalNetworkAccessState | undefined,
  dismissed: boolean,
): boolean {
  if (!state?.desktop || dismissed) return false;
  return state.permission === 'prompt' && !state.cellular && !state.connecting;
}
