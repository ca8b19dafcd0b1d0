/*
 * Builds the WebRTC sidecar object on first request, keeps it in a module variable and plugs it
 * into the connection and network managers. The getter throws when no binary is found, but
 * attaching catches that and logs it, so startup goes on with the other protocols.
 */
import { join } from 'node:path';
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import type { NetworkManager } from '../../orvel-device/net/network-manager';
import { findSidecarBinary } from '../../orvel-device/sidecar/find-sidecar';
import type { SidecarStatus } from '../../orvel-device/sidecar/sidecar-process';
import { WebRTCSidecar } from '../../orvel-device/sidecar/web-rtc-sidecar';
import { Logger } from '../../sdk/logging/logger';
import { errorMessage } from '../../sdk/util/errors';
import { getOrvelAppDir } from '../base/host-paths';
import { getServerIceServers, onIceServersChanged } from '../connections/device-client';
import { getAdvertisedHosts, getServerPort } from '../connections/local-addresses';
import { getDesktop } from '../desktop/current';

const logger = new Logger('orvel-init');

/**
 * Set only once a binary was found, so a failed lookup is tried again on the next call.
 */
let sidecar: WebRTCSidecar | undefined;

/** The one sidecar of this process, which pairing and ordinary connections share. */
export function getWebRtcSidecar(): WebRTCSidecar {
  if (sidecar) return sidecar;
  const binaryPath = resolveDesktopSidecarBinary();
  if (!binaryPath) {
    throw new Error(
      'WebRTC sidecar binary (orvel-webrtc) not found; run `make local` in orvel-webrtc or reinstall the app',
    );
  }
  sidecar = new WebRTCSidecar({
    binaryPath,
    getIceServers: getServerIceServers,
    onIceServersChanged,
    onStatus: logStatus,
  });
  return sidecar;
}

export function resolveDesktopSidecarBinary(): string | undefined {
  const resourcesDir = getDesktop().app.paths.resources;
  // With resources in /app/resources, the second directory is /app/orvel-webrtc/bin.
  return findSidecarBinary({
    resourcesDir,
    devBinDir: join(resourcesDir, '..', 'orvel-webrtc', 'bin'),
  });
}

/** Lists the sidecar as the next way to other devices. Without it the others carry on. */
export function attachWebRtcSidecar(
  connectionManager: ConnectionManager,
  networkManager: NetworkManager,
): WebRTCSidecar | undefined {
  try {
    const taken = getWebRtcSidecar();
    taken.attachConnectionManager(connectionManager, connectionManager.localDevice);
    const keyFile = join(getOrvelAppDir(), 'webtransport.key');
    // Not awaited: the sidecar is listed below before WebTransport is up, and the review runs once
    // that has finished.
    void taken
      .enableWebTransport({ port: getServerPort(), keyFile, getHosts: () => getAdvertisedHosts() })
      .then(() => networkManager.review());
    networkManager.protocolManagers.push(taken);
    logger.log('WebRTC sidecar attached to PeerDevice');
  } catch (error) {
    logger.error(
      'WebRTC sidecar not registered; continuing with WebSocket only:',
      errorMessage(error),
    );
  }
  // Reads the module variable, not `taken`: if a step after creation threw, the caller still
  // receives the sidecar and can dispose it. It is undefined when no sidecar was ever created.
  return sidecar;
}

function logStatus(status: SidecarStatus, detail?: string): void {
  const suffix = detail ? `: ${detail}` : '';
  if (status === 'unavailable')
    logger.error(`WebRTC sidecar unavailable; continuing without WebRTC${suffix}`);
  else if (status === 'down') logger.warn(`WebRTC sidecar down${suffix}`);
  else logger.log(`WebRTC sidecar ${status}${suffix}`);
}
