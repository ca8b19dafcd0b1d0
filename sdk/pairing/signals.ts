/*
 * Defines the signals that two pairing devices exchange, and signs and verifies them. A key share
 * goes first, without a MAC; the later kinds carry one made with the signaling key over the whole
 * rest of the signal. A sender passes through signPairingSignal, and the receiver through
 * verifyPairingSignal, which checks the shape, then the position, then the MAC. Neither keeps
 * state: the caller tracks the next sequence number and holds the key.
 */
import { z } from 'zod';
import { DEVICE_PAIRING_PROTOCOL_VERSION } from './constants';
import {
  type PairingRole,
  pairingHashSchema,
  pairingIceCandidateSchema,
  pairingNameplateSchema,
  pairingPakeShareSchema,
  pairingRoleSchema,
  pairingSessionDescriptionSchema,
  pairingTransportChoiceSchema,
  pairingTransportOptionsSchema,
  pairingVersionSchema,
} from './elements';
import { isMacOfRecord, macOfRecord } from './session-keys';

/**
 * Every kind of signal carries these members. The sequence starts at 1 and counts each sender's
 * signals separately, across kinds.
 */
const header = {
  version: pairingVersionSchema,
  nameplate: pairingNameplateSchema,
  senderRole: pairingRoleSchema,
  sequence: z.number().int().positive(),
};

export const pairingPakeSignalSchema = z.strictObject({
  ...header,
  kind: z.literal('pake'),
  payload: z.strictObject({ share: pairingPakeShareSchema }),
});
/**
 * The form that the MAC is computed over: the signal without its mac.
 */
export const unsignedPairingSignalSchema = z.discriminatedUnion('kind', keyedKinds(header));
export const authenticatedPairingSignalSchema = z.discriminatedUnion(
  'kind',
  keyedKinds({ ...header, mac: pairingHashSchema }),
);
/** What one device sends the other through the signaller, which may be anybody's. */
export const pairingSignalSchema = z.discriminatedUnion('kind', [
  pairingPakeSignalSchema,
  ...authenticatedPairingSignalSchema.options,
]);

export type PairingPakeSignal = z.infer<typeof pairingPakeSignalSchema>;
export type UnsignedPairingSignal = z.infer<typeof unsignedPairingSignalSchema>;
export type AuthenticatedPairingSignal = z.infer<typeof authenticatedPairingSignalSchema>;
export type PairingSignal = z.infer<typeof pairingSignalSchema>;

/**
 * What the receiver knows beforehand of the next signal; senderRole is the other device's role,
 * not its own.
 */
export interface PairingSignalExpectation {
  nameplate: number;
  senderRole: PairingRole;
  nextSequence: number;
}

export const PAIRING_CODE_MISMATCH_MESSAGE = 'Pairing signaling authentication failed';
/**
 * Also thrown when the nameplate or the sender's role is not the expected one.
 */
export const PAIRING_OUT_OF_ORDER_MESSAGE = 'Pairing signaling message is out of order';

export function createPairingPakeSignal({
  share,
  ...position
}: Pick<PairingPakeSignal, 'nameplate' | 'senderRole' | 'sequence'> & {
  share: string;
}): PairingPakeSignal {
  const version = DEVICE_PAIRING_PROTOCOL_VERSION;
  return pairingPakeSignalSchema.parse({ version, ...position, kind: 'pake', payload: { share } });
}

export function signPairingSignal(
  signal: UnsignedPairingSignal,
  signalingKey: string,
): AuthenticatedPairingSignal {
  // The MAC is made over the parsed signal, because the receiver also parses before it recomputes.
  // Signing the raw input could give another MAC wherever parsing changes a value.
  const unsigned = unsignedPairingSignalSchema.parse(signal);
  const mac = computePairingSignalMac(unsigned, signalingKey);
  return authenticatedPairingSignalSchema.parse({ ...unsigned, mac });
}

/**
 * Throws on any failure, so a returned signal has the expected shape and position. Except for a
 * key share, its MAC has matched too.
 */
export function verifyPairingSignal(
  received: unknown,
  signalingKey: string | undefined,
  { nameplate, senderRole, nextSequence }: PairingSignalExpectation,
): PairingSignal {
  const signal = pairingSignalSchema.parse(received);
  if (
    signal.nameplate !== nameplate ||
    signal.senderRole !== senderRole ||
    signal.sequence !== nextSequence
  ) {
    throw new Error(PAIRING_OUT_OF_ORDER_MESSAGE);
  }
  // The key share comes before there is a signaling key, so it has no MAC to check. The caller
  // must not take it as proof of who sent it.
  if (signal.kind === 'pake') return signal;
  if (!signalingKey) throw new Error('Pairing signaling received before authentication completed');
  // The mac is not part of what was signed, so it has to come off before the MAC is recomputed.
  const { mac, ...unsigned } = signal;
  if (!isPairingSignalMacValid(unsigned, mac, signalingKey)) {
    throw new Error(PAIRING_CODE_MISMATCH_MESSAGE);
  }
  return signal;
}

export function computePairingSignalMac(
  signal: UnsignedPairingSignal,
  signalingKey: string,
): string {
  // The header is in the record, so the MAC covers nameplate, role and sequence: a signal numbered
  // 3 does not verify when it is renumbered 4.
  return macOfRecord(signal, signalingKey);
}

export function isPairingSignalMacValid(
  signal: UnsignedPairingSignal,
  mac: string,
  signalingKey: string,
): boolean {
  return isMacOfRecord(signal, mac, signalingKey);
}

/** The schemas of all kinds of signals that follow the key exchange, each with these members. */
function keyedKinds<Members extends z.ZodRawShape>(members: Members) {
  const signal = <Kind extends string, Payload extends z.ZodTypeAny>(
    kind: Kind,
    payload: Payload,
  ) => z.strictObject({ ...members, kind: z.literal(kind), payload });
  // Ties the payload's type to the kind, so that an 'offer' whose description says 'answer' is
  // rejected.
  const description = <Type extends string>(type: Type) =>
    signal(type, pairingSessionDescriptionSchema.extend({ type: z.literal(type) }));
  // As a constant tuple, the list keeps each schema's own type, and the union can tell the payload
  // from the kind.
  return [
    signal('transport-options', pairingTransportOptionsSchema),
    signal('transport-choice', pairingTransportChoiceSchema),
    description('offer'),
    description('answer'),
    signal('candidate', pairingIceCandidateSchema),
  ] as const;
}
