import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { authorityTables } from '../authority/tables';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';

const { Admin, None } = GroupMemberRole;

/** Whether a signer who is left with `role` can no longer vouch for a row that grants this much. */
export function needsMoreThan(role: GroupMemberRole, granted: GroupMemberRole = None): boolean {
  return role < Admin || role < granted;
}

/** Whether members or apps are in the group on the word of this key's owner, and would go with it. */
export async function hasApprovals(
  group: DataContext,
  publicKey: string,
  roleLeft: GroupMemberRole,
): Promise<boolean> {
  const [members, packages, versions] = await Promise.all([
    authorityTables(group).members.list({ deleted: { $ne: true } }),
    Packages(group).list(),
    PackageVersions(group).list(),
  ]);
  const isTheirs = (row: object) => getPublicKeyFromObjectSignature(row) === publicKey;
  return (
    members.some((row) => isTheirs(row) && needsMoreThan(roleLeft, row.role)) ||
    (needsMoreThan(roleLeft) && [...packages, ...versions].some(isTheirs))
  );
}
