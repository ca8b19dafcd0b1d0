import { findGrantedKey } from '../../../sdk/data/users/on-record';
import { isProfileOf, replacesKeyOf, sameUserIdentity } from '../../../sdk/data/users/signing';
import type { User } from '../../../sdk/data/users/users';
import { isWriteRefusal } from '../../../sdk/data/write-check';
import type { TableWriteCheck } from '../../../sdk/orm/types';
import { fold, isDominated } from '../../store/active-set';
import { type Change, compareChanges } from '../../store/change';
import type { SyncContext } from '../context';
import type { Verdict } from './check-changes';
import { isNextKeyEarly } from './next-keys';
import { withoutExcess } from './ranking';

/**
 * Judges the versions of one user's profile. It bears no date of its own, and whoever makes one up, or
 * passes on an old one, can date it later. So a version that the user's grant speaks for stands whatever
 * the dates, and of two such keys the newer, or else the one that the anchors list. Until there is a
 * grant, nobody can tell which is true, and the latest stands.
 */
export async function judgeProfile(
  context: SyncContext,
  check: TableWriteCheck,
  verdict: Verdict,
  pause: () => unknown,
): Promise<void> {
  const { dataContext } = context;
  const { arrivals, record } = verdict;
  const { recordId } = record;
  const grantedKey = await findGrantedKey(dataContext, recordId);
  let stored = record.stored as User | undefined;
  let accepted = record.active.slice(0, 1);
  const undecided: Change[] = [];
  const refused: Change[] = [];
  let early: Change | undefined;

  for (const change of verdict.waiting.toSorted(deletesLast)) {
    await pause();
    if (isDominated(change, [...accepted, ...undecided], true)) continue;
    const profile = fold([change]) as User | undefined;
    const isOutdated = accepted.some((other) => compareChanges(other, change) > 0);
    try {
      if (isOutdated && !overrules(profile, stored, grantedKey)) {
        // The profile is held back, not dropped: a later grant may show that it is the true one.
        if (profile && !isOfMember(profile, grantedKey)) refused.push(change);
      } else if (!profile && !stored) {
        undecided.push(change); // a forged delete could forestall a real profile
      } else {
        await check(stored, profile, { dataContext, recordId });
        const isHeld = record.held.includes(change);
        const cameAt = isHeld ? context.store.log.signedRowCameAt(change.changeId) : undefined;
        const isEarly =
          stored && profile && (await isNextKeyEarly(context, { stored, next: profile, cameAt }));
        if (!isEarly) {
          accepted = [change];
          stored = profile;
        } else if (profile?.signature) early ??= change;
        else undecided.push(change);
      }
    } catch (error) {
      (isWriteRefusal(error) ? refused : undecided).push(change);
      verdict.refusal = error;
    }
  }

  if (accepted[0] !== record.active[0]) {
    verdict.accepted = accepted;
    verdict.checkedRow = stored;
  }
  // Another device offers one profile of each user. One that was held before joins the former versions,
  // among which a new grant finds it.
  const held = early ?? refused.find((change) => arrivals.includes(change)) ?? refused[0];
  verdict.waiting = withoutExcess(undecided.toReversed(), verdict);
  if (held) verdict.waiting.push(held);
  if (early) verdict.heldFromAnybody = [early];
}

/** Sorts the latest profile first, so that those which it replaces need no check, and deletes last. */
function deletesLast(a: Change, b: Change): number {
  return Number(a.op === 'delete') - Number(b.op === 'delete') || compareChanges(b, a);
}

/** Whether a profile counts for more than the one on record, though it is dated earlier. */
function overrules(profile?: User, stored?: User, grantedKey?: string): boolean {
  if (!profile) return false;
  if (stored && sameUserIdentity(profile, stored)) return !stored.signature;
  if (!isOfMember(profile, grantedKey)) return false;
  return !stored || !isOfMember(stored, grantedKey) || !replacesKeyOf(stored, profile);
}

function isOfMember(profile: User, grantedKey?: string): boolean {
  return !!grantedKey && isProfileOf(grantedKey, profile);
}
