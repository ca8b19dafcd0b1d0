/*
 * Reports what this device knows of its peers: stored devices and their trust levels, recent dial
 * attempts, and groups shared with others. Devices and groups are read through the user's data
 * contexts, while the attempts come in a snapshot from the caller. A device list that cannot be
 * read counts as empty, and a group count that breaks off keeps what it had.
 */
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import type { ConnectionAttempt, MeshSnapshot } from '../../orvel-device/net/mesh-metrics';
import type { NetworkManager } from '../../orvel-device/net/network-manager';
import type { UserContext } from '../../sdk/context/user-context';
import { type DeviceRow, Devices } from '../../sdk/data/devices/devices';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { countOf } from '../../sdk/util/text';
import { type Finding, fail, pass, skip, warn } from './findings';

/**
 * Ten minutes; outgoing attempts older than this are left out of the counts.
 */
const RECENT_MS = 600_000;

export async function otherDevices({
  userContext,
  localDevice,
}: ConnectionManager): Promise<DeviceRow[]> {
  const devices = await Devices(userContext.userDataContext)
    .list()
    .catch(() => []);
  // The stored list can include this device itself, which is not a peer.
  return devices.filter(({ deviceId }) => deviceId !== localDevice.deviceId);
}

export function checkKnownDevices({ length }: readonly DeviceRow[]): Finding {
  if (length > 0) return pass(`${countOf(length, 'known device')} in the database.`);
  return warn(
    'No other devices are known. This device has never successfully connected to a peer.',
    'Add another of your devices from Settings, invite a contact, or join a group that has other members.',
  );
}

export function checkAttemptHistory(
  { attempts, discoveryBroadcasts }: MeshSnapshot,
  network: NetworkManager | undefined,
  connected: number,
): Finding {
  const [pending, failed] = ['pending', 'failed'].map(
    (wanted) => tellingAttempts(attempts).filter(({ outcome }) => outcome === wanted).length,
  );
  // Undefined without a network manager, which the tests below treat like zero waiting contexts.
  const limited = network?.getSchedulerState().limitedStoreIds.length;
  const waiting = limited ? ` ${limited} contexts are waiting for connection capacity.` : '';
  const detail = `${connected} connected; ${pending} pending and ${failed} failed recent outgoing attempts. ${discoveryBroadcasts} discovery broadcasts.${waiting}`;
  // Pending attempts alone do not spoil the pass; only failures or contexts waiting for capacity
  // do.
  if (!failed && !limited) return pass(detail);
  const advice =
    'Orvel retries unreachable devices with backoff. Open a known device, check its network connection, and keep this app visible while it reconnects.';
  // The same trouble is a warning while at least one device is connected and a failure when none
  // is. The advice concerns unreachable devices, so waiting for capacity alone brings none.
  return (connected > 0 ? warn : fail)(detail, failed ? advice : undefined);
}

/** The dials that say something about now: not those long past or since made good, nor those of a scan of the LAN. */
function tellingAttempts(attempts: readonly ConnectionAttempt[]): ConnectionAttempt[] {
  // Relies on the list running from older to newer attempts. The later success may have any
  // direction: a failed dial to a device that then connected to us is dropped too.
  const isReachedAfter = (index: number, deviceId?: string) =>
    attempts
      .slice(index + 1)
      .some((later) => later.outcome === 'connected' && later.deviceId === deviceId);
  // The index must belong to the unfiltered list, since isReachedAfter slices that same list;
  // chaining several filters would shift it. An attempt without a device id cannot be matched to a
  // later success, so it stays.
  return attempts.filter(
    ({ direction, reason, startedAt, deviceId }, index) =>
      direction === 'outgoing' &&
      reason !== 'lan-scan' &&
      startedAt > Date.now() - RECENT_MS &&
      !(deviceId && isReachedAfter(index, deviceId)),
  );
}

export function checkTrustLevels(devices: readonly DeviceRow[]): Finding {
  if (devices.length === 0) return skip('No other devices to check trust levels for.');
  const { length } = devices.filter(({ trustLevel }) => !trustLevel); // absent, or Unknown
  if (length === 0) {
    return pass(
      `All ${countOf(devices.length, 'known device has', 'known devices have')} assigned trust levels.`,
    );
  }
  return warn(
    `${countOf(length, 'device has', 'devices have')} unknown trust level. Trust assignment may be pending.`,
    'Unknown trust level may cause connections to be filtered. Accept the trust prompt on both devices to establish a trusted relationship.',
  );
}

export async function checkGroupMembership(userContext: UserContext): Promise<Finding> {
  // Declared outside the try, so the counts survive a failure halfway through.
  let [enabled, shared] = [0, 0];
  try {
    for (const { groupId, disabled, founderUserId } of await Groups(
      userContext.userDataContext,
    ).list()) {
      if (disabled) continue;
      // Counted before the members are read. If that read fails for the second group, the result
      // still speaks of two enabled groups.
      enabled++;
      const memberCount = await GroupMembers(userContext.getDataContext(groupId)).count();
      // A group founded by somebody else counts as shared even while only one member is stored
      // here.
      if (memberCount > 1 || founderUserId !== userContext.userId) shared++;
    }
  } catch {
    // The counts so far still tell something.
  }
  if (shared > 0)
    return pass(`${shared} of ${countOf(enabled, 'group has', 'groups have')} multiple members.`);
  if (enabled > 0) {
    return warn(
      `You have ${countOf(enabled, 'group')}, but none have other members yet.`,
      'Invite other users to your groups, or join a group that already has members.',
    );
  }
  return warn(
    'No groups found. You must be in a group with other members to sync data.',
    'Create or join a group to start syncing with others.',
  );
}
