/*
 * Defines the table of known devices and the two statements an owner signs about a device: that it
 * is theirs, and how to dial it. Each statement is rebuilt from the row's current fields and
 * checked against a key that the caller supplies, so changing a signed field makes the check fail.
 * When rows are merged, retainDeviceReachability compares times and owners but verifies no
 * signature; that is left to isDeviceReachabilitySigned.
 */
import { z } from 'zod';
import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { escapeFilterText } from '../../orm/query/filter-operands';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { TrustLevel } from '../../system/levels';
import { deepEqual } from '../../util/deep-equal';
import { deviceVar } from '../settings/persistent-var';
import { defineSystemTable } from '../system-table';
import { displayNameSchema } from '../users/users';

export const DEVICE_REACHABILITY_MAX_ADDRESSES = 16;
export const DEVICE_REACHABILITY_MAX_PROTOCOLS = 8;

/** How many devices of another user are noted: more than anybody has, and few enough to keep and to dial. */
export const MAX_DEVICES_OF_A_USER = 100;

/** How to dial a device, published and signed by its owner. */
export const deviceReachabilitySchema = z.object({
  addresses: z.array(z.string().max(256)).max(DEVICE_REACHABILITY_MAX_ADDRESSES),
  protocols: z.array(z.string().max(32)).max(DEVICE_REACHABILITY_MAX_PROTOCOLS),
  updatedAt: z.number(),
  signature: z.string(),
});
export type DeviceReachability = z.infer<typeof deviceReachabilitySchema>;

export const deviceSchema = z.object({
  deviceId: zodPeerId,
  userId: zodPeerId.describe('The user the device belongs to'),
  firstSeen: z.date().describe('When this store first recorded the device'),
  lastSeen: z.date().describe('When the device was last seen'),
  name: displayNameSchema.optional().describe('The name given to the device here'),
  reportedName: displayNameSchema.optional().describe('The name the device reports for itself'),
  serverUrl: z.string().optional().describe('An address recorded for the device'),
  trustLevel: z.nativeEnum(TrustLevel).describe('How far this device is trusted'),
  ownerSignature: z.string().optional().describe("The owner's claim to the device"),
  reachability: deviceReachabilitySchema.optional().describe('How to dial the device'),
});
export type DeviceRow = z.infer<typeof deviceSchema>;

export const Devices = defineSystemTable({
  name: 'Devices',
  description: 'The Peer devices that this computer is aware of',
  primaryKeyName: 'deviceId',
  schema: deviceSchema,
});

/** Counts a user's devices. In a group, they must have signed for each: any Writer can note others under their id. */
export function countDevicesOf(store: DataContext, userId: string): Promise<number> {
  // This filter only asks that a signature is present and does not verify it. Outside a group,
  // unsigned rows count as well.
  const isSigned = store.groupId ? { ownerSignature: { $exists: true } } : {};
  return Devices(store).count({ userId: escapeFilterText(userId), ...isSigned });
}

export const thisDeviceId = deviceVar<string>('thisDeviceId');

/**
 * The purpose keeps a signature made for one kind of statement from passing as the other. Changing
 * a field or the purpose text here invalidates the signatures already stored.
 */
export function deviceOwnerStatement({ deviceId, userId }: Pick<DeviceRow, 'deviceId' | 'userId'>) {
  return { purpose: 'orvel-device-owner', deviceId, userId };
}

/**
 * The fields are picked one by one so that the signature itself stays out of what is signed. The
 * device id ties the addresses to one device, while the user is not part of the statement.
 */
export function deviceReachabilityStatement(
  deviceId: string,
  { addresses, protocols, updatedAt }: Omit<DeviceReachability, 'signature'>,
) {
  return { purpose: 'orvel-device-reachability', deviceId, addresses, protocols, updatedAt };
}

/**
 * Gives false, without throwing, when the row has no signature or the owner's key is not known.
 */
export function isDeviceOwnerSigned(
  device: Pick<DeviceRow, 'deviceId' | 'userId' | 'ownerSignature'>,
  ownerKey: string | undefined,
): boolean {
  return isSignedBy(deviceOwnerStatement(device), device.ownerSignature, ownerKey);
}

export function isDeviceReachabilitySigned(
  { deviceId, reachability }: Pick<DeviceRow, 'deviceId' | 'reachability'>,
  ownerKey: string | undefined,
): boolean {
  if (!reachability) return false;
  const statement = deviceReachabilityStatement(deviceId, reachability);
  return isSignedBy(statement, reachability.signature, ownerKey);
}

export function sameDeviceReachability(
  a: DeviceReachability | undefined,
  b: DeviceReachability | undefined,
): boolean {
  // Two missing values count as the same; one missing and one present do not.
  if (!a || !b) return !a && !b;
  return (
    a.updatedAt === b.updatedAt &&
    a.signature === b.signature &&
    deepEqual(a.addresses, b.addresses) &&
    deepEqual(a.protocols, b.protocols)
  );
}

/** The incoming row, but with the newest reachability: a writer that has not heard of it must not clear it. */
export function retainDeviceReachability<
  Incoming extends Partial<Pick<DeviceRow, 'userId' | 'reachability'>>,
>(stored: Partial<DeviceRow> | undefined, incoming: Incoming): Incoming {
  const kept = stored?.reachability;
  if (!kept) return incoming;
  // The kept statement was signed by the former owner and would not verify with the new owner's
  // key. This applies only when both rows name a user; an incoming row without one is treated as
  // the same owner's.
  if (stored.userId && incoming.userId && stored.userId !== incoming.userId) return incoming;
  const offered = incoming.reachability;
  // Only a strictly later time wins. With 5 stored, an offer of 6 is taken, while an offer of 4,
  // or of 5 with other contents, gives way to the stored one.
  if (offered && offered.updatedAt > kept.updatedAt) return incoming;
  // The incoming object itself is returned when nothing differs, and otherwise a copy, so the
  // caller's row is not changed.
  return sameDeviceReachability(kept, offered) ? incoming : { ...incoming, reachability: kept };
}

function isSignedBy(statement: object, signature: string | undefined, key: string | undefined) {
  if (!signature || !key) return false;
  // The row stores the signature without its key, so the expected key is put in front to restore
  // the signed form. The result must then be that same key.
  return signedByKey({ ...statement, signature: `${key}:${signature}` }) === key;
}
