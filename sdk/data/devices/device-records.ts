/*
 * Describes in zod what a device tells about itself, and the handshake that extends this with
 * connection details. The types are inferred from the schemas, so both change together.
 */
import { z } from 'zod';
import { keyContestSignedSchema } from '../../identity/key-contest';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { displayNameSchema } from '../users/users';

export const deviceInfoSchema = z.object({
  userId: zodPeerId,
  deviceId: zodPeerId,
  publicKey: z.string(),
  publicBoxKey: z.string(),
  userName: displayNameSchema.optional(),
  deviceName: displayNameSchema.optional(),
});
export type DeviceInfo = z.infer<typeof deviceInfoSchema>;
export type DeviceIdentity = Pick<DeviceInfo, 'deviceId' | 'userId' | 'publicKey'>;

/**
 * Any version other than 1 fails to parse, and with it the whole handshake that carries it;
 * leaving frameCrypto out is accepted.
 */
export const handshakeFrameCryptoSchema = z.object({
  version: z.literal(1),
  ephemeralBoxKey: z.string(),
});
export type HandshakeFrameCrypto = z.infer<typeof handshakeFrameCryptoSchema>;

export const deviceHandshakeSchema = deviceInfoSchema.extend({
  connectionId: z.string(),
  serverAddress: z.string(),
  timestamp: z.number(),
  frameCrypto: handshakeFrameCryptoSchema.optional(),
  keyContest: keyContestSignedSchema.optional(),
});
export type DeviceHandshake = z.infer<typeof deviceHandshakeSchema>;
