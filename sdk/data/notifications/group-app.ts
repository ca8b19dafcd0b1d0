import type { UserContext } from '../../context/user-context';
import { cutText } from '../../util/text';
import { Groups } from '../groups/groups';
import { Packages } from '../packages/packages';
import type { NotificationRow } from './notifications';

/** Or a long name would push the title out of sight. */
const MAX_NAME_CHARS = 40;

/**
 * The group's app that has sent this by itself, such as "Chat in Family". Its Admins have chosen it, so it must not
 * pass for the program. The user's own apps are as trusted as that.
 */
export async function groupAppBehind(
  { fromUserId, groupId, sourcePackageId }: NotificationRow,
  userContext: UserContext,
): Promise<string | undefined> {
  if (fromUserId || !sourcePackageId || groupId === userContext.userId) return undefined;
  const group = await Groups(userContext.userDataContext).get(groupId);
  const app = userContext.groupIds().includes(groupId)
    ? await Packages(userContext.getDataContext(groupId))
        .get(sourcePackageId)
        .catch(() => undefined) // a damaged store keeps no notification from the user
    : undefined;
  const shorten = (name: string) => cutText(name, MAX_NAME_CHARS);
  return `${shorten(app?.name || 'An app')} in ${shorten(group?.name || 'a group')}`;
}
