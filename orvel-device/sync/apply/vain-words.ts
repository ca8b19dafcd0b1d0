import { z } from 'zod';
import { signedByKey } from '../../../sdk/crypto/signatures';
import type { GroupAuthority } from '../../../sdk/data/authority/authority';
import {
  countedVersions,
  leadersOf,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import {
  type GroupMember,
  type GroupMembersTable,
  membershipOf,
} from '../../../sdk/data/groups/members';
import { isOver, isRemoval } from '../../../sdk/data/groups/membership';
import { isSignedByProgramAfter, timeOfTakingBack } from '../../../sdk/data/signing/signed-after';
import { defineSystemTable } from '../../../sdk/data/system-table';
import { zodPeerId } from '../../../sdk/orm/schema/field-schemas';
import { GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { groupBy } from '../../../sdk/util/group-by';
import { newid } from '../../../sdk/util/ids';
import type { SyncContext } from '../context';
import type { MembershipVersions, SignedVersion } from './membership-versions';
import { historyAmong, membershipAmong } from './memberships';

// Somebody may go on deciding about members without having heard that they are no Admin any more. That comes to nothing,
// but for two accidents, after which it is taken back here:
//
// - They are made an Admin again, and what they had said meanwhile counts.
// - They leave, and the devices of Admins who had not heard of it either sign for whomever they had removed.

/** Anybody who was an Admin can date a word so that a decision of the user would seem to follow it, so it is written down. */
const SignedForOthers = defineSystemTable({
  name: 'SignedForOthers',
  description: 'The roles that this device has signed by itself on the word of another member',
  primaryKeyName: 'signedForOtherId',
  localOnly: true,
  schema: z.object({
    signedForOtherId: zodPeerId,
    userId: zodPeerId,
    signedAt: z.number(),
    writtenAt: z.number(),
    signerId: zodPeerId.describe('Who had said it'),
    signerKey: z.string(),
    saidAt: z.number(),
  }),
});

/** What this device has signed by itself, and the word on which it did so. */
interface Renewal {
  readonly signed: SignedVersion;
  readonly writtenAt: number;
  readonly word: SignedVersion;
  readonly signerId: string;
}

/** An Admin's device, and what it goes by. */
export interface Renewer {
  readonly context: SyncContext;
  readonly authority: GroupAuthority;
  readonly leaders: Roles;
  readonly known: MembershipVersions;
  readonly members: GroupMembersTable;
  readonly ownRole: GroupMemberRole;
}

export async function noteRenewal(
  { context }: Renewer,
  { signedAt = 0, userId }: GroupMember,
  word: Pick<SignedVersion, 'signedAt' | 'signingKey'>,
  signerId: string,
): Promise<void> {
  await SignedForOthers(context.dataContext).save({
    signedForOtherId: newid(),
    userId,
    signedAt,
    writtenAt: context.store.now(),
    signerId,
    signerKey: word.signingKey,
    saidAt: word.signedAt,
  });
}

/** The signer of the word may have been removed before, of which this device hears only now. */
export async function takeBackRenewals(renewer: Renewer): Promise<void> {
  const renewals = await renewalsIn(renewer);
  const bySignerId = groupBy(renewals, ({ signerId }) => signerId);
  for (const [signerId, own] of bySignerId) {
    const onOthers = own.filter(({ word }) => word.userId !== signerId); // anybody may leave
    if (onOthers.length === 0) continue;
    const past = new Past(renewer, renewals, Math.max(...own.map(({ writtenAt }) => writtenAt)));
    for (const renewal of onOthers) await takeBackIfVain(renewal, past, renewer);
  }
}

async function takeBackIfVain(
  renewal: Renewal,
  past: Past,
  { context, members, ownRole }: Renewer,
): Promise<void> {
  const { signed, word } = renewal;
  const before = past.versionBeside(word);
  if (!before || isOver(before) || before.role > ownRole || before.role === signed.role) return;
  if (past.hadRightTo(renewal, before.role)) return;
  await context.exclusively(async () => {
    const member = await membershipOf(context.dataContext, signed.userId);
    const isStanding =
      member?.signedAt === signed.signedAt && signedByKey(member) === signed.signingKey;
    if (!isStanding) return;
    await members.restore(member, { role: before.role, publicKey: before.grantedKey });
  });
}

async function renewalsIn({ context, known }: Renewer): Promise<Renewal[]> {
  const rows = await SignedForOthers(context.dataContext).list();
  return rows.flatMap(({ saidAt, signedAt, signerId, signerKey, userId, writtenAt }) => {
    const history = known.historyOf(userId);
    const signed = history.find((said) => said.isWrittenHere && said.signedAt === signedAt);
    const word = history.find((said) => said.signingKey === signerKey && said.signedAt === saidAt);
    return signed && word ? { signed, signerId, word, writtenAt } : [];
  });
}

/**
 * Whoever makes somebody an Admin again signs first for the members whom their earlier words would change: see
 * `settleApprovals`. This does so for whomever they had removed while they were out, of which nobody had heard by then.
 */
export async function keepRemovedByAbsent(renewer: Renewer): Promise<void> {
  const { authority, context, known, leaders, members, ownRole } = renewer;
  for (const adminId of known.userIdsOfAdmins) {
    if (!known.userIdsOfReturned.has(adminId)) continue;
    const own = countedVersions(historyAmong(known.historyOf(adminId), authority), leaders);
    const key = own.at(-1)?.key;
    if (!key || !own.some(isRemoval)) continue;
    const isVain = (word: SignedVersion) =>
      word.signingKey === key &&
      isRemoval(word) &&
      own.findLast(({ signedAt }) => signedAt < word.signedAt)?.role === GroupMemberRole.None;
    for (const [userId, versions] of known.byUserId) {
      const removal = versions.find(isVain);
      if (!removal || versions.some((version) => isSignedByProgramAfter(version, removal)))
        continue;
      const byOthers = versions.filter(({ signingKey }) => signingKey !== key);
      const before = countedVersions(membershipAmong(byOthers, authority), leaders).at(-1);
      if (!before || isOver(before) || before.role > ownRole) continue;
      await context.exclusively(async () => {
        const member = await membershipOf(context.dataContext, userId);
        if (!member || signedByKey(member) !== key || !isOver(member)) return;
        const { deleted: _, ...kept } = { ...member, role: before.role };
        await members.signAndSave(kept, { writtenAt: timeOfTakingBack(removal) });
      });
    }
  }
}

/** What everybody had said by some time, but for what this device has signed by itself, and others' devices too. */
class Past {
  readonly #authority: GroupAuthority;
  readonly #known: MembershipVersions;
  readonly #renewalsByUserId: ReadonlyMap<string, readonly Renewal[]>;
  readonly #time: number;
  readonly #leaders: Roles;

  constructor({ authority, known }: Renewer, renewals: readonly Renewal[], time: number) {
    this.#authority = authority;
    this.#known = known;
    this.#time = time;
    this.#renewalsByUserId = groupBy(renewals, ({ signed }) => signed.userId);
    // Among those whom they removed may be whoever had removed the signer.
    const admins = [...known.userIdsOfFormerAdmins].map((userId) =>
      membershipAmong(this.#saidOf(userId), authority),
    );
    this.#leaders = leadersOf(authority.founderKey, admins);
  }

  /** What the member would have without that word. */
  versionBeside(word: SignedVersion): SignedVersion | undefined {
    return this.#countedOf(word.userId).findLast(({ changeId }) => changeId !== word.changeId);
  }

  /** Not if somebody had removed or lowered the signer by then, who had not heard that word either. */
  hadRightTo({ signerId, word }: Renewal, role: GroupMemberRole): boolean {
    const latest = this.#countedOf(signerId).findLast(
      (said) => said.signingKey !== word.signingKey && !this.#isForLeaving(said),
    );
    if (!latest || isOver(latest)) return latest === undefined;
    // A lower role is dated soon after the one that it changes, and may come of a later decision, unless they have left.
    return mayGrant(latest.role, role) || !this.#endOf(signerId);
  }

  /** Other devices do the same, one after another. */
  #isForLeaving(said: SignedVersion): boolean {
    const isFollowed = (earlier: SignedVersion) =>
      (isOver(earlier) || earlier.signingKey === earlier.grantedKey) &&
      isSignedByProgramAfter(earlier, said);
    return isOver(said) && this.#known.historyOf(said.userId).some(isFollowed);
  }

  #saidOf(userId: string): SignedVersion[] {
    const isOfThen = (said: SignedVersion) => said.signedAt < this.#time && !this.#isRenewal(said);
    return this.#known.historyOf(userId).filter(isOfThen);
  }

  /**
   * All devices date it alike. What others have signed counts as such only if they have signed for the leaving too: anybody
   * who was an Admin can date a word so that somebody's decision would seem to follow it.
   */
  #isRenewal(said: SignedVersion): boolean {
    const renewals = this.#renewalsByUserId.get(said.userId) ?? [];
    return renewals.some(({ signed, signerId }) => {
      if (said.signedAt !== signed.signedAt) return false;
      return said.signingKey === signed.signingKey || this.#hasEnded(signerId, said.signingKey);
    });
  }

  #hasEnded(leaverId: string, signingKey: string): boolean {
    const end = this.#endOf(leaverId);
    const isSameEnd = (said: SignedVersion) =>
      said.signingKey === signingKey && said.signedAt === end?.signed.signedAt;
    return this.#known.historyOf(leaverId).some(isSameEnd);
  }

  /** What this device has signed for somebody's leaving. */
  #endOf(leaverId: string): Renewal | undefined {
    return this.#renewalsByUserId.get(leaverId)?.find(({ signerId }) => signerId === leaverId);
  }

  #countedOf(userId: string) {
    return countedVersions(historyAmong(this.#saidOf(userId), this.#authority), this.#leaders);
  }
}
