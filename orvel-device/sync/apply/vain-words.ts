import { signedByKey } from '../../../sdk/crypto/signatures';
import type { GroupAuthority } from '../../../sdk/data/authority/authority';
import {
  countedVersions,
  leadersOf,
  type Roles,
} from '../../../sdk/data/authority/counted-memberships';
import { type GroupMembersTable, membershipOf } from '../../../sdk/data/groups/members';
import { isOver, isRemoval } from '../../../sdk/data/groups/membership';
import { isSignedAfterGranter, isSignedByProgramFor } from '../../../sdk/data/signing/signed-after';
import { type GroupMemberRole, mayGrant } from '../../../sdk/system/levels';
import { idTime } from '../../../sdk/util/ids';
import { compareVersions } from '../../store/active-set';
import type { SyncContext } from '../context';
import type { MembershipVersions, SignedVersion } from './membership-versions';
import { historyAmong, membershipAmong } from './memberships';

// Somebody may go on deciding about members without having heard that they are no Admin any more. That comes to nothing,
// but for two accidents, after which it is taken back here:
//
// - They are made an Admin again, and what they had said meanwhile counts.
// - They leave, or somebody's role has to be signed again, and this device does so on their word, which has not heard
//   of it either.

/** What stands in vain if none of the words on which it rests was rightful. It may be such a word itself. */
interface Doubtful {
  readonly version: SignedVersion;
  readonly words: readonly SignedVersion[];
}

interface Group {
  readonly context: SyncContext;
  readonly authority: GroupAuthority;
  readonly known: MembershipVersions;
  readonly members: GroupMembersTable;
  readonly ownRole: GroupMemberRole;
}

export async function takeBackVainWords(group: Group): Promise<void> {
  const { context, known, members, ownRole } = group;
  const doubtful = [...known.byUserId.keys()].flatMap((userId) => doubtfulOf(userId, group) ?? []);
  if (doubtful.length === 0) return;
  const past = new Past(group, doubtful);
  for (const { version, words } of doubtful) {
    const before = past.roleWithout(words, version.userId);
    if (!before || isOver(before) || before.role > ownRole || before.role === version.role)
      continue;
    const time = version.isWrittenHere ? idTime(version.changeId) : version.signedAt;
    if (!words.every((word) => past.hadNoRightTo(word, before.role, time))) continue;
    await context.exclusively(async () => {
      const member = await membershipOf(context.dataContext, version.userId);
      const isStanding =
        member?.signedAt === version.signedAt && signedByKey(member) === version.signingKey;
      if (!isStanding) return;
      await members.restore(member, { role: before.role, publicKey: before.grantedKey });
    });
  }
}

/** Of what stands of a member, at most one version can be. */
function doubtfulOf(userId: string, group: Group): Doubtful | undefined {
  const { context, known } = group;
  const { log } = context.store;
  const said = known.historyOf(userId);
  if (said.length < 2) return undefined;
  const history = said.toSorted(compareVersions);
  for (const version of known.byUserId.get(userId) ?? []) {
    if (isRemoval(version) && isByReturned(version, known)) return { version, words: [version] };
    if (!version.isWrittenHere) continue;
    // Anybody who was an Admin can add a word later, and date it so that our own decision would seem to rest on it.
    const isHeardBefore = (word: SignedVersion) =>
      log.appliedAtOf(word.changeId) < log.appliedAtOf(version.changeId);
    const at = history.findIndex((word) => restsOn(version, word, known) && isHeardBefore(word));
    const word = history[at];
    if (!word) continue;
    // Where it follows a role that somebody was given who had been removed, it was the removal that was signed again.
    const since = history.findLastIndex((earlier, place) => place < at && !isOver(earlier)) + 1;
    const removals = isOver(word) ? [] : history.slice(since, at).filter(isHeardBefore);
    return { version, words: removals.length > 0 ? removals : [word] };
  }
  return undefined;
}

/** Whether they were an Admin, and had a time at which they were out, or had a lower role. */
function isByReturned({ signingKey }: SignedVersion, known: MembershipVersions): boolean {
  const signerIds = [...(known.userIdsByKey.get(signingKey) ?? [])];
  return signerIds.some((id) => known.userIdsOfAdmins.has(id) && known.userIdsOfReturned.has(id));
}

/** Whether the program has signed the later version by itself on the word of somebody else. */
function restsOn(later: SignedVersion, word: SignedVersion, known: MembershipVersions): boolean {
  if (word.signingKey === later.signingKey) return false;
  if (isSignedByProgramFor(word, later)) return true;
  const signerIds = [...(known.userIdsByKey.get(word.signingKey) ?? [])];
  const isAfterSigner = (userId: string) =>
    known.historyOf(userId).some((grant) => isSignedAfterGranter(grant, later));
  return later.role === word.role && signerIds.some(isAfterSigner);
}

/** What everybody has said, but for the doubtful versions: among those whom they removed may be who had removed the signer. */
class Past {
  readonly #authority: GroupAuthority;
  readonly #known: MembershipVersions;
  readonly #signedHere: ReadonlySet<SignedVersion>;
  readonly #leaders: Roles;

  constructor({ authority, known }: Group, doubtful: readonly Doubtful[]) {
    this.#authority = authority;
    this.#known = known;
    const signedHere = doubtful.filter(({ version, words }) => !words.includes(version));
    this.#signedHere = new Set(signedHere.map(({ version }) => version));
    const admins = [...known.userIdsOfFormerAdmins].map((userId) =>
      membershipAmong(this.#saidOf(userId), authority),
    );
    this.#leaders = leadersOf(authority.founderKey, admins);
  }

  /** What the member would have without those words, and what any device has signed on them. */
  roleWithout(words: readonly SignedVersion[], userId: string): SignedVersion | undefined {
    const isBeside = (said: SignedVersion) =>
      !words.some((word) => said.changeId === word.changeId || this.#heeds(said, word));
    return this.#countedOf(userId).findLast(isBeside);
  }

  /** Whether its signer had been removed or lowered by then, by somebody who had yet to hear that word. */
  hadNoRightTo(word: SignedVersion, role: GroupMemberRole, time: number): boolean {
    const { signingKey, userId } = word;
    const heeding = (this.#known.byUserId.get(userId) ?? [])
      .filter((said) => this.#heeds(said, word))
      .map((said) => said.signingKey);
    return [...(this.#known.userIdsByKey.get(signingKey) ?? [])].some((signerId) => {
      const latest = this.#countedOf(signerId).findLast((said) => {
        if (said.signingKey === signingKey) return said.signedAt < word.signedAt;
        return said.signedAt < time && !(isOver(said) && heeding.includes(said.signingKey));
      });
      const isTheirs = [latest?.key, latest?.grantedKey].includes(signingKey);
      return latest && isTheirs && (isOver(latest) || !mayGrant(latest.role, role));
    });
  }

  #heeds(said: SignedVersion, word: SignedVersion): boolean {
    return said.role === word.role && restsOn(said, word, this.#known);
  }

  #saidOf(userId: string): SignedVersion[] {
    return this.#known.historyOf(userId).filter((version) => !this.#signedHere.has(version));
  }

  #countedOf(userId: string) {
    return countedVersions(historyAmong(this.#saidOf(userId), this.#authority), this.#leaders);
  }
}
