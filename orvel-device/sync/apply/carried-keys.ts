import {
  countedVersions,
  type MembershipVersion,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import { possibleLeadersOf } from '../../../sdk/data/authority/leaders';
import { MemberKeys, type SaidOfMember } from '../../../sdk/data/groups/member-keys';
import { groupMembersTableName } from '../../../sdk/data/groups/members';
import { isOver } from '../../../sdk/data/groups/membership';
import { isSignedByProgramAfter, isTimeOfChangeTo } from '../../../sdk/data/signing/signed-after';
import { UNASKED } from '../../../sdk/orm/unasked';
import { pausingEvery } from '../../../sdk/util/timers';
import { HELD } from '../../store/change-log';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import type { SignedVersion } from './membership-versions';
import { appointmentsIn, historyAmong, membershipAmong } from './memberships';
import { type Renewer, renewerOf, SIGNED_IN_A_TURN, signEach } from './renewer';

/** Members with one key, as nearly all have, need no look at their history. */
const USERS_WITH_OTHER_KEYS = `SELECT value ->> '$.userId' AS userId FROM ChangeTrackingV2
  WHERE tableName = '${groupMembersTableName}' AND path = '/' AND coalesce(supersededAt, 0) <> ${HELD}
    AND json_valid(value)
  GROUP BY value ->> '$.userId' HAVING count(DISTINCT value ->> '$.publicKey') > 1`;

/** The anchors of some may have been silent, and a device that had heard less may have given the other key again. */
const LOOKED_EVERY_MS = 86_400_000;

interface Look {
  readonly leaders: Roles;
  readonly at: number;
}

interface KeyRenewer extends Renewer {
  readonly keys: MemberKeys;
  readonly laterLeaders: ReadonlySet<string>;
  /** Whoever comes to be an Admin has that role dated like a change to the latest of them. */
  readonly appointments: readonly MembershipVersion[];
}

/** The key that a member has, and that the user has named only because it stood there. */
interface CarriedKey {
  readonly present: SignedVersion & MembershipVersion;
  readonly said: SaidOfMember;
}

const latestLooks = new WeakMap<TrackedStore, Look>();

/**
 * Whoever gives a member another role signs for their key too, and decides nothing about that. An Admin who has lost that
 * role since may have put one of their own in its place, and would read on under that name. Only devices that were there
 * can tell, as nobody passes on what its signer has replaced. So this one signs the user's word again, with the key from
 * before, once it hears that whoever had named the other one leads no more.
 */
export async function takeBackCarriedKeys(context: SyncContext): Promise<void> {
  const { store } = context;
  const renewer = await renewerOf(context);
  const { leaders } = renewer;
  const latest = latestLooks.get(store);
  const isDone =
    latest !== undefined &&
    Math.abs(store.now() - latest.at) < LOOKED_EVERY_MS &&
    [...latest.leaders.keys()].every((key) => leaders.has(key));
  if (!isDone) await takeBack(renewer);
  latestLooks.set(store, { leaders, at: isDone ? latest.at : store.now() });
}

async function takeBack(renewer: Renewer): Promise<void> {
  const { authority, context, known, members, ownRole } = renewer;
  const users = await context.store.db.all<{ userId: string }>(USERS_WITH_OTHER_KEYS);
  if (users.length === 0) return;
  const keys = new MemberKeys(context.dataContext, authority);
  const laterLeaders = keys.ofLeaders(renewer.leaders);
  const histories = [...known.userIdsEverAdmin].map((userId) =>
    historyAmong(known.historyOf(userId), authority),
  );
  const everyLeader = possibleLeadersOf(authority.founderKey, histories).keys();
  const leaders = new Set([...laterLeaders, ...everyLeader]);
  const appointments = await appointmentsIn(context);

  const carried: CarriedKey[] = [];
  const pause = pausingEvery(SIGNED_IN_A_TURN);
  for (const { userId } of users) {
    await pause();
    const found = await findCarriedKey(userId, { ...renewer, appointments, keys, laterLeaders });
    if (found) carried.push(found);
  }
  // All at once: the anchors of some may take long to fail.
  const changed = await Promise.all(
    carried.map(async ({ present, said }) => {
      const publicKey = await keys.keyOf(said, { leaders, laterLeaders });
      const first = await said.first();
      const placeOf = (key: string | undefined) => first.findIndex((word) => word.key === key);
      // Only back, or two devices that have seen different parts of it would go on correcting each other.
      const isEarlier = placeOf(publicKey) < placeOf(present.key);
      return publicKey && isEarlier ? [{ ...present, publicKey }] : [];
    }),
  );
  await signEach(renewer, changed.flat(), async (member, { publicKey, signedAt }) => {
    if (member.signedAt !== signedAt || member.role > ownRole) return;
    await members.signAndSave({ ...member, publicKey }, { ...UNASKED, isSettled: true });
  });
}

/** Nothing where somebody who still leads has decided on the key that the member has. */
async function findCarriedKey(
  userId: string,
  { appointments, authority, context, keys, known, laterLeaders, leaders }: KeyRenewer,
): Promise<CarriedKey | undefined> {
  const ownId = context.dataContext.userContext.userId;
  const versions = known.byUserId.get(userId) ?? [];
  const latest = membershipAmong(versions, authority);
  const counted = countedVersions(latest, leaders);
  const present = counted.at(-1);
  if (!present || isOver(present) || userId === ownId) return undefined;
  const first = await keys.firstSaidOf(
    versions.map(({ grantedKey, recordId }) => ({
      groupMemberId: recordId,
      publicKey: grantedKey,
    })),
  );
  const words: MembershipVersion[] = [...first, ...latest];
  const grants = words.filter(
    ({ key, signingKey }) => key === present.key && laterLeaders.has(signingKey),
  );
  const ownKey = authority.keys.get(ownId);
  const isDecision = (word: MembershipVersion) =>
    word.signingKey !== ownKey &&
    ![...words, ...appointments].some((other) => isChangeTo(other, word));
  const isCarriedOn = grants.some(({ signingKey }) => signingKey === ownKey);
  if (!isCarriedOn || grants.some(isDecision)) return undefined;
  const said = { userId, latest, counted, countedLater: counted, first: async () => first };
  return { present, said };
}

/** Also what a program has signed because of it. Whoever lets somebody in decides on the key, and dates that otherwise. */
function isChangeTo(earlier: MembershipVersion, later: MembershipVersion): boolean {
  return (
    isSignedByProgramAfter(earlier, later) || isTimeOfChangeTo(earlier.signedAt, later.signedAt)
  );
}
