import { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { authorityOfUnlisted, roleInGroupAuthority } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMemberRole } from '../../sdk/system/levels';
import { openTrackedStore } from '../store/tracked-tables';
import { RemoteStore } from '../sync/exchange/remote-store';
import { holdsAllOf } from '../sync/repair/range-comparison';
import type { SyncPeer } from '../sync/types';

/**
 * Whether one of the connected devices could give back all of a group that the user has removed. Only its own
 * answer tells: a member may never have come, or may have been away when the last rows were written.
 */
export async function isHeldByOthers(
  userContext: UserContext,
  groupId: string,
  peers: readonly SyncPeer[],
): Promise<boolean> {
  // Not by `getDataContext`, which would open the group for everybody.
  const group = new DataContext(userContext, groupId);
  try {
    const copy = await Groups(userContext.userDataContext).get(groupId);
    const authority = await authorityOfUnlisted(group, copy?.founderKey);
    const store = await openTrackedStore(group);
    for (const peer of peers) {
      // From anybody else's device, the group would take back signed rows only.
      const role = roleInGroupAuthority(authority, peer.userId, peer.publicKey);
      if (role < GroupMemberRole.Writer) continue;
      const remote = new RemoteStore(peer, groupId);
      // It refuses if its user has removed the group too, and may delete it next.
      if (await holdsAllOf({ dataContext: group, store }, remote).catch(() => false)) return true;
    }
    return false;
  } finally {
    await group.dispose();
  }
}
