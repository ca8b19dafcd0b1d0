/** What a host boots, feeds and relies on. */
export { initializePeerDevice } from './boot';
export { registerOrAuthenticate } from './cloud-client/registration';
export * from './contracts/app-updates';
export { configureHostShell } from './contracts/host-shell';
export { registerIdentityContractResolver } from './contracts/identity';
export {
  installLocalFoldersBlockExchange,
  registerLocalFoldersHost,
} from './contracts/local-folders';
export { hostChunkStorage } from './files/host-chunk-storage';
export { installHostCodecs } from './native/codecs';
export { connectionManagerPromise, networkManagerPromise } from './net/managers';
export { WebSocketConnectionClient } from './net/web-socket-client';
export { WebSocketProtocolManager } from './net/web-socket-protocol-manager';
export { configurePackagesHost } from './packages/host';
export { buildPackageInstallerDeps } from './packages/installer-deps';
export { DevicePairingController } from './pairing/controller';
export { connectPairingWebSocket } from './pairing/web-socket';
export { getNotificationsService } from './runtime/device-runtime';
export { disposeScheduler, startScheduler } from './scheduler/scheduler';
export { findSidecarBinary, sidecarBinaryName, sidecarPlatformDir } from './sidecar/find-sidecar';
export { WebRTCSidecar } from './sidecar/web-rtc-sidecar';
export { JOURNAL_SIZE_LIMIT_BYTES } from './store/journal';
export { decryptDataForGroup } from './store/secrets';
