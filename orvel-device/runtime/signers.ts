import {
  addSignatureToObject,
  getPublicKeyFromObjectSignature,
  type Signable,
} from '../../sdk/crypto/signatures';
import { GroupsTable } from '../../sdk/data/groups/groups';
import { GroupMembersTable } from '../../sdk/data/groups/members';
import { noteAuthor } from '../../sdk/data/packages/dev-build';
import { PackagesTable } from '../../sdk/data/packages/packages';
import { PackageVersionsTable } from '../../sdk/data/packages/versions';
import { SignedPackageTable } from '../../sdk/data/signing/signed-package-table';
import { signUserObject } from '../../sdk/data/users/signing';
import { UsersTable } from '../../sdk/data/users/users';

/** The signed-in user's secret key. It fails when the host has none. */
export type SecretKeySource = (userId: string) => string;

/** Lets every signed table sign as the signed-in user, with the key of that moment: a rotation may change it. */
export function installSigners(secretKeyOf: SecretKeySource): void {
  const signRow = <T extends Signable>(row: T, userId: string) =>
    addSignatureToObject(row, secretKeyOf(userId));

  UsersTable.enableUserSigning((user, userId) => signUserObject(user, secretKeyOf(userId)));
  GroupsTable.enableGroupSigning(signRow);
  GroupMembersTable.enableGroupMemberSigning(signRow);
  PackagesTable.enablePackageSigning(signRow);
  PackageVersionsTable.enablePackageVersionSigning((version, userId) => {
    const signed = signRow(version, userId);
    const noted = noteAuthor(version, userId, getPublicKeyFromObjectSignature(signed));
    return noted === version ? signed : signRow(noted, userId);
  });
  SignedPackageTable.enableSignedTableSigning(signRow);
}
