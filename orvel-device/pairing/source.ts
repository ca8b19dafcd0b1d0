/*
 * Takes the signed-in device from a typed or scanned code to a paired peer: it finds the room,
 * agrees on keys through it, opens a channel, confirms the peer, and hands over credentials once
 * the user approves. Signals in the room settle which channel is used, and the approval's outcome
 * then travels over that channel. The order is fixed because results feed later steps: confirmKey
 * yields the WebSocket's token and enters the confirmation, whose transcriptHash goes into the
 * envelope and is expected again in the receipt.
 */
import type { PairingCode } from '../../sdk/pairing/code';
import { createPairingCredentialEnvelope } from '../../sdk/pairing/credentials';
import type { PairingTransportOptions } from '../../sdk/pairing/elements';
import { verifySignedPairingInstallationReceipt } from '../../sdk/pairing/receipt';
import { derivePairingWebSocketToken } from '../../sdk/pairing/session-keys';
import type { Ceremony } from './ceremony';
import { PairingChannel } from './channel';
import { CONNECT_TIMEOUT_MS, type ConfirmedPeer, confirmPeer } from './confirm';
import { findRoom } from './rendezvous';
import { SignalExchange } from './signal-exchange';
import { TEXTS } from './texts';
import type { Signallers, SourceDependencies } from './types';
import { openDataChannel } from './web-rtc';

// The new device only has its keychain left to write, which may ask its user first.
const COMMIT_TIMEOUT_MS = 60_000;

/** The ceremony on the signed-in device. */
export async function runSource(
  ceremony: Ceremony,
  signallers: Signallers,
  source: SourceDependencies,
  code: PairingCode,
  isApproved: Promise<boolean>,
): Promise<void> {
  const room = await findRoom(ceremony, signallers, code.nameplate);
  ceremony.show('connecting');
  // Covers the key agreement, the choice of a channel and the confirmation. It is lifted before
  // the wait for approval, so that a user who takes long to decide does not run into it.
  const liftLimit = ceremony.failAfter(CONNECT_TIMEOUT_MS, TEXTS.noChannel);
  const signals = new SignalExchange(ceremony, room);
  const { confirmKey } = await signals.agreeOnKeys(code);
  const { endpointNonce } = signals;
  signals.send({ kind: 'transport-options', payload: { endpointNonce, webrtc: true } });
  const { payload: offered } = await signals.receive('transport-options');

  const channel = await chooseChannel(ceremony, signals, source, offered, confirmKey);
  const { device, presentation } = source;
  const introduction = { device, presentation, confirmKey, remoteNonce: offered.endpointNonce };
  const confirmed = await confirmPeer(ceremony, signals, channel, introduction);
  liftLimit();

  if (await ceremony.wait(isApproved)) {
    await handOver(ceremony, channel, source, confirmed, room.expiresAt);
  } else {
    channel.send({ type: 'rejected' });
    await ceremony.linger();
  }
}

/** A WebSocket that answers comes first: it needs neither the sidecar nor a server. */
async function chooseChannel(
  ceremony: Ceremony,
  signals: SignalExchange,
  source: SourceDependencies,
  offered: PairingTransportOptions,
  confirmKey: string,
): Promise<PairingChannel> {
  const { endpointNonce } = signals;
  // Addresses are dialled one at a time in the offered order, and a failed dial becomes undefined
  // instead of ending the ceremony. With two addresses of which the first is dead, the second is
  // dialled next, and only its url is announced as the choice.
  for (const url of offered.websocket?.urls ?? []) {
    const identity = { transport: 'ws', transportBinding: url } as const;
    const channel = await ceremony.wait(
      source.connectWebSocket(url, derivePairingWebSocketToken(confirmKey)).then(
        (transport) => new PairingChannel(ceremony, transport, identity),
        () => undefined,
      ),
    );
    if (!channel) continue;
    signals.send({ kind: 'transport-choice', payload: { endpointNonce, selected: 'ws', url } });
    signals.watchRoom();
    return channel;
  }
  if (!offered.webrtc) throw new Error(TEXTS.noChannel);
  signals.send({ kind: 'transport-choice', payload: { endpointNonce, selected: 'wrtc' } });
  return openDataChannel(ceremony, signals, source.createWebRtcSession);
}

async function handOver(
  ceremony: Ceremony,
  channel: PairingChannel,
  { device, reachability, getCredentials }: SourceDependencies,
  { peer, transcriptHash }: ConfirmedPeer,
  expiresAt: number,
): Promise<void> {
  // Approval may have taken a while, so the ceremony is checked again before the credentials are
  // even read.
  ceremony.assertRunning();
  const credentials = getCredentials();
  const envelope = createPairingCredentialEnvelope(
    device,
    peer,
    credentials,
    transcriptHash,
    expiresAt,
  );
  channel.send({ type: 'credentials', envelope, reachability });

  const { receipt } = await channel.receive('receipt');
  // The receipt must fit this very ceremony, by the peer's key and the transcript, and then name
  // this device's own user and key. Until both hold, 'accepted' is not sent.
  const expected = { temporaryDestinationPublicKey: peer.publicKey, transcriptHash };
  const { userId, publicKey } = verifySignedPairingInstallationReceipt(receipt, expected);
  if (userId !== device.userId || publicKey !== device.publicKey) {
    throw new Error('The new device did not sign in to this account');
  }
  channel.send({ type: 'accepted' });

  // The new device may be signed in from here on, whatever happens to the link, so nothing counts as a failure.
  ceremony.failAfter(COMMIT_TIMEOUT_MS, TEXTS.unconfirmed);
  // Either way the ceremony shows 'complete'; a failed wait merely adds the notice.
  await channel.receive('complete').then(
    () => ceremony.show('complete'),
    () => ceremony.show('complete', { notice: TEXTS.unconfirmed }),
  );
}
