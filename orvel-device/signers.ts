import { addSignatureToObject, type Signable } from '../sdk/crypto/signatures';
import { GroupMembersTable } from '../sdk/data/group-members';
import { GroupsTable } from '../sdk/data/groups';
import { PackageVersionsTable } from '../sdk/data/package-versions';
import { PackagesTable } from '../sdk/data/packages';
import { SignedPackageTable } from '../sdk/data/signed-package-table';
import { UsersTable } from '../sdk/data/users';
import { signUserObject } from '../sdk/data/users-signing';

/** The signed-in user's secret key. It fails when the host has none. */
export type SecretKeySource = (userId: string) => string;

/**
 * Lets every signed table sign as the signed-in user. The key is asked for at each signature, so
 * the first row after a rotation already carries the new one.
 */
export function installSigners(secretKeyOf: SecretKeySource): void {
  const signRow = <T extends Signable>(row: T, userId: string) =>
    addSignatureToObject(row, secretKeyOf(userId));

  UsersTable.enableUserSigning((user, userId) => signUserObject(user, secretKeyOf(userId)));
  GroupsTable.enableGroupSigning(signRow);
  GroupMembersTable.enableGroupMemberSigning(signRow);
  PackagesTable.enablePackageSigning(signRow);
  PackageVersionsTable.enablePackageVersionSigning(signRow);
  SignedPackageTable.enableSignedTableSigning(signRow);
}
