import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { Groups } from '../../sdk/data/groups/groups';
import { membershipOf } from '../../sdk/data/groups/members';
import { resignGroupAuthority, resignSignedPackageRows } from '../../sdk/data/groups/re-sign';
import { backUpGroupKey } from '../../sdk/data/groups/secret-key';
import { type User, Users } from '../../sdk/data/users/users';
import { UNASKED } from '../../sdk/orm/unasked';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import { readOwnProfile } from './account';
import { signaturesBroughtSince } from './brought-signatures';
import { resignVersions } from './resign-versions';
import type { KeyChange } from './rewrap';

export interface GroupsReport {
  warnings: string[];
  /** False when a group's store failed, and is worth another try. */
  isComplete: boolean;
}

/**
 * Gives every group the profile under its new key, and signs there again what the old key has signed: nobody
 * counts on that key's word any more, so the members whom it had let in would be out. Safe to repeat.
 *
 * A device that was left behind says when the key was replaced: see `signaturesBroughtSince`.
 */
export async function moveGroups(
  userContext: UserContext,
  change: KeyChange,
  replacedAt?: number,
): Promise<GroupsReport> {
  const report: GroupsReport = { warnings: [], isComplete: true };
  const profile = await readOwnProfile(userContext);
  // Removed groups too: they can be restored.
  for (const { groupId, name, disabled } of await Groups(userContext.userDataContext).list()) {
    try {
      const refusals = await moveGroup(
        userContext.getDataContext(groupId),
        profile,
        change,
        replacedAt,
      );
      report.warnings.push(...refusals.map((refusal) => `${name}: ${refusal}`));
    } catch (error) {
      report.warnings.push(`${name}: ${errorMessage(error)}`);
      report.isComplete = false;
    } finally {
      if (disabled) userContext.removeGroupDataContext(groupId);
    }
  }
  return report;
}

/** The keys to which this user's roles were given. Each has to lead to the present one. */
export async function keysWithRoles(userContext: UserContext): Promise<Set<string>> {
  const { userId } = userContext;
  const keys = new Set<string>();
  for (const { groupId, disabled } of await Groups(userContext.userDataContext).list()) {
    try {
      const own = await membershipOf(userContext.getDataContext(groupId), userId);
      if (own?.publicKey) keys.add(own.publicKey);
    } catch {
      // `moveGroups` tells of a store that fails.
    } finally {
      if (disabled) userContext.removeGroupDataContext(groupId);
    }
  }
  return keys;
}

/** Answers the rows that could not be signed again, as those of a role that has been taken away. */
async function moveGroup(
  group: DataContext,
  profile: User,
  change: KeyChange,
  replacedAt = Number.POSITIVE_INFINITY,
): Promise<string[]> {
  // Saved without asking the anchors again: they have confirmed the new key, and we may be offline by now.
  const users = Users(group);
  if (!deepEqual(await users.get(profile.userId), profile))
    await users.save({ ...profile }, UNASKED);
  const signedByKey = hydrateKeys(change.oldSecretKey).publicKey;
  const except = await signaturesBroughtSince(group, signedByKey, replacedAt);
  const options = { signedByKey, secretKey: change.newSecretKey, except };
  const authority = await resignGroupAuthority(group, options);
  await resignVersions(group, change, except);
  // The group's key has been encrypted anew. The next start copies it too, but not for removed groups.
  await backUpGroupKey(group);
  const packageRows = await resignSignedPackageRows(group, options);
  return [...authority.refused, ...packageRows.refused].map(
    ({ table, error }) => `a row of ${table} was not signed again (${error})`,
  );
}
