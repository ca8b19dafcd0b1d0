import type { UserContext } from '../context/user-context';
import { type PersistentVar, userVar } from '../data/settings/persistent-var';

export const INVITE_EPOCH_VAR_NAME = 'inviteEpoch';

/** Tokens carry the epoch in which they were made, and count only while it lasts. */
export async function inviteEpochVar(userContext: UserContext): Promise<PersistentVar<number>> {
  const variable = userVar(INVITE_EPOCH_VAR_NAME, { defaultValue: 0, userContext });
  // The default in place of an unread epoch would make revoked tokens count again.
  await variable.ensureLoaded();
  return variable;
}

export async function currentInviteEpoch(userContext: UserContext): Promise<number> {
  return (await inviteEpochVar(userContext))() ?? 0;
}

/** Revokes every token issued so far. Answers the new epoch once it is stored. */
export async function bumpInviteEpoch(userContext: UserContext): Promise<number> {
  const variable = await inviteEpochVar(userContext);
  const epoch = (variable() ?? 0) + 1;
  variable(epoch);
  await variable.loadingPromise;
  return epoch;
}
