import { newToken } from '../../sdk/crypto/keys';
import type { PairingCode } from '../../sdk/pairing/code';
import {
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
  DEVICE_PAIRING_PROTOCOL_VERSION as version,
} from '../../sdk/pairing/constants';
import { otherPairingRole, type PairingIceServer } from '../../sdk/pairing/elements';
import { startPairingPake } from '../../sdk/pairing/pake';
import type { PairingSessionKeys } from '../../sdk/pairing/session-keys';
import {
  devicePairingIceServersAckSchema,
  devicePairingSignalingAckSchema,
} from '../../sdk/pairing/signaller-calls';
import {
  createPairingPakeSignal,
  PAIRING_OUT_OF_ORDER_MESSAGE,
  type PairingSignal,
  signPairingSignal,
  type UnsignedPairingSignal,
  verifyPairingSignal,
} from '../../sdk/pairing/signals';
import type { Ceremony } from './ceremony';
import type { Room } from './rendezvous';
import { TEXTS, TEXTS_BY_REFUSAL } from './texts';

type KindAndPayload<Signal> = Signal extends UnsignedPairingSignal
  ? Pick<Signal, 'kind' | 'payload'>
  : never;
type OfKind<Kind> = Extract<PairingSignal, { kind: Kind }>;

/** The numbered signals between the two devices of a room. */
export class SignalExchange {
  readonly room: Room;
  /** This end's contribution to the transcript. */
  readonly endpointNonce = newToken();
  readonly #ceremony: Ceremony;
  #signalingKey: string | undefined;
  #sentCount = 0;
  #receivedCount = 0;

  constructor(ceremony: Ceremony, room: Room) {
    this.#ceremony = ceremony;
    this.room = room;
  }

  /** Gives keys whatever the other side has typed: a wrong word shows at its next signal. */
  async agreeOnKeys(code: PairingCode): Promise<PairingSessionKeys> {
    const pake = startPairingPake(this.#ceremony.role, code, this.room.serviceOrigin);
    this.#post(createPairingPakeSignal({ ...this.#nextPosition(), share: pake.share }));
    const { payload } = await this.receive('pake');
    const keys = pake.finish(payload.share);
    this.#signalingKey = keys.signalingKey;
    return keys;
  }

  send(contents: KindAndPayload<UnsignedPairingSignal>): void {
    if (!this.#signalingKey) throw new Error(PAIRING_OUT_OF_ORDER_MESSAGE);
    const signal = { version, ...this.#nextPosition(), ...contents } as const;
    this.#post(signPairingSignal(signal, this.#signalingKey));
  }

  async receive<Kind extends PairingSignal['kind']>(...kinds: Kind[]): Promise<OfKind<Kind>> {
    const event = await this.#ceremony.wait(this.room.link.events.take());
    const signal = verifyPairingSignal(event, this.#signalingKey, {
      nameplate: this.room.nameplate,
      senderRole: otherPairingRole(this.#ceremony.role),
      nextSequence: ++this.#receivedCount,
    });
    if (!isOfKind(signal, kinds)) throw new Error(PAIRING_OUT_OF_ORDER_MESSAGE);
    return signal;
  }

  /** Ends the ceremony at the next signal, as none is due any more, or at the room's end. */
  watchRoom(): void {
    this.receive().catch(this.#ceremony.fail);
  }

  async getIceServers(): Promise<PairingIceServer[]> {
    const answer = devicePairingIceServersAckSchema.parse(
      await this.#ceremony.wait(this.room.link.request(EVENTS.getIceServers)),
    );
    if (answer.ok) return answer.iceServers;
    if (answer.code === 'not-found') return []; // on one network the channel opens without any
    throw new Error(answer.code === 'forbidden' ? TEXTS.peerLeft : TEXTS_BY_REFUSAL[answer.code]);
  }

  #nextPosition() {
    const { nameplate } = this.room;
    return { nameplate, senderRole: this.#ceremony.role, sequence: ++this.#sentCount };
  }

  /** The end of the room or of the link is left to `receive`, which first reads what came before. */
  #post(signal: PairingSignal): void {
    this.room.link.request(EVENTS.signal, signal).then(
      (given) => {
        const { data: answer } = devicePairingSignalingAckSchema.safeParse(given);
        if (answer?.ok === false && answer.code !== 'forbidden') {
          this.#ceremony.fail(new Error(TEXTS_BY_REFUSAL[answer.code]));
        }
      },
      () => {},
    );
  }
}

function isOfKind<Kind extends string>(
  signal: PairingSignal,
  kinds: readonly Kind[],
): signal is OfKind<Kind> {
  return kinds.some((kind) => kind === signal.kind);
}
