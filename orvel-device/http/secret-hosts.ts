import type { UserContext } from '../../sdk/context/user-context';
import { persistentVar } from '../../sdk/data/settings/persistent-var';
import {
  type PersistentVarName,
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { UNASKED } from '../../sdk/orm/unasked';
import { openTrackedStore } from '../store/tracked-tables';

const ALLOWED = 0;

/** Where a package wants to send a secret of the user's. */
export interface SecretDestination {
  host: string;
  /** All that the running version names. */
  declaredHosts: readonly string[];
}

/**
 * The user enters a secret for the sites that the package names at that time. A later version may name others: these get
 * it once the user, whom the refusal tells of them, has entered it again.
 */
export async function allowHosts(
  hosts: readonly string[],
  secret: PersistentVarName,
  userContext: UserContext,
): Promise<void> {
  const allowed = Object.fromEntries(hosts.map((host) => [host, ALLOWED]));
  await updateVariable(refusalsOf(secret, userContext), (known) => ({ ...known, ...allowed }));
}

export async function assertIsSavedFor(
  { host, declaredHosts }: SecretDestination,
  secret: PersistentVarRow,
  userContext: UserContext,
): Promise<void> {
  const refusals = refusalsOf(secret, userContext);
  await refusals.ensureLoaded();
  // It was entered before the package was here, or on another device.
  if (Object.keys(refusals()).length === 0) await allowHosts(declaredHosts, secret, userContext);
  const refusedAt = refusals()[host];
  if (refusedAt === ALLOWED) return;
  // One that lies ahead comes from a clock that was wrong, and no saving would be later.
  if (refusedAt === undefined || refusedAt > Date.now())
    await updateVariable(refusals, (known) => ({ ...known, [host]: Date.now() }));
  else if (refusedAt < (await savedAt(secret, userContext))) return;
  throw new Error(
    `Permission denied: "${secret.name}" was saved before the package asked to send it to ${host}. If you trust ${host} with it, enter it again under Variables`,
  );
}

/** When each site was first refused, or `ALLOWED`. */
function refusalsOf({ name, scope }: PersistentVarName, userContext: UserContext) {
  return persistentVar<Record<string, number>>(`secretHosts_${name}`, scope, {
    defaultValue: {},
    decision: UNASKED,
    userContext,
  });
}

/** When the user entered it, maybe on another device. */
async function savedAt(
  { persistentVarId }: PersistentVarRow,
  { userDataContext }: UserContext,
): Promise<number> {
  const { log } = await openTrackedStore(userDataContext);
  const { active } = log.liveChangesOf(PersistentVars(userDataContext).tableName, persistentVarId);
  return Math.max(...active.map(({ createdAt }) => createdAt));
}
