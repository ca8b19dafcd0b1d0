import type { DataContext } from '../context/data-context';
import { authorityOf } from '../data/authority/authority';
import {
  type DeviceRow,
  isDeviceOwnerSigned,
  isDeviceReachabilitySigned,
  sameDeviceReachability,
} from '../data/devices/devices';
import { PersistentVars } from '../data/settings/persistent-vars-table';
import { writeNotAuthorized, writeNotProven } from '../data/write-check';
import type { TableWriteCheck } from '../orm/types';
import { UNASKED } from '../orm/unasked';

const refusal = (reason: string) => writeNotAuthorized('Devices', reason);

/** Lets any member note a device that they have met, but only its owner say whose it is and where. */
export const checkDevice: TableWriteCheck<DeviceRow> = async (stored, incoming, options) => {
  const { dataContext, recordId } = options;
  if (!dataContext.groupId) return;
  if (incoming && incoming.deviceId !== recordId) throw refusal('the row names another device');

  const { keys, users } = await authorityOf(dataContext);
  const keyOf = ({ userId }: DeviceRow) => keys.get(userId) ?? users.get(userId)?.publicKey;
  const isOwnerSigned = (row?: DeviceRow) => !!row && isDeviceOwnerSigned(row, keyOf(row));
  const owner = await firstProvenOwner(
    dataContext,
    recordId,
    () => [stored, incoming].find(isOwnerSigned)?.userId,
  );
  if (!incoming) {
    if (owner) throw refusal("a device its owner signed for isn't deleted");
    return;
  }
  if (owner && (incoming.userId !== owner || !incoming.ownerSignature)) {
    throw refusal('a device its owner signed for stays theirs');
  }

  // What is on record is not checked again: it may be signed by a key that has been rotated since.
  const isNewClaim = !owner || incoming.ownerSignature !== stored?.ownerSignature;
  if (incoming.ownerSignature && isNewClaim && !isOwnerSigned(incoming)) {
    // An earlier key may have signed it. That one may be stolen, so it proves nothing any more.
    throw writeNotProven('Devices', "the ownership claim doesn't verify");
  }
  const isNewReachability =
    incoming.userId !== stored?.userId ||
    !sameDeviceReachability(stored.reachability, incoming.reachability);
  if (
    incoming.reachability &&
    isNewReachability &&
    !isDeviceReachabilitySigned(incoming, keyOf(incoming))
  ) {
    throw refusal("reachability isn't signed by the device's owner");
  }
};

/** The first proven owner of the device, kept here since a proof stops verifying when its key is rotated. */
async function firstProvenOwner(
  groupContext: DataContext,
  deviceId: string,
  prove: () => string | undefined,
): Promise<unknown> {
  const variables = PersistentVars(groupContext.userContext.userDataContext);
  const name = `deviceOwner:${groupContext.groupId}:${deviceId}`;
  const known = await variables.findOne({ name, scope: 'device' });
  if (known) return known.value.value;
  const owner = prove();
  if (!owner) return undefined;
  // The claim written first holds when two are checked at the same time.
  const first = await variables.save(
    { persistentVarId: '', name, scope: 'device', value: { value: owner } },
    { ...UNASKED, insertOnly: true },
  );
  return first.value.value;
}
