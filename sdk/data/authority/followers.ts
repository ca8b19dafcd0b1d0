import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { AuthorityFollower } from './follower';

const followersByUserContext = new WeakMap<UserContext, Map<string, AuthorityFollower>>();

/** The followers that a user context has needed so far, by group id. */
export function followersOf(userContext: UserContext): Map<string, AuthorityFollower> {
  const followers = followersByUserContext.get(userContext) ?? new Map();
  followersByUserContext.set(userContext, followers);
  return followers;
}

/** A group that was removed and restored has a new data context, and so gets a new follower. */
export function followerOf(groupContext: DataContext): AuthorityFollower {
  const followers = followersOf(groupContext.userContext);
  const known = followers.get(groupContext.dataContextId);
  if (known?.dataContext === groupContext) return known;
  known?.dispose();
  const follower = new AuthorityFollower(groupContext);
  followers.set(groupContext.dataContextId, follower);
  // Whoever still asks is about to end as well, and hears of no more writes.
  if (groupContext.userContext.disposed) follower.dispose();
  return follower;
}

/** Events are process-wide, so each follower would keep its stores in memory. */
export function disposeFollowersOf(userContext: UserContext): void {
  for (const follower of followersOf(userContext).values()) follower.dispose();
}
