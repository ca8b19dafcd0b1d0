import { z } from 'zod';
import { signedObjectSchema } from '../crypto/signed-object-schema';
import { anchorKeyEntrySchema } from '../identity/anchor-document';
import { MAX_HAND_OVERS } from '../identity/key-succession';
import { zodPeerId } from '../orm/schema/id-schema';
import { LATEST_APP_VERSION_RPC } from '../system/latest-app-version';
import { boundedArray } from '../util/bounded-array';
import { boundedBoxSchema, deviceAddressSchema, type UserAddress } from './addresses';
import { defineServiceCall } from './service-call';

/** Stands for no arguments, or for no answer. */
export const nothingSchema = z.unknown().transform((): void => {});

export const appVersionSchema = z.string().regex(/^\d{1,9}\.\d{1,9}\.\d{1,9}$/);
export const LATEST_VERSION_CALL = defineServiceCall(
  LATEST_APP_VERSION_RPC,
  nothingSchema,
  z.object({ version: appVersionSchema }),
);

const iceTextSchema = z.string().max(512);
const iceUrlSchema = iceTextSchema.regex(/^(stun|turn)s?:[!-~]+$/);
const iceServerSchema = z.object({
  urls: z.union([iceUrlSchema, boundedArray(iceUrlSchema, 8)]),
  username: iceTextSchema.optional(),
  credential: iceTextSchema.optional(),
});
export type IceServer = z.infer<typeof iceServerSchema>;
export const ICE_SERVERS_CALL = defineServiceCall(
  'getIceServers',
  nothingSchema,
  boundedArray(iceServerSchema, 8),
);

const tokenSchema = z.string().regex(/^[\w-]{22,64}$/);

export const REGISTRATION_NONCE_CALL = defineServiceCall(
  'registration.nonce',
  nothingSchema,
  tokenSchema,
);
/** Takes a signed `registrationStatement`, with the hand-overs to its key, and answers the service's JWT. */
export const REGISTER_CALL = defineServiceCall(
  'registration.register',
  signedObjectSchema.and(
    z.object({ handOvers: boundedArray(anchorKeyEntrySchema, MAX_HAND_OVERS).optional() }),
  ),
  z.object({
    token: z
      .string()
      .max(4096)
      .regex(/^[\w-]+\.[\w-]+\.[\w-]+$/),
  }),
);

/** The device builds it itself: bytes chosen by the service could be a succession or a membership. */
export function registrationStatement(
  { userId, publicKey }: UserAddress,
  origin: string,
  nonce: string,
) {
  return { purpose: 'orvel-services-registration', origin, nonce, userId, publicKey };
}

export const MAX_OWN_DEVICES = 64;
/** Answers the ids of the user's other connected devices: those that hold the caller's key. */
export const OWN_DEVICES_CALL = defineServiceCall(
  'devices.own',
  nothingSchema,
  boundedArray(zodPeerId, MAX_OWN_DEVICES),
);

const signalSchema = boundedBoxSchema(16 * 1024);
/** Passes a box to a connected device, and brings back its answer. Nothing when it gives none. */
export const SEND_SIGNAL_CALL = defineServiceCall(
  'signal.send',
  z.object({ to: deviceAddressSchema, box: signalSchema }),
  signalSchema.nullish(),
);
/** Called by the service on the device. */
export const DELIVER_SIGNAL_CALL = defineServiceCall(
  'signal.deliver',
  signalSchema,
  signalSchema.nullish(),
);

/** Two sockets that bring the same `ticket` here are joined. */
export const RELAY_NAMESPACE = '/relay';
export const relayTicketSchema = tokenSchema;
/** Answers nothing when that device is not connected. */
export const RELAY_TICKET_CALL = defineServiceCall(
  'relay.ticket',
  deviceAddressSchema,
  relayTicketSchema.nullish(),
);
