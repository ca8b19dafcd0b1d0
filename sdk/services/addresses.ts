import { z } from 'zod';
import { dataBoxSchema } from '../invites/shapes';
import { zodPeerId } from '../orm/schema/id-schema';

const KEY_LENGTH = 43;
const NONCE_LENGTH = 32;

/** A user with their key. The service delivers only to whoever holds that, since anybody can claim a user id. */
export const userAddressSchema = z.object({
  userId: zodPeerId,
  publicKey: z.string().length(KEY_LENGTH),
});
export type UserAddress = z.infer<typeof userAddressSchema>;

export const deviceAddressSchema = userAddressSchema.extend({ deviceId: zodPeerId });
export type DeviceAddress = z.infer<typeof deviceAddressSchema>;

/** Leaves out whatever else is known of the device, which is not the service's to see. */
export function toDeviceAddress({ userId, publicKey, deviceId }: DeviceAddress): DeviceAddress {
  return { userId, publicKey, deviceId };
}

/** A box that the service passes on unread. */
export function boundedBoxSchema(maxLength: number) {
  return dataBoxSchema.extend({
    contents: z.string().min(1).max(maxLength),
    nonce: z.string().length(NONCE_LENGTH),
  });
}
