import { isSelfSignedUser, keySucceeds, sameUserIdentity } from '../../../sdk/data/users/signing';
import { type User, Users, writeResolvedUserKey } from '../../../sdk/data/users/users';
import { askBeside } from '../../../sdk/key-resolution/ask-beside';
import { resolveUserRowChange } from '../../../sdk/key-resolution/user-row-guard';
import { pausingEvery } from '../../../sdk/util/timers';
import { foldIfPossible } from '../../store/active-set';
import type { Change } from '../../store/change';
import type { SyncContext } from '../context';
import { CHECKS_IN_A_TURN } from './check-changes';

/**
 * A profile bears no date of its own. Whoever passes on an old one under a later date, or adds the
 * person once more by name, would keep out the key that has replaced it. So that is written again.
 */
export async function restoreOverruledProfiles(
  { dataContext }: SyncContext,
  changes: readonly Change[],
): Promise<void> {
  const users = Users(dataContext);
  const pause = pausingEvery(CHECKS_IN_A_TURN);
  for (const change of changes) {
    await pause();
    const offered = foldIfPossible([change]) as User | undefined;
    const stored = offered && (await users.get(change.recordId));
    if (!stored || stored.signature === offered.signature) continue;
    const isOverruled = sameUserIdentity(offered, stored)
      ? !stored.signature
      : keySucceeds(offered, stored.publicKey) && !keySucceeds(stored, offered.publicKey);
    if (!isOverruled || !isSelfSignedUser(offered)) continue;
    const personalContext = dataContext.userContext.userDataContext;
    const profiles = { existing: stored, incoming: offered, personalContext };
    const decision = await resolveUserRowChange({ ...profiles, putToAnchors: askBeside });
    if (decision.action !== 'apply') continue;
    await writeResolvedUserKey(dataContext, decision.row).catch(() => {});
  }
}
