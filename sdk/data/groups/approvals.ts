import type { DataContext } from '../../context/data-context';
import { getPublicKeyFromObjectSignature } from '../../crypto/signatures';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { authorityTables } from '../authority/tables';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';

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
    members.some((row) => isTheirs(row) && !mayGrant(roleLeft, row.role)) ||
    (!mayGrant(roleLeft, GroupMemberRole.None) && [...packages, ...versions].some(isTheirs))
  );
}
