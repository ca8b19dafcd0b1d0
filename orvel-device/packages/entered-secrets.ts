import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { verifyPackageAuthorSignature } from '../../sdk/data/packages/author';
import { Packages } from '../../sdk/data/packages/packages';
import { persistentVar } from '../../sdk/data/settings/persistent-var';
import {
  type PersistentVarName,
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { UNASKED } from '../../sdk/orm/unasked';
import { readManifestHere } from '../../sdk/package-loading/bundles';
import {
  type NotedPackage,
  runsAsNoted,
  sharesUsersVariables,
} from '../../sdk/package-loading/same-code';
import { ID_LENGTH } from '../../sdk/util/id-digits';
import { hasIdForm } from '../../sdk/util/ids';
import { packageDataContexts } from './contexts';
import { readDeclaredNetwork, readRequestedVersion } from './descriptions';

/** Noted for a secret when nothing tells for which of several packages it is, or none was here. */
const NO_PACKAGE: NotedPackage = { dataContextId: '', publishPublicKey: '' };

/** Settles which package a secret is for when it is entered: any group can have another package under that id. */
export function followEnteredSecrets(userContext: UserContext): void {
  PersistentVars(userContext.userDataContext).beforeSecret = async (secret) => {
    const packageId = secret.name.slice(0, ID_LENGTH);
    if (!hasIdForm(packageId) || secret.name[ID_LENGTH] !== '_') return;
    const store = await findIntendedStore(packageId, secret, userContext);
    const row = store && (await Packages(store).get(packageId));
    const intended = store && {
      dataContextId: store.dataContextId,
      publishPublicKey: row?.publishPublicKey ?? '',
    };
    await updateVariable(notedPackageOf(secret, userContext), () => intended ?? NO_PACKAGE);
  };
}

/** Whether a package of this store may send what the user keeps under that name. */
export async function mayUseSecret(
  dataContext: DataContext,
  packageId: string,
  variable: PersistentVarRow,
): Promise<boolean> {
  const { groupId, dataContextId, userContext } = dataContext;
  const namedStoreId = storeIdIn(variable);
  if (namedStoreId) return namedStoreId === dataContextId;
  if (!groupId) return true; // what runs in the personal store is the user's own choice
  if (!variable.isSecret) return sharesUsersVariables(dataContext, packageId);

  const noted = notedPackageOf(variable, userContext);
  await noted.ensureLoaded();
  const intended = noted();
  return intended !== undefined && runsAsNoted(dataContext, packageId, intended);
}

async function findIntendedStore(
  packageId: string,
  secret: PersistentVarName,
  userContext: UserContext,
): Promise<DataContext | undefined> {
  const stores = packageDataContexts(userContext);
  const namedStoreId = storeIdIn(secret);
  if (namedStoreId) return stores.find(({ dataContextId }) => dataContextId === namedStoreId);
  const { userDataContext } = userContext;
  if (await Packages(userDataContext).get(packageId)) return userDataContext;

  const networks = await Promise.all(stores.map((store) => readNetwork(store, packageId)));
  const [first, ...others] = stores.filter((_, index) => networks[index]);
  if (!first || others.length === 0) return first;
  const publisher = await readPublisher(first, packageId);
  for (const other of others) {
    if (!publisher || (await readPublisher(other, packageId)) !== publisher) return undefined;
  }
  return first;
}

/** The package's declared network use. Nothing if its code is not here: the user must not wait for that. */
function readNetwork(store: DataContext, packageId: string) {
  return readDeclaredNetwork(store, packageId, readManifestHere).catch(() => undefined);
}

/** The publisher of the release that the store has selected. The row alone proves nothing: it can name any. */
async function readPublisher(store: DataContext, packageId: string): Promise<string | undefined> {
  const row = await Packages(store).get(packageId);
  const version = row && (await readRequestedVersion(store, row));
  const isTheirs = version && verifyPackageAuthorSignature(version, row.publishPublicKey).valid;
  return isTheirs ? row.publishPublicKey : undefined;
}

/** A name that ends with a store's id is for the package of that store alone. Until 2059, ids begin with two zeros. */
function storeIdIn({ name }: PersistentVarName): string | undefined {
  return /^.{25}_.+_(00[0-9a-z]{23})$/i.exec(name)?.[1];
}

function notedPackageOf({ name, scope }: PersistentVarName, userContext: UserContext) {
  return persistentVar<NotedPackage | undefined>(`secretOwner_${name}`, scope, {
    decidedBy: UNASKED,
    userContext,
  });
}
