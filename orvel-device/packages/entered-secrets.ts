import type { UserContext } from '../../sdk/context/user-context';
import {
  type PersistentVarName,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { ID_LENGTH } from '../../sdk/util/id-digits';
import { hasIdForm } from '../../sdk/util/ids';
import { allowHosts } from '../http/secret-hosts';
import { packageDataContexts } from './contexts';
import { readDeclaredNetwork } from './descriptions';

/** Lets a secret that the user enters for a package go to the sites which that names now, and not in an update. */
export function followEnteredSecrets(userContext: UserContext): void {
  PersistentVars(userContext.userDataContext).beforeSecret = async (secret) => {
    const hosts = await readHosts(secret, userContext);
    if (hosts.length > 0) await allowHosts(hosts, secret, userContext);
  };
}

/** In all stores: the name of a secret mostly tells none, and another package of that id gets nothing of it. */
async function readHosts({ name }: PersistentVarName, userContext: UserContext): Promise<string[]> {
  const packageId = name.slice(0, ID_LENGTH);
  if (!hasIdForm(packageId) || name[ID_LENGTH] !== '_') return [];
  const networks = await Promise.all(
    packageDataContexts(userContext).map((store) =>
      // One that cannot be read does not run, and must not keep the user from saving the secret.
      readDeclaredNetwork(store, packageId).catch(() => undefined),
    ),
  );
  return networks.flatMap((network) => network?.allowedHosts ?? []);
}
