/*
 * Installs the UI bridge on import, then opens the window's link to the host and copies its state
 * into `connected`. The port and the token come from the page's `desktopAPI`, which is polled for
 * until it is there. Until the link first reports a connection, `connected` stays false.
 */
import { observable } from '../../sdk/events/observable';
import { sleep } from '../../sdk/util/timers';
import { HostLink } from '../../shared/host-link';
import { installUIBridge } from './bridge/ui-bridge';

/** The part of the page's `desktopAPI` that the link needs. */
interface Bridge {
  getPort(): Promise<number>;
  getClientToken(): Promise<string>;
}

const BRIDGE_POLL_MS = 100;

export const connected = observable(false);

installUIBridge();
connect().catch((error) => console.error('Failed to open the link to the host:', error));

async function connect(): Promise<void> {
  const bridge = await waitForBridge();
  const link = new HostLink({
    port: await bridge.getPort(),
    // A function, so the link can ask for a token whenever it needs one, while the port is read
    // once.
    getToken: () => bridge.getClientToken(),
  });
  link.connected.subscribe((isConnected) => {
    if (isConnected) console.log('connected');
    connected(isConnected);
  });
}

async function waitForBridge(): Promise<Bridge> {
  for (;;) {
    const bridge: Bridge | undefined = Reflect.get(window, 'desktopAPI');
    if (bridge) return bridge;
    await sleep(BRIDGE_POLL_MS);
    console.log('waiting for the desktop bridge');
  }
}
