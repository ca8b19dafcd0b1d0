import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Device } from '../../sdk/device-links/device';
import {
  createPairingConfirmation,
  verifyPairingConfirmation,
} from '../../sdk/pairing/confirmation';
import { otherPairingRole, type PairingDevicePresentation } from '../../sdk/pairing/elements';
import { computeDevicePairingTranscriptHash } from '../../sdk/pairing/transcript';
import type { Ceremony } from './ceremony';
import type { PairingChannel } from './channel';
import type { SignalExchange } from './signal-exchange';

export interface Introduction {
  device: Device;
  presentation: PairingDevicePresentation;
  confirmKey: string;
  remoteNonce: string;
}

export interface ConfirmedPeer {
  peer: DeviceInfo;
  transcriptHash: string;
}

/** How long two devices in one room have until they have confirmed each other. Nobody is asked anything meanwhile. */
export const CONNECT_TIMEOUT_MS = 60_000;

/** Proves to the device at the channel's other end that we hold the code, and has it do the same. */
export async function confirmPeer(
  ceremony: Ceremony,
  { room, endpointNonce }: SignalExchange,
  channel: PairingChannel,
  { device, presentation, confirmKey, remoteNonce }: Introduction,
): Promise<ConfirmedPeer> {
  ceremony.show('authenticating');
  const own = { identity: device.getDeviceInfo().contents, nonce: endpointNonce };
  const { role } = ceremony;
  // The destination speaks first: it learns last which channel is meant, and may not listen before.
  const introduce = () => channel.send({ type: 'device', device: own.identity });
  if (role === 'destination') introduce();
  const remote = { identity: (await channel.receive('device')).device, nonce: remoteNonce };
  if (role === 'source') introduce();

  const [source, destination] = role === 'source' ? [own, remote] : [remote, own];
  const transcriptHash = computeDevicePairingTranscriptHash({
    version: room.version,
    serviceOrigin: room.serviceOrigin,
    nameplate: room.nameplate,
    sourceIdentity: source.identity,
    destinationIdentity: destination.identity,
    sourceEndpointNonce: source.nonce,
    destinationEndpointNonce: destination.nonce,
    ...channel.identity,
  });
  const contents = { role, transcriptHash, device: own.identity, presentation };
  const confirmation = createPairingConfirmation(contents, confirmKey);
  channel.send({ type: 'confirmation', confirmation });

  const answer = await channel.receive('confirmation');
  const expected = { role: otherPairingRole(role), transcriptHash, device: remote.identity };
  const confirmed = verifyPairingConfirmation(answer.confirmation, confirmKey, expected);
  ceremony.show('waiting-for-approval', { remoteDevice: confirmed.presentation });
  return { peer: remote.identity, transcriptHash };
}
