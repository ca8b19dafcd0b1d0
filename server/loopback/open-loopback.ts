import { BRIDGE_CHANNELS } from '../../shared/desktop-bridge';
import { handleTrustedRequest } from '../window/registry';
import { createCliAuthFile } from './cli-auth-file';
import { getClientToken } from './client-token';
import { isDbAccessEnabled } from './db-access';
import { type FrontendServerOptions, setupFrontendServer } from './frontend-server';

/** Starts the server, and tells the window and the command-line tool how to get in. */
export async function openLoopback(options: FrontendServerOptions): Promise<void> {
  const listening = setupFrontendServer(options);
  // Only a port that is ours: the window would hand a typed secret key to whoever holds it.
  handleTrustedRequest(BRIDGE_CHANNELS.getPort, async () => (await listening).port);
  handleTrustedRequest(BRIDGE_CHANNELS.getClientToken, getClientToken);
  const { port } = await listening;
  createCliAuthFile(port, isDbAccessEnabled());
}
