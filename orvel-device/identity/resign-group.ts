import type { DataContext } from '../../sdk/context/data-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { resignGroupAuthority, resignSignedPackageRows } from '../../sdk/data/groups/re-sign';
import { resignVersions } from './resign-versions';
import type { KeyChange } from './rewrap';

/** Answers the rows that could not be signed again, as those of a role that has been taken away. */
export async function resignGroup(group: DataContext, change: KeyChange): Promise<string[]> {
  const signedByKey = hydrateKeys(change.oldSecretKey).publicKey;
  const options = { signedByKey, secretKey: change.newSecretKey };
  const authority = await resignGroupAuthority(group, options);
  await resignVersions(group, change);
  const packageRows = await resignSignedPackageRows(group, options);
  return [...authority.refused, ...packageRows.refused].map(
    ({ table, error }) => `a row of ${table} was not signed again (${error})`,
  );
}
