import { signedByKey } from '../../../sdk/crypto/signatures';
import {
  countedVersions,
  type MembershipVersion,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import { afterGranter, settleOthers } from '../../../sdk/data/groups/approvals';
import { type GroupMember, membershipOf } from '../../../sdk/data/groups/members';
import { isBackUnheard, isOver, isRemoval } from '../../../sdk/data/groups/membership';
import { endUpdatesBy } from '../../../sdk/data/packages/end-updates';
import { timeOfTakingBack, timeSaid } from '../../../sdk/data/signing/signed-after';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { type Judges, judgesOf, latestReading } from './heard-since';
import { MembershipVersions, type SignedVersion } from './membership-versions';
import {
  appointmentsIn,
  type GroupStore,
  historyAmong,
  Memberships,
  membershipAmong,
} from './memberships';
import { type Renewer, renewerOf, signEach } from './renewer';

// Two kinds of removals would not hold by themselves:
//
// - Somebody who had not heard of it has made the member an Admin. Such a role is dated after that of the other Admins,
//   and so perhaps after the removal.
// - Its signer has left. Their word outlives the farewell, so that whomever they had removed stays out. But they could
//   go on removing others with it, so it has to end.
//
// Each Admin's device signs these again. That follows what it ends, so all say the same.

/** Whoever was removed and says nothing in all that time takes it as it is. */
const LONGEST_ANSWER_MS = 30 * 86_400_000;

/** Some removals come of age without any change. */
const LOOKED_EVERY_MS = 86_400_000;

interface Look {
  /** The same for as long as no membership is written. */
  readonly leaders: Roles;
  readonly at: number;
}

const latestLooks = new WeakMap<TrackedStore, Look>();

/** Call it whenever something may have come. What has to wait for other Admins' devices is done by a later call. */
export async function renewRemovals(context: SyncContext): Promise<void> {
  const { store } = context;
  const { leaders, ownRole } = await renewerOf(context);
  if (ownRole < GroupMemberRole.Admin) return;
  const latest = latestLooks.get(store);
  const isDone = latest?.leaders === leaders && Math.abs(store.now() - latest.at) < LOOKED_EVERY_MS;
  if (isDone) return;
  let isWhole = true;
  for (const renew of [confirmRemovals, removeReturned, endWordsOfLeavers]) {
    // What the last one has signed may have changed who leads.
    if (!(await renew(await renewerOf(context)))) isWhole = false;
  }
  if (isWhole) latestLooks.set(store, { leaders, at: store.now() });
  else context.rules.reachAdmins?.(context.dataContext.dataContextId);
}

/** Answers whether that is all, and nothing has to wait. */
async function removeReturned(renewer: Renewer): Promise<boolean> {
  const { context, members, ownRole } = renewer;
  const removals = await findUndoneRemovals(context);
  if (removals.length === 0) return true;
  const judges = await judgesOf(context, removals);
  const ready = removals.filter((removal) => judges.isOneHeardSince(removal));
  const areSigned = await signEach(renewer, ready, async (member) => {
    const isToSign = ownRole >= member.role && !isRemoval(member) && !isAnswered(member, renewer);
    if (isToSign) await members.renewRemoval(member);
  });
  return areSigned && ready.length === removals.length;
}

/** Those of the members who are back only because somebody who had not heard of it has made them an Admin. */
export async function findUndoneRemovals(group: GroupStore): Promise<SignedVersion[]> {
  const known = await MembershipVersions.of(group.store);
  if (known.userIdsOfReturned.size === 0) return [];
  const { authority, leaders } = await Memberships.of(group, []);
  const appointments = await appointmentsIn(group);
  return [...known.userIdsOfReturned].flatMap((userId) => {
    const history = historyAmong(known.historyOf(userId), authority);
    const counted = countedVersions(history, leaders);
    const present = counted.at(-1)?.role ?? GroupMemberRole.None;
    // An Admin could date the removal of an Owner from before they were one, and have us sign it.
    const byEquals = counted.filter(({ signingKey }) => (leaders.get(signingKey) ?? 0) >= present);
    const ofOthers = appointments.filter((other) => other.userId !== userId);
    const adminsSince = ofOthers.map(timeSaid);
    return isBackUnheard(byEquals, adminsSince) ? (byEquals.findLast(isOver) ?? []) : [];
  });
}

/**
 * Of Admins who remove each other, the one who has led for longest stays. So whomever only later ones have removed could
 * answer that at any time, and be back. After a month without an answer, whoever has a higher role signs too.
 */
async function confirmRemovals(renewer: Renewer): Promise<boolean> {
  const { context, known, members } = renewer;
  const { log } = context.store;
  const latestAt = latestReading(context.store) - LONGEST_ANSWER_MS;
  const removals = [...known.userIdsOfAdmins].flatMap(
    (userId) => findRemovalByEquals(countedWordsOn(userId, renewer), renewer) ?? [],
  );
  const unanswered = removals.filter(({ changeId }) => log.signedRowCameAt(changeId) < latestAt);
  return signEach(renewer, unanswered, async (member, removal) => {
    if (isOver(member) && !isAnswered(removal, renewer)) await members.renewRemoval(member);
  });
}

/**
 * Whether the user has said more of that member since. If the earlier word stands all the same, theirs counts for nothing,
 * and nor would the next: it may rest on the very word that it ends. The program would sign for ever.
 */
function isAnswered(
  { userId, signedAt = 0 }: Pick<GroupMember, 'userId' | 'signedAt'>,
  { authority, context, known }: Renewer,
): boolean {
  const ownKey = authority.keys.get(context.dataContext.userContext.userId);
  const said = known.byUserId.get(userId) ?? [];
  return said.some((word) => word.signingKey === ownKey && word.signedAt > signedAt);
}

/** The first removal of an Admin whom nobody with a higher role has removed. */
function findRemovalByEquals(
  counted: readonly (SignedVersion & MembershipVersion)[],
  { leaders, ownRole }: Renewer,
): SignedVersion | undefined {
  const grantAt = counted.findLastIndex((version) => !isOver(version));
  const grant = counted[grantAt];
  if (!grant || grant.role < GroupMemberRole.Admin || grant.role >= ownRole) return undefined;
  const isByOther = (version: SignedVersion) =>
    isRemoval(version) && version.signingKey !== grant.key;
  const removals = counted.slice(grantAt + 1).filter(isByOther);
  const isByHigher = ({ signingKey }: SignedVersion) =>
    (leaders.get(signingKey) ?? GroupMemberRole.None) > grant.role;
  return removals.some(isByHigher) ? undefined : removals[0];
}

/** Answers whether that is all, and nothing has to wait. */
async function endWordsOfLeavers(renewer: Renewer): Promise<boolean> {
  const { context, leaders, ownRole } = renewer;
  const farewells = findFarewells(renewer).filter(
    ({ signingKey }) => ownRole >= (leaders.get(signingKey) ?? GroupMemberRole.None),
  );
  if (farewells.length === 0) return true;
  const judges = await judgesOf(context, farewells);
  let isWhole = true;
  const areSigned = await signEach(renewer, farewells, async (leaver, farewell) => {
    const isBack = !isOver(leaver) && timeSaid(leaver) > farewell.signedAt;
    if (!isBack && !(await endWordOf(leaver, farewell, renewer, judges))) {
      isWhole = false;
    }
  });
  return areSigned && isWhole;
}

/**
 * Of whoever has given up their role by their own word, which still counts, or could again: see `confirmRemovals`. They
 * could say farewell again and again, and so go on deciding for ever, so it answers the first.
 */
function findFarewells(renewer: Renewer): SignedVersion[] {
  const { authority, context, known, leaders } = renewer;
  const { log } = context.store;
  return [...known.userIdsEverAdmin].flatMap((userId) => {
    const versions = membershipAmong(known.byUserId.get(userId) ?? [], authority);
    const farewell = versions.findLast(({ key, signingKey }) => key === signingKey);
    if (!farewell || !isOver(farewell)) return [];
    const counted = countedVersions(versions, leaders);
    const latest = counted.at(-1);
    const since = timeSaid(counted.findLast((version) => !isOver(version)) ?? {});
    if (farewell.signedAt <= since || isAnswered(farewell, renewer)) return [];
    // Whoever has made them a Reader or Writer had not heard of it.
    const isKept = latest?.key === farewell.signingKey && !isOver(latest);
    if (!isKept) {
      if (authority.keys.get(userId) === farewell.signingKey) return [];
      if (latest !== farewell && !findRemovalByEquals(counted, renewer)) return [];
    }
    const isFarewell = (said: SignedVersion) =>
      said.signingKey === farewell.signingKey && isOver(said) && said.signedAt > since;
    const farewells = known.historyOf(userId).filter(isFarewell);
    const arrivals = farewells.map(({ changeId }) => log.signedRowCameAt(changeId));
    return farewells[arrivals.indexOf(Math.min(...arrivals))] ?? farewell;
  });
}

/**
 * Signs for whomever the leaver had removed or given another role, and then for the leaving. Answers whether that is all.
 *
 * The leaver may have been removed before. So each word of theirs waits until everybody was heard who may know that they
 * had no right to it, and what goes with them until the same is certain of the farewell. See `withoutRolesBy` for what
 * counts till then. What comes after the farewell falls with it.
 */
async function endWordOf(
  leaver: GroupMember,
  farewell: SignedVersion,
  renewer: Renewer,
  judges: Judges,
): Promise<boolean> {
  const { authority, context, known, leaders, members } = renewer;
  const { signingKey: key } = farewell;
  const { Admin, None } = GroupMemberRole;
  const grant = countedWordsOn(leaver.userId, renewer).findLast((version) => !isOver(version));
  const isLeading = (leaders.get(key) ?? None) >= Admin;
  const isWhole = !isLeading || judges.areAllHeardSince(farewell);
  const cameAt = ({ changeId }: SignedVersion) => context.store.log.signedRowCameAt(changeId);
  // The leaver's clock may have been ahead until then.
  const isTooLate = (word: SignedVersion) =>
    word.signedAt > farewell.signedAt && cameAt(word) >= cameAt(farewell);
  const words = wordsBy(key, known);
  const idsInVain = new Set(words.filter(isTooLate).map(({ userId }) => userId));
  for (const word of words) {
    const { changeId, role, userId } = word;
    if (userId === leaver.userId || idsInVain.has(userId)) continue;
    const row = await membershipOf(context.dataContext, userId);
    if (!row || countedWordsOn(userId, renewer).at(-1)?.changeId !== changeId) continue;
    if (isOver(word) || isOver(row) || signedByKey(row) === key) continue;
    if (isAnswered(word, renewer)) continue;
    if (!isWhole && !judges.areAllHeardSince(word)) continue;
    const kept = { ...row, role };
    // Nobody signs for themselves, or for whoever has let them in. These have their role by others.
    if (await members.endsOwnRole(kept)) continue;
    const writtenAt = timeOfTakingBack(word);
    await members.signAndSave(kept, { writtenAt, ...afterGranter(kept, grant) });
  }
  if (!isWhole) return false;
  const removal = { ...leaver, role: None, deleted: true };
  const { formerLeaders } = await settleOthers(context.dataContext, removal, {
    remove: (row) => members.renewRemoval(row),
    isInVain: (row) => signedByKey(row) === key && idsInVain.has(row.userId),
  });
  const guestIds = formerLeaders.flatMap(
    (former) => authority.signersByKey.get(former)?.signer ?? [],
  );
  await endUpdatesBy(context.dataContext, [leaver.userId, ...guestIds]);
  await members.renewRemoval(leaver);
  return true;
}

/** What counts of all that was said of somebody, earliest first. */
function countedWordsOn(userId: string, { authority, known, leaders }: Renewer) {
  return countedVersions(membershipAmong(known.byUserId.get(userId) ?? [], authority), leaders);
}

/** The last that the owner of that key has said of each member. */
function wordsBy(key: string | undefined, { byUserId }: MembershipVersions): SignedVersion[] {
  return [...byUserId.values()].flatMap(
    (versions) => versions.findLast(({ signingKey }) => signingKey === key) ?? [],
  );
}
