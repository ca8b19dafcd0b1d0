/*
 * Carries the pairing messages as JSON over the direct link between the two devices. The
 * transport's listener only queues the bytes; they are parsed when a step of the ceremony calls
 * `receive` with the types it accepts at that point. A message that is too long, malformed or out
 * of turn makes the pairing fail.
 */
import { z } from 'zod';
import { bytesToText, textToBytes } from '../../sdk/crypto/utf8';
import { deviceInfoSchema } from '../../sdk/data/devices/device-records';
import { deviceReachabilitySchema } from '../../sdk/data/devices/devices';
import type { BinaryPeerTransport } from '../../sdk/device-links/transport';
import { pairingConfirmationSchema } from '../../sdk/pairing/confirmation';
import { DEVICE_PAIRING_MAX_TRANSPORT_BYTES } from '../../sdk/pairing/constants';
import { pairingCredentialEnvelopeSchema } from '../../sdk/pairing/credentials';
import { signedPairingInstallationReceiptSchema } from '../../sdk/pairing/receipt';
import type { DevicePairingTranscript } from '../../sdk/pairing/transcript';
import type { Ceremony } from './ceremony';
import { Inbox } from './inbox';
import { TEXTS } from './texts';

/** The messages of a ceremony, in their order. */
const messageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('device'), device: deviceInfoSchema }),
  z.object({ type: z.literal('confirmation'), confirmation: pairingConfirmationSchema }),
  z.object({ type: z.literal('rejected') }),
  z.object({
    type: z.literal('credentials'),
    envelope: pairingCredentialEnvelopeSchema,
    reachability: deviceReachabilitySchema.optional(),
  }),
  z.object({ type: z.literal('receipt'), receipt: signedPairingInstallationReceiptSchema }),
  z.object({ type: z.literal('accepted') }),
  z.object({ type: z.literal('complete') }),
]);
type Message = z.infer<typeof messageSchema>;
type OfType<Type> = Extract<Message, { type: Type }>;

type ChannelIdentity = Pick<DevicePairingTranscript, 'transport' | 'transportBinding'>;

/** The two devices' own link, past the signaller. Its loss ends the ceremony. */
export class PairingChannel {
  readonly identity: ChannelIdentity;
  readonly #ceremony: Ceremony;
  readonly #transport: BinaryPeerTransport;
  readonly #inbox = new Inbox<Uint8Array>();

  constructor(ceremony: Ceremony, transport: BinaryPeerTransport, identity: ChannelIdentity) {
    this.identity = identity;
    this.#ceremony = ceremony;
    this.#transport = transport;
    // Listening starts with construction, so a message that comes before the first `receive` waits
    // in the inbox.
    transport.on('data', (bytes) => {
      // The size is checked before queueing, so oversized bytes are never stored or parsed. A
      // message of exactly the limit still passes.
      if (bytes.length <= DEVICE_PAIRING_MAX_TRANSPORT_BYTES) this.#inbox.put(bytes);
      else ceremony.fail(new Error(TEXTS.unexpected));
    });
    // The end is told a moment later, so that a last message that came with it is read first.
    transport.on('close', () => setImmediate(ceremony.fail, new Error(TEXTS.peerLeft)));
    // This runs after a success too, because `run` aborts the signal once the steps are done.
    ceremony.hold({ dispose: () => transport.destroy() });
  }

  send(message: Message): void {
    this.#transport.send(textToBytes(JSON.stringify(message)));
  }

  /**
   * Takes one message per call, in order of arrival. A caller names several types where the other
   * side has a choice, and then tells them apart by `type`.
   */
  async receive<Type extends Message['type']>(...types: Type[]): Promise<OfType<Type>> {
    const bytes = await this.#ceremony.wait(this.#inbox.take());
    // A text that is no JSON or fits no schema throws here, and the ceremony shows the general
    // `TEXTS.unexpected` instead of the parser's own words.
    const message = messageSchema.parse(JSON.parse(bytesToText(bytes)));
    if (!isOfType(message, types)) throw new Error(TEXTS.unexpected);
    return message;
  }
}

function isOfType<Type extends string>(
  message: Message,
  types: readonly Type[],
): message is OfType<Type> {
  return types.some((type) => type === message.type);
}
