import { errorMessage } from '../../sdk/util/errors';
import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import { explainMachineFault } from '../base/machine-faults';
import { tellPerson } from '../lifecycle/tell-person';
import { handleTrustedRequest } from '../window/registry';
import { createCliAuthFile } from './cli-auth-file';
import { getClientToken } from './client-token';
import { isDbAccessEnabled } from './db-access';
import { type FrontendServerOptions, setupFrontendServer } from './frontend-server';

/** Starts the server, and tells the window and the command-line tool how to get in. */
export async function openLoopback(options: FrontendServerOptions): Promise<void> {
  const listening = setupFrontendServer(options);
  // Answered only once the port is ours: the window would hand a typed secret key to whoever holds it.
  handleTrustedRequest(BRIDGE_CHANNELS.getPort, async () => (await listening).port);
  handleTrustedRequest(BRIDGE_CHANNELS.getClientToken, getClientToken);
  try {
    createCliAuthFile((await listening).port, isDbAccessEnabled());
  } catch (error) {
    // The window can only show its logo, and a person would wait for it for ever.
    await tellPerson(explainMachineFault(error) ?? `Orvel cannot listen: ${errorMessage(error)}`);
  }
}
