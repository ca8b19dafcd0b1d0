export { DestinationDevicePairing } from './destination-pairing';
export { SourceDevicePairing } from './source-pairing';
export { useDevicePairingState } from './use-ceremony';
