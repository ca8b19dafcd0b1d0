/*
 * Describes the stores on this device for the diagnostics: sync state, members, recovery entries
 * and gaps. Ids come from `storeIdsOf`, so a wanted id that this device lacks gives an empty list,
 * or undefined for the details of one group. The sync status and the recovery entries go through
 * `readEach`, which lets the remaining stores answer when one fails. The personal store is handled
 * as a group with one member.
 */
import type {
  GroupDetails,
  GroupSyncStatus,
  SyncRecoveryListEntry,
} from '../../sdk/contracts/system/network-shape';
import type { SyncGapFinding } from '../../sdk/contracts/system/sync-check-shape';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { storeNameOf } from '../../sdk/data/groups/store-name';
import { GroupMemberRole, getRoleLabel } from '../../sdk/system/levels';
import { describeUser, deviceNameOf } from './names';
import { type RunningNetwork, storeIdsOf } from './network';

/** `lastSyncOf` tells when a store last had everything that some other device offered. */
export function getGroupSyncStatus(
  network: RunningNetwork,
  lastSyncOf: (storeId: string) => number,
  wantedId?: string,
): Promise<GroupSyncStatus[]> {
  const { userContext, connectionManager, mesh } = network;
  return readEach(storeIdsOf(network, wantedId), async (groupId) => {
    const { checkpoints } = (await mesh.syncEngine.store(groupId)).store;
    // These times stand in when `lastSyncOf` answers 0. With applied times 40 and 70 the result is
    // then 70, and without rows the extra 0 in `Math.max` keeps it from becoming -Infinity.
    const appliedTimes = (await checkpoints.table.list()).map((row) =>
      Number(row.timestampAppliedLast),
    );
    // Only links that belong to this group. With none, the store is still listed, with empty
    // device lists.
    const links = connectionManager.getLinks(groupId);
    return {
      groupId,
      groupName: await storeNameOf(userContext, groupId),
      connectedDevices: links.map(({ deviceId, isOpen, latencyMs, errorRate }) => ({
        deviceId,
        closed: !isOpen,
        latencyMs,
        errorRate,
        timestampLastApplied: checkpoints.get(deviceId) || undefined,
      })),
      preferredDeviceIds: links
        .map(({ deviceId }) => deviceId)
        .filter((deviceId) => mesh.elections.isPartner(groupId, deviceId)),
      // After a restart only the checkpoints tell that the store has ever been synchronised.
      lastSyncTimestamp: lastSyncOf(groupId) || Math.max(0, ...appliedTimes),
      totalMembers: (await membersOf(network, groupId)).members.length,
    };
  });
}

export async function getGroupDetails(
  network: RunningNetwork,
  groupId: string,
): Promise<GroupDetails | undefined> {
  // Checked first, so the authority is not read for a group that is not on this device.
  if (storeIdsOf(network, groupId).length === 0) return undefined;
  const { founderUserId, members } = await membersOf(network, groupId);
  // A member who cannot be described rejects the whole answer. The founder's name is later taken
  // from this list, so it is undefined when the founder is no longer among the members.
  const described = await Promise.all(
    members.map(async ([userId, role]) => ({
      userId,
      role: getRoleLabel(role),
      ...(await describeUser(network, userId)),
    })),
  );
  return {
    groupId,
    groupName: await storeNameOf(network.userContext, groupId),
    founderUserId,
    founderUserName: described.find(({ userId }) => userId === founderUserId)?.userName,
    members: described,
  };
}

export async function getSyncRecoveryEntries(
  network: RunningNetwork,
  wantedId?: string,
): Promise<SyncRecoveryListEntry[]> {
  const lists = await readEach(storeIdsOf(network, wantedId), async (dataContextId) => {
    const { recovery } = await network.mesh.syncEngine.store(dataContextId);
    const dataContextName = await storeNameOf(network.userContext, dataContextId);
    // Entries do not stay grouped by store once the lists are flattened, so each carries its
    // store's id and name.
    return (await recovery.list()).map((entry) => ({ ...entry, dataContextId, dataContextName }));
  });
  return lists.flat();
}

export function getSyncGaps(network: RunningNetwork, wantedId?: string): Promise<SyncGapFinding[]> {
  // Unlike with `readEach`, one name that cannot be read fails the whole list.
  const findings = network.mesh.syncEngine.gaps.getSyncGaps(wantedId).map(async (gap) => ({
    ...gap,
    dataContextName: await storeNameOf(network.userContext, gap.dataContextId),
    deviceName: await deviceNameOf(network, gap.deviceId),
  }));
  return Promise.all(findings);
}

async function membersOf(
  { userContext }: RunningNetwork,
  storeId: string,
): Promise<{ founderUserId: string; members: [userId: string, role: GroupMemberRole][] }> {
  // The personal store has the user's own id. Its founder and sole member is that user, so no
  // group authority is looked up.
  if (storeId === userContext.userId) {
    return { founderUserId: storeId, members: [[storeId, GroupMemberRole.Founder]] };
  }
  const { founderUserId = '', roles } = await getGroupAuthority(userContext, storeId);
  // The authority can still list users whose role is `None`. They are left out, and so do not
  // count in `totalMembers`.
  return { founderUserId, members: [...roles].filter(([, role]) => role > GroupMemberRole.None) };
}

/** Leaves out a damaged store, which says so elsewhere, unless there is no other. */
async function readEach<Answer>(
  storeIds: readonly string[],
  read: (storeId: string) => Promise<Answer>,
): Promise<Answer[]> {
  // `allSettled` waits for every store and keeps their order, whatever fails.
  const answers = await Promise.allSettled(storeIds.map(read));
  const [first] = answers;
  // A single store that fails passes its error on, as an empty list would hide it. With three
  // stores of which one fails, the other two are answered; if all three fail, the list is empty.
  if (answers.length === 1 && first?.status === 'rejected') throw first.reason;
  return answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
}
