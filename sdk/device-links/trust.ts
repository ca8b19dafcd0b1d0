import { getUserContext } from '../context/current';
import type { DataContext } from '../context/data-context';
import type { UserContext } from '../context/user-context';
import type { DeviceIdentity, DeviceInfo } from '../data/devices/device-records';
import {
  countDevicesOf,
  type DeviceRow,
  Devices,
  MAX_DEVICES_OF_A_USER,
} from '../data/devices/devices';
import { findDeviceOwner } from '../data/devices/owner';
import { isRecoveredKey } from '../data/key-resolutions';
import {
  dropStrangersProfile,
  findBindingProfiles,
  type GroupProfile,
  isDeviceOfKnown,
  isOfStranger,
  noteUndisputedMember,
  profilesInGroups,
  type UserOnRecord,
} from '../data/users/on-record';
import { UserTrustLevels } from '../data/users/trust-levels';
import { cutDisplayName, type User, Users } from '../data/users/users';
import { adoptKey } from '../key-resolution/adopt-key';
import { evaluatePresentedKey } from '../key-resolution/presented-key';
import { detectIdentityRotatedAway, hasHandedOver } from '../key-resolution/rotated-away';
import { AS_FIRST_NOTE, UNASKED } from '../orm/unasked';
import { TrustLevel } from '../system/levels';
import { Allowance } from '../util/allowance';
import { isSecondDeviceId, secondDeviceId } from '../util/ids';

/** Rates a device. A level below `Unknown` refuses it. */
export type TrustFunction = (remote: DeviceInfo, isHandshake?: boolean) => Promise<TrustLevel>;

