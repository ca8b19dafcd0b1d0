/*
 * Opens a route in the group that it is meant for, switching the active store only when the screen
 * cannot show that group otherwise. A switch reloads the window, so the route waits in session
 * storage, and `resumeGroupNavigation` has to run after the reload to open it.
 */
import { z } from 'zod';
import { getUserContext } from '../../sdk/context/current';
import { resultOr } from '../../sdk/util/errors';
import { goToTabPath } from './navigate';
import { canonicalizeRoute } from './routes/canonical-route';
import { parseIdentityLocation } from './routes/identity-routes';
import { joinRoute, splitRoute } from './routes/parse-route';
import { findRoute } from './routes/registry';
import { activeStoreId, switchGroup } from './switch-group';

const PENDING_NAVIGATION_KEY = 'orvel.notificationNavigation';

const pendingNavigationSchema = z.object({
  userId: z.string(),
  groupId: z.string(),
  path: z.string(),
});

/** Opens a route in a group, by a switch if its screen needs one. False for a stranger's group. */
export async function openInGroup(path: string, groupId: string): Promise<boolean> {
  const userContext = await getUserContext();
  const { userId } = userContext;
  // The user's own id stands for their personal store.
  const isMember = groupId === userId || userContext.groupIds().includes(groupId);
  const target = withGroupParameter(path, groupId);

  if (groupId === userId && parseIdentityLocation(path)) {
    goToTabPath(path); // the identity screen shows the same in every group
  } else if (isMember && findRoute({ path: target, uiCategory: 'screen' })?.opensAnyGroup) {
    goToTabPath(target);
  } else if (activeStoreId(userContext) === groupId) {
    goToTabPath(path);
  } else if (isMember) {
    // Stored before the switch, since the reload would lose a route held in memory.
    window.sessionStorage.setItem(
      PENDING_NAVIGATION_KEY,
      JSON.stringify({ userId, groupId, path }),
    );
    switchGroup(userContext, groupId);
  } else {
    return false;
  }
  // Also true when the switch has only begun and the route is still to open.
  return true;
}

/** Opens the route for which the group was switched, after the reload. */
export async function resumeGroupNavigation(): Promise<void> {
  const pending = takePendingNavigation();
  if (!pending) return;
  const userContext = await getUserContext();
  // Another user or store may be active by now, and the route would then open in the wrong place.
  if (pending.userId === userContext.userId && pending.groupId === activeStoreId(userContext)) {
    goToTabPath(pending.path);
  }
}

function withGroupParameter(route: string, groupId: string): string {
  const [path, queryText] = splitRoute(route);
  const query = new URLSearchParams(queryText);
  // Replaces a group that the route already names.
  query.set('groupId', groupId);
  return canonicalizeRoute(joinRoute(path, query));
}

function takePendingNavigation() {
  const text = window.sessionStorage.getItem(PENDING_NAVIGATION_KEY);
  // Removed before it is read, so a record that is malformed or no longer fits is tried only once.
  window.sessionStorage.removeItem(PENDING_NAVIGATION_KEY);
  // A missing record becomes '', which is not JSON, and so gives undefined like a malformed one.
  return resultOr(undefined, () => pendingNavigationSchema.parse(JSON.parse(text ?? '')));
}
