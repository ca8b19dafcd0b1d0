/*
 * Connects the pairing controller to the desktop host. It gathers what the controller needs to be
 * the source, which hands over the stored identity, or the destination, which installs a received
 * one. Both gatherers ask the credential store at the time of the call and answer undefined if the
 * part is not open to this device: a source needs a stored record, a destination must have no
 * readable user. A received identity goes through installHost, which boots the runtime on it
 * before anything is stored.
 */
import { HOLDS_OLD_KEY } from '../../orvel-device/identity/account';
import { computerName } from '../../orvel-device/net/computer-name';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { DevicePairingController } from '../../orvel-device/pairing/controller';
import { noteOwnDevice } from '../../orvel-device/pairing/note-own-device';
import type { DestinationDependencies, SourceDependencies } from '../../orvel-device/pairing/types';
import { connectPairingWebSocket } from '../../orvel-device/pairing/web-socket';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { openSignedObject } from '../../sdk/crypto/signatures';
import { Devices } from '../../sdk/data/devices/devices';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { ORVEL_SERVICES_URL } from '../../sdk/services/origin';
import { credentialStore } from '../credentials/credential-store';
import { initializeDesktopRuntimeForPairing } from '../runtime-boot/boot';
import { provideIdentity, restart } from '../runtime-boot/identity-session';
import { type InstallHost, installCredentials } from './install-credentials';
import { findLocalSignallers, serveLocalSignaller } from './local-signaller';
import { createScopedSidecarPairingSession } from './sidecar-session';

const installHost: InstallHost = {
  store: credentialStore,
  async boot(record) {
    await initializeDesktopRuntimeForPairing(record);
    // Read only after the runtime has been initialized on the record, so that the answer describes
    // the device which that record made.
    return openSignedObject((await connectionManagerPromise).localDevice.getDeviceInfo());
  },
  restart,
};

/** Makes the one pairing controller of this process, and provides the Identity contract with it. */
export function installPairingHost(): void {
  const controller = new DevicePairingController({
    defaultServiceOrigin: serviceOrigin(),
    serveLocalSignaller,
    findLocalSignallers,
    getSourceDependencies,
    getDestinationDependencies,
  });
  // Clears a failed pairing after a sign-in by other means: it would stand where "Add device" belongs.
  void connectionManagerPromise.then(() => controller.clearResult());
  provideIdentity(controller);
}

function serviceOrigin(): string | undefined {
  // An unset or malformed URL gives undefined here, where new URL would throw on it. The origin
  // below keeps scheme, host and port, and drops any path or query.
  if (!ORVEL_SERVICES_URL || !URL.canParse(ORVEL_SERVICES_URL)) return undefined;
  return new URL(ORVEL_SERVICES_URL).origin;
}

async function getSourceDependencies(): Promise<SourceDependencies | undefined> {
  const record = await credentialStore.getCredentialRecord();
  // Signed out, so there is nothing to hand over. Leaving here also avoids waiting for a
  // connection manager below.
  if (!record) return undefined;
  const { userId } = record;
  const { secretKey } = hydrateKeys(record.secretKey);
  const { localDevice: device, userContext } = await connectionManagerPromise;
  // The stored identity is not the running one after a sign-in with another key, or a rotation.
  if (secretKey !== device.keys.secretKey) throw new Error('Restart Orvel to add a device');
  const rotatedAway = await rotatedAwayNoticeOf(userContext).loadingPromise;
  if (rotatedAway()) throw new Error(HOLDS_OLD_KEY); // the new device would get the old key
  const ownRow = await Devices(userContext.userDataContext).get(device.deviceId);
  return {
    device,
    presentation: {
      deviceName: device.deviceName ?? computerName(),
      userName: device.userName,
      deviceType: 'desktop',
    },
    reachability: ownRow?.reachability,
    createWebRtcSession: createScopedSidecarPairingSession,
    connectWebSocket: connectPairingWebSocket,
    // Hands over the values read above, which have passed the comparison with the running device.
    // A later change in the store does not reach a ceremony that has already begun.
    getCredentials: () => ({ userId, secretKey }),
  };
}

async function getDestinationDependencies(): Promise<DestinationDependencies | undefined> {
  // A keychain that fails counts as signed out: the ceremony asks it again, and shows its error.
  if (await credentialStore.getUserId().catch(() => undefined)) return undefined;
  return {
    assertCanInstall: () => credentialStore.assertWritable(),
    defaultDeviceName: computerName(),
    createWebRtcSession: createScopedSidecarPairingSession,
    // The reservation is made only when this is called, so gathering the dependencies leaves the
    // store unlocked.
    installCredentials: (credentials, signal) =>
      installCredentials(installHost, credentials, signal),
    async meetSource(source, reachability) {
      // Awaited inside the call and not while the dependencies are gathered, because that happens
      // on a signed-out device, before a boot has initialized the runtime.
      const { userContext } = await connectionManagerPromise;
      await noteOwnDevice(userContext.userDataContext, source, reachability);
    },
  };
}