interface Meeting<Remote = DeviceInfo> {
  remote: Remote;
  serverUrl: string | undefined;
  userContext: UserContext;
  personal: DataContext;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const OWN_DEVICE_TRUSTED_AFTER_MS = 2 * DAY_MS;
const OTHER_DEVICE_KNOWN_AFTER_MS = 7 * DAY_MS;

/** The most notes in a day: anybody can show any number of ids, and the user's devices all keep them. */
export const NOTES_A_DAY = 500;
const notes = new Allowance(NOTES_A_DAY, DAY_MS);

/** Rates the devices that `me` meets, and notes them in the personal store of `ownContext`, or the user's. */
export function getTrustLevelFn(
  me: Pick<DeviceInfo, 'userId' | 'publicKey' | 'publicBoxKey'>,
  serverUrl?: string,
  ownContext?: UserContext,
): TrustFunction {
  return async (remote) => {
    const userContext = ownContext ?? (await getUserContext());
    const meeting = { remote, serverUrl, userContext, personal: userContext.userDataContext };
    if (remote.userId === me.userId && remote.publicKey !== me.publicKey) {
      await detectIdentityRotatedAway(me, remote, userContext);
      return TrustLevel.Untrusted;
    }
    const isOwn = remote.userId === me.userId && remote.publicBoxKey === me.publicBoxKey;
    if (isOwn && (await hasHandedOver(me.publicKey, userContext))) return TrustLevel.Untrusted;
    return isOwn ? rateOwnDevice(meeting) : rateOtherDevice(meeting);
  };
}

async function rateOwnDevice(meeting: Meeting): Promise<TrustLevel> {
  const { remote, personal } = meeting;
  const met = await Devices(personal).get(remote.deviceId);
  // The key has proved whose it is. Somebody else may have come earlier under its id.
  const device = touched(met?.userId === remote.userId ? met : undefined, meeting);
  const isSettled = ageMs(device) > OWN_DEVICE_TRUSTED_AFTER_MS;
  const trustLevel = isSettled ? TrustLevel.Trusted : TrustLevel.NewDevice;
  console.log(`Updating my own device: ${remote.deviceId}`);
  await Devices(personal).save({ ...device, trustLevel }, AS_FIRST_NOTE);
  return trustLevel;
}

async function rateOtherDevice(meeting: Meeting): Promise<TrustLevel> {
  const { remote, userContext, personal } = meeting;
  // No device has such an id. Whoever shows one wants the place of the device that goes by it here.
  if (isSecondDeviceId(remote.deviceId)) return TrustLevel.Untrusted;
  const [ownUser, { noteId, stored, isOfOther }, userTrust] = await Promise.all([
    Users(personal).get(remote.userId),
    findNote(meeting),
    UserTrustLevels(personal).get(remote.userId),
  ]);
  if (isOfOther) return TrustLevel.Untrusted;
  const ownRating = lowerOf(stored?.trustLevel ?? TrustLevel.Unknown, userTrust?.trustLevel);
  if (ownRating < TrustLevel.Unknown) return ownRating;

  const profiles = await profilesInGroups(userContext, remote.userId);
  const binding =
    ownUser && (await hasRecovered(ownUser, personal))
      ? [ownUser]
      : await findBindingProfiles(personal, remote.userId, profiles);
  const known: readonly UserOnRecord[] = ownUser ? [...binding, ownUser] : binding;
  const record = known.find(({ publicKey }) => publicKey === remote.publicKey) ?? known[0];
  const lowestLevel = ownUser ? undefined : await findLowestRating(profiles, remote.userId);
  if (record && !(await areKeysAccepted(record, meeting))) {
    // The first stranger under this user id may be the false one. The other is let in without a note.
    const isRival = binding.length === 0 && record.publicKey !== remote.publicKey;
    return isRival ? lowerOf(TrustLevel.NewDevice, lowestLevel) : TrustLevel.Untrusted;
  }

  const isByGroup = record?.groupName !== undefined && ownUser?.publicKey !== remote.publicKey;
  if (isByGroup && (record.publicKey !== remote.publicKey || record.keySuccession?.length)) {
    await noteNewKey(record, meeting);
  }

  const device = touched(stored, meeting, noteId);
  if (
    Math.min(userTrust?.trustLevel ?? TrustLevel.Unknown, device.trustLevel) >= TrustLevel.Trusted
  ) {
    await Devices(personal).save(device, { ...UNASKED, restoreIfDeleted: true });
    return TrustLevel.Trusted;
  }

  const earned =
    ageMs(device) > OTHER_DEVICE_KNOWN_AFTER_MS ? TrustLevel.Known : TrustLevel.NewDevice;
  const trustLevel = higherOf(device.trustLevel, earned);
  const isStranger = binding.length === 0 && !ownUser?.signature;
  const mayNote = notes.take(`${userContext.userId}:${isStranger ? '' : remote.userId}`);
  const hasRoom = async () =>
    (await countDevicesOf(personal, remote.userId)) < MAX_DEVICES_OF_A_USER;
  if (mayNote && (stored || (await hasRoom()))) {
    if (!ownUser && profiles.length === 0) {
      await Users(personal).save(newUser(meeting), AS_FIRST_NOTE);
    }
    await Devices(personal).save({ ...device, trustLevel }, AS_FIRST_NOTE);
  }
  return lowerOf(trustLevel, lowestLevel);
}

/** Notes a device that a message names, so that it is dialled: a newcomer may have met none of the members. */
export async function noteNamedDevice(
  userContext: UserContext,
  named: DeviceIdentity,
): Promise<void> {
  const { deviceId, userId } = named;
  if (isSecondDeviceId(deviceId) || deviceId === userContext.deviceId()) return;
  const personal = userContext.userDataContext;
  const { noteId, stored } = await findNote({ remote: named, userContext, personal });
  if (stored || noteId !== deviceId) return;
  const now = new Date();
  const device = { deviceId, userId, firstSeen: now, lastSeen: now };
  await Devices(personal).save({ ...device, trustLevel: TrustLevel.NewDevice }, AS_FIRST_NOTE);
}

/**
 * Finds the note for a device id, which is that of whoever was met first under it. Anybody can show another's id, or
 * sign for it. So a stranger gives way to somebody whom the user knows, and a member who has signed for the device is
 * noted beside whoever else goes by it.
 */
async function findNote({
  remote,
  userContext,
  personal,
}: Omit<Meeting<DeviceIdentity>, 'serverUrl'>) {
  const met = await Devices(personal).get(remote.deviceId);
  if (met?.userId === remote.userId) return { noteId: remote.deviceId, stored: met };
  const ownerIdIn = async (groupId: string) =>
    (await findDeviceOwner(userContext.getDataContext(groupId), remote.deviceId))?.userId;
  // A damaged store has no say: it must not hide the members of all the others.
  const found = userContext.groupIds().map((groupId) => ownerIdIn(groupId).catch(() => undefined));
  const ownerIds = await Promise.all(found);
  const isClaimedByOther = !ownerIds.includes(remote.userId) && ownerIds.some(Boolean);
  const isTaken =
    met && ((await isDeviceOfKnown(personal, met)) || (await isOfStranger(personal, remote)));
  if (!isTaken && !isClaimedByOther) return { noteId: remote.deviceId };
  const noteId = secondDeviceId(remote);
  const isOfOther = !ownerIds.includes(remote.userId);
  return { noteId, stored: await Devices(personal).get(noteId), isOfOther };
}

/** Finds the lowest rating in the groups. No rating shuts out a member: any Writer can rate anybody. */
async function findLowestRating(
  profiles: readonly GroupProfile[],
  userId: string,
): Promise<TrustLevel | undefined> {
  let lowest: TrustLevel | undefined;
  for (const { group } of profiles) {
    const rating = await UserTrustLevels(group)
      .get(userId)
      .catch(() => undefined);
    if (rating) lowest = lowerOf(rating.trustLevel, lowest);
  }
  const isMember = profiles.some((profile) => profile.isMember);
  return lowest !== undefined && isMember ? higherOf(lowest, TrustLevel.Unknown) : lowest;
}

/** Whether the key on record came by a recovery. The groups may then still go by the lost one. */
function hasRecovered({ userId, publicKey }: User, dataContext: DataContext): Promise<boolean> {
  return isRecoveredKey({ dataContext, userId, presentedKey: publicKey });
}

async function areKeysAccepted(user: User, { remote, personal }: Meeting): Promise<boolean> {
  if (user.publicKey === remote.publicKey) return user.publicBoxKey === remote.publicBoxKey;
  await dropStrangersProfile(personal, user); // or it would be given the new key
  const verdict = await evaluatePresentedKey({
    dataContext: personal,
    userId: remote.userId,
    presentedKey: remote.publicKey,
    presentedBoxKey: remote.publicBoxKey,
    record: user,
  });
  return verdict.accepted;
}

/** Takes over a member's new key from their device, which may only then read the group and tell it. */
async function noteNewKey(known: User, { remote, personal }: Meeting): Promise<void> {
  const { userId, publicKey, publicBoxKey } = remote;
  await noteUndisputedMember(personal, known);
  await adoptKey({ dataContext: personal, userId, presentedKey: publicKey }, publicBoxKey);
}

function touched(
  stored: DeviceRow | undefined,
  { remote, serverUrl }: Meeting,
  deviceId = remote.deviceId,
): DeviceRow {
  const { userId } = remote;
  const now = new Date();
  const trustLevel = TrustLevel.NewDevice;
  const device: DeviceRow = stored ?? {
    deviceId,
    userId,
    firstSeen: now,
    lastSeen: now,
    trustLevel,
    serverUrl,
  };
  return {
    ...device,
    lastSeen: now,
    name: cutDisplayName(device.name ?? '') || undefined,
    reportedName: cutDisplayName(remote.deviceName || device.reportedName || '') || undefined,
  };
}

function newUser({ remote, serverUrl }: Meeting): User {
  const { userId, publicKey, publicBoxKey } = remote;
  const name = cutDisplayName(remote.userName || serverUrl || `Unnamed_${userId.slice(20)}`);
  return { userId, name, publicKey, publicBoxKey };
}

function ageMs(device: DeviceRow): number {
  return Date.now() - device.firstSeen.getTime();
}

function lowerOf(level: TrustLevel, other: TrustLevel = level): TrustLevel {
  return higherOf(level, other) === level ? other : level;
}

// `Math.max` would answer a plain number.
function higherOf(level: TrustLevel, other: TrustLevel): TrustLevel {
  return Math.max(level, other) === level ? level : other;
}
