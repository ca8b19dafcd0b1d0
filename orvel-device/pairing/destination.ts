/*
 * Takes the new device from a shown code to an installed account. `showCode` opens the room and
 * publishes the code; `runDestination` then waits for the source, agrees on keys, opens the direct
 * channel and confirms the peer. After the approval it opens the credentials, installs them
 * provisionally, and commits only when the source has accepted the receipt. A failure between
 * installing and committing is rolled back.
 */
import { hydrateKeys } from '../../sdk/crypto/keys';
import { assertWholeSecretKey } from '../../sdk/crypto/secret-key-check';
import { Device } from '../../sdk/device-links/device';
import { formatPairingCode, generatePairingWords, type PairingCode } from '../../sdk/pairing/code';
import {
  openPairingCredentialEnvelope,
  type PairingCredentialEnvelope,
  type PairingCredentials,
} from '../../sdk/pairing/credentials';
import type { PairingDevicePresentation } from '../../sdk/pairing/elements';
import { createSignedPairingInstallationReceipt } from '../../sdk/pairing/receipt';
import type { Ceremony } from './ceremony';
import { CONNECT_TIMEOUT_MS, type ConfirmedPeer, confirmPeer } from './confirm';
import { isLocalRoom, openRoom, type Room } from './rendezvous';
import { SignalExchange } from './signal-exchange';
import { TEXTS } from './texts';
import type { DestinationDependencies, Signallers } from './types';
import { openDataChannel } from './web-rtc';

interface ShownCode {
  room: Room;
  code: PairingCode;
}

export async function showCode(
  ceremony: Ceremony,
  signallers: Signallers,
  destination: DestinationDependencies,
): Promise<ShownCode> {
  // Asked before a room is opened, so a device that cannot install never shows a code.
  await destination.assertCanInstall?.();
  const room = await openRoom(ceremony, signallers);
  // The number comes from the signaller and the words from this device, so the request for the
  // room never contains them.
  const code = { nameplate: room.nameplate, words: generatePairingWords() };
  // The notice appears only if a service is configured and the room still ended up local. Without
  // a configured service a local room is the normal case.
  const isServiceAway = signallers.defaultServiceOrigin && isLocalRoom(room);
  ceremony.show('showing-code', {
    code: formatPairingCode(code.nameplate, code.words),
    ...(isServiceAway && { notice: TEXTS.serviceAway }),
  });
  return { room, code };
}

/** The ceremony on the new device, which takes part under an identity made for the occasion. */
export async function runDestination(
  ceremony: Ceremony,
  { room, code }: ShownCode,
  destination: DestinationDependencies,
  given: PairingDevicePresentation,
): Promise<void> {
  // Read straight from the inbox and not through `SignalExchange`, which would count this event as
  // the first numbered signal.
  await ceremony.wait(room.link.events.take()); // the source has joined
  ceremony.show('connecting');
  const liftLimit = ceremony.failAfter(CONNECT_TIMEOUT_MS, TEXTS.noChannel);
  const signals = new SignalExchange(ceremony, room);
  // Must come before the first `send`, which throws as long as there is no signaling key.
  const { confirmKey } = await signals.agreeOnKeys(code);
  const { endpointNonce } = signals;
  signals.send({ kind: 'transport-options', payload: { endpointNonce, webrtc: true } });
  const { payload: offered } = await signals.receive('transport-options');

  const { payload: choice } = await signals.receive('transport-choice');
  if (choice.selected !== 'wrtc') throw new Error(TEXTS.unexpected);
  const channel = await openDataChannel(ceremony, signals, destination.createWebRtcSession);
  const device = new Device();
  const presentation = { ...given, deviceName: given.deviceName ?? destination.defaultDeviceName };
  const introduction = { device, presentation, confirmKey, remoteNonce: offered.endpointNonce };
  const confirmed = await confirmPeer(ceremony, signals, channel, introduction);
  // From here a person decides, which may take longer than the connection limit. The room's expiry
  // still applies.
  liftLimit();

  const decision = await channel.receive('credentials', 'rejected');
  if (decision.type === 'rejected') return ceremony.show('rejected');
  // The approval may have taken long, so the expiry is checked again before anything is opened or
  // installed.
  ceremony.assertRunning();
  ceremony.show('transferring');
  const credentials = openCredentials(device, decision.envelope, confirmed);
  // Stands before the `try` because there is nothing to roll back until it has answered.
  const install = await destination.installCredentials(credentials, ceremony.signal);
  try {
    const { transcriptHash } = confirmed;
    const receipt = createSignedPairingInstallationReceipt(
      device,
      transcriptHash,
      install.initializedDevice,
    );
    channel.send({ type: 'receipt', receipt });
    await channel.receive('accepted');
    // Signed in without it, this device may never find the other, and would show an empty account.
    await destination.meetSource(confirmed.peer, decision.reachability);
    // Comes last in the `try`, so a missing acceptance or a failed `meetSource` leads to the
    // rollback. A commit that fails leads there as well.
    await install.commit(ceremony.signal);
  } catch (error) {
    await install.rollback();
    throw error;
  }

  // Published before the last message, so that a failure in sending or lingering cannot turn a
  // finished pairing into an error.
  ceremony.show('complete');
  channel.send({ type: 'complete' });
  await ceremony.linger();
}

function openCredentials(
  device: Device,
  envelope: PairingCredentialEnvelope,
  { peer, transcriptHash }: ConfirmedPeer,
): PairingCredentials {
  const { userId, secretKey } = openPairingCredentialEnvelope(device, envelope, {
    sourcePublicBoxKey: peer.publicBoxKey,
    sourcePublicKey: peer.publicKey,
    transcriptHash,
  });
  assertWholeSecretKey(secretKey);
  // The public key is derived anew from the received secret and compared with the confirmed
  // peer's. Otherwise the source could sign this device in to an account other than the one it
  // presented.
  if (userId !== peer.userId || hydrateKeys(secretKey).publicKey !== peer.publicKey) {
    throw new Error("Pairing credentials are not the other device's own");
  }
  return { userId, secretKey };
}
