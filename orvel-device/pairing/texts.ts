/*
 * Holds the wording for pairings that fail or end in doubt, in two tables: one by situation, for
 * code on this device to throw or show, and one by the error code of a signaller's refusal. The
 * second borrows from the first where both mean the same to a reader, so it has to be declared
 * after it.
 */
import type { PairingSignalingErrorCode } from '../../sdk/pairing/signaller-calls';
import { PAIRING_OUT_OF_ORDER_MESSAGE } from '../../sdk/pairing/signals';

/** What a person reads when a ceremony does not go its way. */
export const TEXTS = {
  expired: 'The pairing code has expired',
  wrongClock: 'The pairing code has expired, or the clock of one of the devices is wrong',
  peerLeft: 'The other device ended the pairing',
  linkLost: 'The connection to the other device was lost',
  noChannel: 'The two devices could not open a connection to each other',
  unexpected: 'The other device sent an unexpected pairing message',
  noRoom:
    'No device is waiting with that code. Both devices must be on one network, or use the same cloud service.',
  serviceAway:
    'The cloud service could not be reached. Your other device must be on the same network as this one.',
  unconfirmed: 'The new device did not confirm the last step. Check that it is signed in.',
};

/**
 * The Record type makes a code without a text a compile error. A refusal as 'expired' gets the
 * wording that also mentions the clocks, not TEXTS.expired.
 */
export const TEXTS_BY_REFUSAL: Record<PairingSignalingErrorCode, string> = {
  invalid:
    "The pairing request was refused. Check this device's clock, and that Orvel is up to date.",
  'not-found': TEXTS.noRoom,
  occupied: 'Another device is using that code already',
  expired: TEXTS.wrongClock,
  forbidden: 'The pairing request was refused',
  'rate-limited': 'Too many pairing attempts. Try again in a minute.',
  'too-large': 'A pairing message was too large',
  'out-of-order': PAIRING_OUT_OF_ORDER_MESSAGE,
};
