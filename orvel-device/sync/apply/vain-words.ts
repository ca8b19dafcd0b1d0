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
import { idTime, newid } from '../../../sdk/util/ids';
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
    wordKey: z.string(),
    wordSignedAt: z.number(),
  }),
});

/** What this device has signed by itself, and the word on which it did so. */
interface Renewal {
  readonly signed: SignedVersion;
  readonly writtenAt: number;
  readonly word: SignedVersion;
}

export interface Group {
  readonly context: SyncContext;
  readonly authority: GroupAuthority;
  readonly leaders: Roles;
  readonly known: MembershipVersions;
  readonly members: GroupMembersTable;
  readonly ownRole: GroupMemberRole;
}

export async function noteSignedFor(
  { context }: Pick<Group, 'context'>,
  { signedAt = 0, userId }: GroupMember,
  word: Pick<SignedVersion, 'signedAt' | 'signingKey'>,
): Promise<void> {
  await SignedForOthers(context.dataContext).save({
    signedForOtherId: newid(),
    userId,
    signedAt,
    writtenAt: context.store.now(),
    wordKey: word.signingKey,
    wordSignedAt: word.signedAt,
  });
}

/** Somebody whom it concerns may have removed the signer before, which is heard only now. */
export async function takeBackRenewals(group: Group): Promise<void> {
  const { context, members, ownRole } = group;
  const renewals = await renewalsIn(group);
  if (renewals.length === 0) return;
  const past = new Past(group, renewals);
  for (const { signed, word, writtenAt } of renewals) {
    const before = past.versionBeside(word);
    if (!before || isOver(before) || before.role > ownRole || before.role === signed.role) continue;
    if (!past.wasRemovedBefore(word.signingKey, before.role, writtenAt)) continue;
    await context.exclusively(async () => {
      const member = await membershipOf(context.dataContext, signed.userId);
      const isStanding =
        member?.signedAt === signed.signedAt && signedByKey(member) === signed.signingKey;
      if (!isStanding) return;
      await members.restore(member, { role: before.role, publicKey: before.grantedKey });
    });
  }
}

async function renewalsIn({ context, known }: Group): Promise<Renewal[]> {
  const rows = await SignedForOthers(context.dataContext).list();
  return rows.flatMap(({ signedAt, userId, wordKey, wordSignedAt, writtenAt }) => {
    const history = known.historyOf(userId);
    const signed = history.find((one) => one.isWrittenHere && one.signedAt === signedAt);
    const word = history.find((one) => one.signingKey === wordKey && one.signedAt === wordSignedAt);
    return signed && word ? { signed, word, writtenAt } : [];
  });
}

/**
 * Whoever makes somebody an Admin again signs first for the members whom their earlier words would change: see
 * `settleApprovals`. This does so for whomever they had removed while they were out, of which nobody had heard by then.
 */
export async function keepRemovedByAbsent(group: Group): Promise<void> {
  const { authority, context, known, leaders, members, ownRole } = group;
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

/** What everybody has said, but for what this device has signed by itself, and others' devices too. */
class Past {
  readonly #group: Group;
  readonly #renewalsByUserId: ReadonlyMap<string, readonly Renewal[]>;
  /** Of those who have left. */
  readonly #farewells: readonly Renewal[];
  readonly #leaders: Roles;

  constructor(group: Group, renewals: readonly Renewal[]) {
    const { authority, known } = group;
    this.#group = group;
    this.#renewalsByUserId = groupBy(renewals, ({ signed }) => signed.userId);
    this.#farewells = renewals.filter(({ signed, word }) => signed.grantedKey === word.signingKey);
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

  /** Or lowered. */
  wasRemovedBefore(signingKey: string, role: GroupMemberRole, time: number): boolean {
    return [...(this.#group.known.userIdsByKey.get(signingKey) ?? [])].some((userId) => {
      const latest = this.#countedOf(userId).findLast(
        (said) => said.signingKey !== signingKey && decidedAt(said) < time,
      );
      const isTheirs = [latest?.key, latest?.grantedKey].includes(signingKey);
      return latest && isTheirs && (isOver(latest) || !mayGrant(latest.role, role));
    });
  }

  #saidOf(userId: string): SignedVersion[] {
    return this.#group.known.historyOf(userId).filter((said) => !this.#isRenewal(said));
  }

  /** All devices date it alike. Others' count as such only if they have signed for the leaving too, or a word could be made up to which somebody's decision would seem to belong. */
  #isRenewal(said: SignedVersion): boolean {
    const renewals = this.#renewalsByUserId.get(said.userId) ?? [];
    return renewals.some(({ signed, word }) => {
      if (said.signedAt !== signed.signedAt) return false;
      return (
        said.signingKey === signed.signingKey || this.#hasEnded(word.signingKey, said.signingKey)
      );
    });
  }

  #hasEnded(leaverKey: string, signingKey: string): boolean {
    const farewell = this.#farewells.find(({ word }) => word.signingKey === leaverKey);
    const said = farewell && this.#group.known.historyOf(farewell.signed.userId);
    return !!said?.some(
      (one) => one.signingKey === signingKey && one.signedAt === farewell?.signed.signedAt,
    );
  }

  #countedOf(userId: string) {
    return countedVersions(
      historyAmong(this.#saidOf(userId), this.#group.authority),
      this.#leaders,
    );
  }
}

/** A new role is dated soon after the one that it changes. */
function decidedAt(version: SignedVersion): number {
  return isOver(version) ? version.signedAt : Math.max(version.signedAt, idTime(version.changeId));
}
