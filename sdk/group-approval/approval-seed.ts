import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { authorityOf, type GroupAuthority, getGroupAuthority } from '../data/authority/authority';
import { chainOfGrants } from '../data/authority/grant-chain';
import { Devices, isDeviceOwnerSigned } from '../data/devices/devices';
import { GroupMembers } from '../data/groups/members';
import { AS_UNKNOWN, noteFellowMember } from '../data/users/on-record';
import { type User, Users } from '../data/users/users';
import { GroupMemberRole, TrustLevel } from '../system/levels';
import { type GroupApproval, MAX_SEED_ENTRIES, type SeedDevice } from './approval-message';

/** The whole message has to fit into a letter, and a member can write as much as they like into their profile. */
const MAX_SEED_LENGTH = 16_000;

/**
 * The rows by which a joiner can count the approver before anything has synchronised, and the devices of others who write
 * in the group: the approver's may be off by then. A large group has more than a message holds, so the founder and those
 * who lead to the approver come first.
 */
export async function authoritySeed(groupContext: DataContext): Promise<GroupApproval['seed']> {
  const { userContext, dataContextId: groupId } = groupContext;
  const authority = await getGroupAuthority(userContext, groupId);
  const { Admin, Writer } = GroupMemberRole;
  const mayWrite = { groupId, deleted: { $ne: true }, role: { $gte: Writer } };
  const members = (await GroupMembers(groupContext).list(mayWrite)).filter(
    ({ userId, role }) => authority.roles.get(userId) === role,
  );
  const membersByUserId = new Map(members.map((member) => [member.userId, member]));
  const leaderIds = new Set([
    ...(authority.founderUserId ? [authority.founderUserId] : []),
    ...chainOfGrants(userContext.userId, membersByUserId, authority),
    ...members.filter(({ role }) => role >= Admin).map(({ userId }) => userId),
  ]);
  const otherIds = [...membersByUserId.keys()].filter((userId) => !leaderIds.has(userId));
  const firstLeaderIds = [...leaderIds].slice(0, MAX_SEED_ENTRIES);
  const devicesByUserId = new Map([
    ...(await latestDevices(groupContext, authority, firstLeaderIds)),
    ...(await latestDevices(groupContext, authority, otherIds)),
  ]);
  const userIds = new Set([...leaderIds, ...devicesByUserId.keys(), ...authority.keys.keys()]);
  const firstOf = <Entry>(byUserId: ReadonlyMap<string, Entry>) =>
    firstThatFit([...userIds].flatMap((userId) => byUserId.get(userId) ?? []));
  // Members are named once their signed profile is here. Their own device brings it, when they have come.
  const isHere = ({ userId }: User) =>
    userId === authority.founderUserId || !!authority.userRows.get(userId)?.inGroup?.signature;
  // A Writer without a known device is left out: whoever looks for the group could not reach them.
  const groupMembers = firstOf(membersByUserId).filter(
    ({ role, userId }) => role >= Admin || devicesByUserId.has(userId),
  );
  return {
    groupMembers,
    users: firstOf(authority.users).filter(isHere),
    devices: firstThatFit(groupMembers.flatMap(({ userId }) => devicesByUserId.get(userId) ?? [])),
  };
}

/**
 * The device of each member that was heard of last, the latest first. No more than a message holds: each costs a
 * signature, and a group can have thousands.
 */
async function latestDevices(
  group: DataContext,
  authority: GroupAuthority,
  userIds: readonly string[],
): Promise<Map<string, SeedDevice>> {
  const keys = new Map(userIds.map((userId) => [userId, authority.keys.get(userId)]));
  const devices = new Map<string, SeedDevice>();
  const isTheirs = { userId: { $in: [...keys.keys()] }, ownerSignature: { $exists: true } };
  for await (const row of Devices(group).cursor(isTheirs, { sortBy: ['-lastSeen'] })) {
    if (devices.size === MAX_SEED_ENTRIES) break;
    const { userId, deviceId, ownerSignature } = row;
    const publicKey = keys.get(userId);
    if (!publicKey || devices.has(userId) || !isDeviceOwnerSigned(row, publicKey)) continue;
    const publicBoxKey = derivePublicBoxKey(publicKey) ?? '';
    devices.set(userId, { userId, deviceId, publicKey, publicBoxKey, ownerSignature });
  }
  return devices;
}

/** Stores an approval's devices, so that they can be dialled. This device has met none of them. */
export async function noteClaimedDevices(
  group: DataContext,
  devices: readonly SeedDevice[],
): Promise<void> {
  const { keys } = await authorityOf(group);
  const now = new Date();
  const times = { firstSeen: now, lastSeen: now };
  for (const { deviceId, userId, ownerSignature } of devices) {
    const row = { deviceId, userId, ownerSignature, ...times, trustLevel: TrustLevel.NewDevice };
    if (isDeviceOwnerSigned(row, keys.get(userId))) await Devices(group).save(row, AS_UNKNOWN);
  }
}

function firstThatFit<Entry>(entries: readonly Entry[]): Entry[] {
  const fitting: Entry[] = [];
  let length = 0;
  for (const entry of entries) {
    if (fitting.length === MAX_SEED_ENTRIES) break;
    const entryLength = JSON.stringify(entry).length;
    if (length + entryLength > MAX_SEED_LENGTH) continue;
    length += entryLength;
    fitting.push(entry);
  }
  return fitting;
}

/** Makes a user known to the group's store and to our own. What either knows already is kept. */
export async function introduceUser(
  groupContext: DataContext,
  user: User,
  { isForGroupOnly = false } = {},
): Promise<void> {
  if (!isForGroupOnly) await noteFellowMember(groupContext.userContext.userDataContext, user);
  await Users(groupContext).save({ ...user }, AS_UNKNOWN);
}
