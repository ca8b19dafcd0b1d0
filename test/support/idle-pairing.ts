import { DevicePairingController } from '../../orvel-device/pairing/controller';

/** For a host that needs the Identity contract and never pairs. */
export const idlePairingController = new DevicePairingController({
  getSourceDependencies: async () => undefined,
  getDestinationDependencies: async () => undefined,
  serveLocalSignaller: () => Promise.reject(new Error('This host does not pair')),
  findLocalSignallers: async () => {},
});
