// The requests that a device makes of the signaller, and its answers.
import { z } from 'zod';
import { boundedArray } from '../util/bounded-array';
import {
  pairingIceServerSchema,
  pairingNameplateSchema,
  pairingTimeSchema,
  pairingVersionSchema,
} from './elements';

/**
 * The signaller's refusals carry one of these. 'not-found' has three causes there: no room under
 * the number, no second device in the room yet, or no ICE servers to offer. This constant must
 * stand above the ack calls below, which read it while the module loads.
 */
export const devicePairingSignalingErrorCodeSchema = z.enum([
  'invalid',
  'not-found',
  'occupied',
  'expired',
  'forbidden',
  'rate-limited',
  'too-large',
  'out-of-order',
]);
export type PairingSignalingErrorCode = z.infer<typeof devicePairingSignalingErrorCodeSchema>;

/**
 * expiresAt is a wish: the signaller cuts it down to its own longest lifetime, and the answer
 * tells the time that holds.
 */
export const devicePairingCreateRoomRequestSchema = z.strictObject({
  version: pairingVersionSchema,
  expiresAt: pairingTimeSchema,
});
export const devicePairingJoinRoomRequestSchema = z.strictObject({
  version: pairingVersionSchema,
  nameplate: pairingNameplateSchema,
});
/**
 * Same shape as joining, but the nameplate must be that of the caller's own room, or the signaller
 * answers 'forbidden'.
 */
export const devicePairingDeleteRoomRequestSchema = devicePairingJoinRoomRequestSchema;

export const devicePairingRoomCreatedAckSchema = ack({
  nameplate: pairingNameplateSchema,
  expiresAt: pairingTimeSchema,
});
export const devicePairingRoomReadyAckSchema = ack({ expiresAt: pairingTimeSchema });
/**
 * An empty list is not sent as a success: the signaller answers 'not-found' when it has no
 * servers.
 */
export const devicePairingIceServersAckSchema = ack({
  iceServers: boundedArray(pairingIceServerSchema, 8, 1),
});
export const devicePairingSignalingAckSchema = ack({});

/**
 * Both branches are strict, so a refusal that also carries a nameplate, or a success with a code,
 * fails to parse.
 */
function ack<Members extends z.ZodRawShape>(members: Members) {
  return z.union([
    z.strictObject({ ok: z.literal(true), ...members }),
    z.strictObject({ ok: z.literal(false), code: devicePairingSignalingErrorCodeSchema }),
  ]);
}
