import type { UserContext } from '../../sdk/context/user-context';
import { persistentVar } from '../../sdk/data/settings/persistent-var';
import {
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { UNASKED } from '../../sdk/orm/unasked';
import { openTrackedStore } from '../store/tracked-tables';

/** Where a package wants to send a secret of the user's. */
export interface SecretDestination {
  host: string;
  /** All that the running version names. */
  declaredHosts: readonly string[];
}

/**
 * The user fills in a secret for the sites that the package names at that time. A later version may name others:
 * these get it once the user, whom the refusal tells of them, has saved the variable again.
 */
export async function assertIsSavedFor(
  { host, declaredHosts }: SecretDestination,
  secret: PersistentVarRow,
  userContext: UserContext,
): Promise<void> {
  // When each site was first refused, and 0 for those that the package named when it first used the secret.
  const refusals = persistentVar<Record<string, number>>(
    `secretHosts_${secret.name}`,
    secret.scope,
    { defaultValue: {}, decision: UNASKED, userContext },
  );
  await refusals.ensureLoaded();
  if (Object.keys(refusals()).length === 0)
    await updateVariable(refusals, () => Object.fromEntries(declaredHosts.map((one) => [one, 0])));
  const refusedAt = refusals()[host];
  // One that lies ahead comes from a clock that was wrong, and no saving would be later.
  if (refusedAt === undefined || refusedAt > Date.now())
    await updateVariable(refusals, (known) => ({ ...known, [host]: Date.now() }));
  else if (refusedAt < (await savedAt(secret, userContext))) return;
  throw new Error(
    `Permission denied: "${secret.name}" was saved before the package asked to send it to ${host}. If you trust ${host} with it, enter it again under Variables`,
  );
}

/** When the user did that: `modifiedAt` also changes when a new key of theirs encrypts it. */
async function savedAt(
  { persistentVarId }: PersistentVarRow,
  { userDataContext }: UserContext,
): Promise<number> {
  const { log } = await openTrackedStore(userDataContext);
  const { active } = log.liveChangesOf(PersistentVars(userDataContext).tableName, persistentVarId);
  return Math.max(...active.map(({ createdAt }) => createdAt));
}
