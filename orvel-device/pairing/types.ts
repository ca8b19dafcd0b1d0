import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { DeviceReachability } from '../../sdk/data/devices/devices';
import type { Device } from '../../sdk/device-links/device';
import type { BinaryPeerTransport } from '../../sdk/device-links/transport';
import type { PairingCredentials } from '../../sdk/pairing/credentials';
import type {
  PairingDevicePresentation,
  PairingIceCandidate,
  PairingIceServer,
  PairingSessionDescription,
} from '../../sdk/pairing/elements';
import type { PairingSignaller } from '../../sdk/pairing/signaller';

export interface PairingDependencies extends Signallers {
  /** Answers nothing while nobody is signed in. */
  getSourceDependencies(): Promise<SourceDependencies | undefined>;
  /** Answers nothing while somebody is signed in. */
  getDestinationDependencies(): Promise<DestinationDependencies | undefined>;
}

/** Where two devices can find each other. */
export interface Signallers {
  defaultServiceOrigin?: string;
  /** Offers a signaller of this device's own to its network. */
  serveLocalSignaller(signaller: PairingSignaller): Promise<Resource>;
  /**
   * Reports the origin of each signaller that another device on the network offers, and finishes when all are tried.
   */
  findLocalSignallers(signal: AbortSignal, onFound: (origin: string) => void): Promise<void>;
}

export interface Resource {
  dispose(): void;
}

export interface SourceDependencies {
  device: Device;
  presentation: PairingDevicePresentation;
  /** Lets the new device dial this one before any row has reached it. */
  reachability?: DeviceReachability;
  createWebRtcSession: CreateWebRtcSession;
  connectWebSocket(url: string, token: string): Promise<BinaryPeerTransport>;
  getCredentials(): PairingCredentials;
}

export interface DestinationDependencies {
  /** What the source's user reads when the ceremony is started without a name. */
  defaultDeviceName?: string;
  /** Fails where credentials could not be stored: found out later, the other side has approved in vain. */
  assertCanInstall?(): Promise<void>;
  createWebRtcSession: CreateWebRtcSession;
  /** Boots on the credentials without storing them. A failure has been undone already. */
  installCredentials(
    credentials: PairingCredentials,
    signal: AbortSignal,
  ): Promise<CredentialInstall>;
  /** Lets the runtime dial the other device. Called just before the credentials are stored. */
  meetSource(source: DeviceInfo, reachability?: DeviceReachability): Promise<void>;
}

export interface CredentialInstall {
  initializedDevice: DeviceInfo;
  commit(signal: AbortSignal): Promise<void>;
  rollback(): Promise<void>;
}

export type CreateWebRtcSession = (input: WebRtcSessionInput) => Promise<WebRtcSession>;

export interface WebRtcSessionInput {
  connectionId: string;
  initiator: boolean;
  iceServers: PairingIceServer[];
  onLocalCandidate(candidate: PairingIceCandidate): void;
  onLocalDescription(description: PairingSessionDescription): void;
}

export interface WebRtcSession extends Resource {
  peer: BinaryPeerTransport & { whenOpen(): Promise<void> };
  setRemoteDescription(description: PairingSessionDescription): void;
  /** May come before the description. */
  addRemoteCandidate(candidate: PairingIceCandidate): void;
}
