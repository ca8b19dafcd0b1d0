import { z } from 'zod';
import type { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import type { WebRtcSignal } from '../../sdk/device-links/sidecar/sidecar-wire';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import { wrapWrtc } from '../../sdk/device-links/wire/wrap-binary-peer';
import { newid } from '../../sdk/util/ids';
import { withTimeout } from '../../sdk/util/timers';
import { acceptConnection } from '../net/accept';
import type { CarriedSender } from '../net/carried-messages';
import type { ConnectionManager } from '../net/connection-manager';
import { dial } from '../net/dial';
import type { KnownDevice } from '../net/store-directory';
import type { SidecarChannel } from './sidecar-channel';

export interface ChannelSource {
  isAvailable(): boolean;
  openChannel(isInitiator: boolean, onSignal: (signal: WebRtcSignal) => void): SidecarChannel;
}

const AVAILABLE_TOPIC = 'wrtc.available';
const OFFER_TOPIC = 'wrtc.offer';
const CANDIDATES_TOPIC = 'wrtc.candidates';
const PATH = 'webrtc';
const MAX_CANDIDATES = 32;
// How long candidates are gathered. A STUN server that is away must not hold up the others.
const GATHER_TIMEOUT_MS = 2000;
// Behind some routers nothing gets through, and then the relay is waiting for its turn.
const OPEN_TIMEOUT_MS = 8000;

const descriptionSchema = z.object({
  sdp: z.string().min(1).max(8192),
  candidates: z
    .array(z.object({ candidate: z.string().max(512), sdpMid: z.string().max(256).nullish() }))
    .max(MAX_CANDIDATES),
});
const questionSchema = descriptionSchema.extend({
  connectionId: z.string().regex(/^[a-z\d]{16,64}$/),
});
const offerSchema = questionSchema.omit({ candidates: true });
const candidatesSchema = questionSchema.omit({ sdp: true });
type Description = z.infer<typeof descriptionSchema>;

/**
 * Device links over data channels. The offer is one carried question and the answer is its answer,
 * so whoever carries them keeps no state and can read neither. The offerer's candidates follow in a
 * question of their own once it has set the answer: an answerer that knew earlier where to call
 * could start its handshake in the middle of that step, and its certificate would be refused.
 */
export class WebRtcLinks {
  readonly #manager: ConnectionManager;
  readonly #localDevice: Device;
  readonly #source: ChannelSource;
  readonly #stops: (() => void)[];
  /** Channels that we answered, until their offerer's candidates come. */
  readonly #answeredByOffer = new Map<string, SidecarChannel>();

  constructor(manager: ConnectionManager, localDevice: Device, source: ChannelSource) {
    this.#manager = manager;
    this.#localDevice = localDevice;
    this.#source = source;
    this.#stops = [
      manager.carriedMessages.handle(AVAILABLE_TOPIC, () => source.isAvailable()),
      manager.carriedMessages.handle(OFFER_TOPIC, (offer, sender) => this.#answer(offer, sender)),
      manager.carriedMessages.handle(CANDIDATES_TOPIC, (body, sender) =>
        this.#takeCandidates(body, sender),
      ),
    ];
  }

  async connect(device: KnownDevice, reason: string): Promise<void> {
    const isNeeded = () => !this.#manager.getLinkTo(device)?.hasPathAsGoodAs('wrtc');
    if (!isNeeded()) return;
    // Most devices that we dial are switched off, and an offer costs an allocation on a TURN server.
    const isThere = (await this.#manager.carriedMessages.ask(device, AVAILABLE_TOPIC)) === true;
    if (!isThere || !isNeeded()) return;

    const connectionId = newid();
    await dial(this.#manager, {
      address: `wrtc://${connectionId}`,
      path: PATH,
      reason,
      wanted: device,
      open: () => this.#offer(device, connectionId),
    }).catch(() => {}); // no way through is no error; the metrics keep the reason
  }

  dispose(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  async #offer(device: KnownDevice, connectionId: string): Promise<Connection> {
    const { channel, describe } = this.#begin(true);
    try {
      const { carriedMessages } = this.#manager;
      const { sdp, candidates } = await describe();
      const reply = await carriedMessages.ask(device, OFFER_TOPIC, { connectionId, sdp });
      if (!reply) throw new Error('The offer got no answer');
      const answer = descriptionSchema.parse(reply);
      channel.signal({ type: 'answer', sdp: { type: 'answer', sdp: answer.sdp } });
      signalCandidates(channel, answer.candidates);
      await withTimeout(channel.whenDescribed(), OPEN_TIMEOUT_MS, 'The sidecar is too slow');
      if (channel.closeReason) throw new Error(channel.closeReason);
      // Our candidates are not waited for: where we can reach the other end, the channel opens without them.
      carriedMessages.ask(device, CANDIDATES_TOPIC, { connectionId, candidates }).catch(() => {});
      await withTimeout(channel.whenOpen(), OPEN_TIMEOUT_MS, 'The data channel did not open');
      return this.#wrap(connectionId, channel, true);
    } catch (error) {
      channel.destroy();
      throw error;
    }
  }

  async #answer(body: unknown, sender: CarriedSender): Promise<Description> {
    const offer = offerSchema.parse(body);
    const { channel, describe } = this.#begin(false);
    await acceptConnection(this.#manager, {
      address: sender.deviceId,
      source: sender.publicKey,
      path: PATH,
      open: async () => this.#wrap(offer.connectionId, channel, false),
    });
    const key = offerKey(sender, offer.connectionId);
    this.#answeredByOffer.set(key, channel);
    channel.on('close', () => this.#answeredByOffer.delete(key));
    channel.signal({ type: 'offer', sdp: { type: 'offer', sdp: offer.sdp } });
    return describe();
  }

  #takeCandidates(body: unknown, sender: CarriedSender): void {
    const { connectionId, candidates } = candidatesSchema.parse(body);
    const key = offerKey(sender, connectionId);
    const channel = this.#answeredByOffer.get(key);
    this.#answeredByOffer.delete(key);
    if (channel) signalCandidates(channel, candidates);
  }

  #begin(isInitiator: boolean) {
    let sdp: string | undefined;
    const candidates: Description['candidates'] = [];
    const channel = this.#source.openChannel(isInitiator, (signal) => {
      if (signal.type === 'candidate') candidates.push(signal.candidate);
      else sdp = signal.sdp.sdp;
    });
    const describe = async (): Promise<Description> => {
      await withTimeout(channel.whenGathered(), GATHER_TIMEOUT_MS, 'Gathering').catch(() => {});
      if (channel.closeReason || !sdp)
        throw new Error(channel.closeReason ?? 'The sidecar is too slow');
      // The last candidates are kept: they come from STUN and TURN, and are the ones that get through.
      return { sdp, candidates: candidates.slice(-MAX_CANDIDATES) };
    };
    return { channel, describe };
  }

  #wrap(connectionId: string, channel: SidecarChannel, isInitiator: boolean): Connection {
    const getTrustLevel = getTrustLevelFn(this.#localDevice, undefined, this.#manager.userContext);
    return wrapWrtc(connectionId, channel, this.#localDevice, isInitiator, getTrustLevel);
  }
}

function offerKey(sender: CarriedSender, connectionId: string): string {
  return `${sender.publicKey}:${connectionId}`;
}

function signalCandidates(channel: SidecarChannel, candidates: Description['candidates']): void {
  for (const candidate of candidates) channel.signal({ type: 'candidate', candidate });
}
