// An author's devices that were apart may each have made a key for one package. Once they have met, one of
// the two stands, and every device that has pinned it refuses what was released under the other.
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import { isPackageRowAdminSigned } from '../../sdk/data/packages/approval';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { signPackageAuthorVersionOnHost } from '../../sdk/data/packages/author-signing';
import { Packages } from '../../sdk/data/packages/packages';
import { describeSigningKey } from '../../sdk/data/packages/signing-key';
import { PackageVersions } from '../../sdk/data/packages/versions';
import {
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { hasRole, inPackageTurn, packageDataContexts } from './contexts';
import { discoverAndPropagateVersions } from './propagation';

interface KeyChange {
  readonly packageId: string;
  readonly publicKey: string;
  readonly replacedKeys: readonly string[];
}

/** Moves the user's packages to the keys that stand, now and whenever one arrives. It ends with the user context. */
export async function followSigningKeys(userContext: UserContext): Promise<void> {
  const variables = PersistentVars(userContext.userDataContext);
  const follow = (variable: PersistentVarRow) =>
    followSigningKey(userContext, variable).catch((error) => {
      if (!userContext.disposed) console.error('Could not move a package to its key:', error);
    });
  variables.dataChanged.subscribe(({ op, dataObject }) => {
    if (op !== 'delete') void follow(dataObject);
  });
  for (const variable of await variables.list({ isSecret: true })) await follow(variable);
}

async function followSigningKey(userContext: UserContext, variable: PersistentVarRow) {
  const standing = describeSigningKey(variable);
  if (!standing) return;
  const variables = PersistentVars(userContext.userDataContext);
  const pastVersions = await pastVersionsOf(variables, variable.persistentVarId);
  const keys = pastVersions.flatMap((version) => describeSigningKey(version)?.publicKey ?? []);
  const replacedKeys = keys.filter((key) => key !== standing.publicKey);
  if (replacedKeys.length === 0) return;
  for (const dataContext of packageDataContexts(userContext)) {
    await inPackageTurn(dataContext, standing.packageId, () =>
      replaceKeys(dataContext, { ...standing, replacedKeys }),
    );
  }
  await discoverAndPropagateVersions(userContext); // a group may have refused one a moment ago
}

async function replaceKeys(
  dataContext: DataContext,
  { packageId, publicKey, replacedKeys }: KeyChange,
): Promise<void> {
  // A damaged store must not keep the others from their key.
  if (!(await hasRole(dataContext, GroupMemberRole.Admin).catch(() => false))) return;
  const versions = PackageVersions(dataContext);
  for (const version of await versions.list({ packageId })) {
    const isSigned = replacedKeys.some((key) => verifyPackageAuthorSignature(version, key).valid);
    const packageAuthorSignature = isSigned && (await signPackageAuthorVersionOnHost(version));
    if (packageAuthorSignature) {
      await versions.signAndSave({ ...version, packageAuthorSignature }, UNASKED);
    }
  }
  const row = await Packages(dataContext).get(packageId);
  if (!row || !replacedKeys.includes(row.publishPublicKey)) return;
  if (!(await isPackageRowAdminSigned(row, dataContext))) return; // any Writer can name that key
  await Packages(dataContext).signAndSave({ ...row, publishPublicKey: publicKey }, UNASKED);
}
