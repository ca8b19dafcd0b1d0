import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole, mayGrant } from '../../system/levels';
import { uniqueBy } from '../../util/group-by';
import { groupSigner } from '../authority/queries';
import type { GroupAuthority } from '../authority/types';
import {
  isChangeOf,
  isChangeOfTakenBack,
  isGivenBackAfter,
  isRenewalOf,
  isSignedUnaskedAfter,
  isTakenBackBy,
  isTimeOfChangeTo,
  timeSaid,
} from '../signing/signed-after';
import { keySucceeds } from '../users/signing';
import type { User } from '../users/users';
import type { GroupMember } from './members';
import { hasLeft, isAfterRemoval, isEndOfInvite, isOver, tellsOfRemoval } from './membership';
import { nameOfWord } from './signed-membership';

/** What its signer has meant by a version of a membership. Its date tells: see `signed-after`. */
type Meaning =
  /** Lets somebody in. */
  | 'grant'
  /** Changes the role of somebody who was let in, and falls with all grants that there were. */
  | 'change'
  /** Ends all grants, by whomever they were. */
  | 'removal'
  /** Ends what the signer's own invite had given. */
  | 'end'
  /** The same, and says what others had given beside it. */
  | 'stand-in';

/** A version, and who has said what with it. */
export interface Word {
  readonly version: GroupMember;
  readonly signer: string;
  readonly meaning: Meaning;
  /** The grants on which it rests: itself, if it is one. */
  readonly grants: readonly Word[];
}

/** What tells who has signed a version, and what they had seen. */
interface Background {
  readonly authority: GroupAuthority;
  /** Whose earlier keys speak for them too. */
  readonly me?: User;
  /** Whose the key was, if an Admin has replaced it. */
  readonly signerOfFormerKey?: (key: string) => string | undefined;
  /** When others were made Admins, after whom a new one is dated: see `isBackUnheard`. */
  readonly adminsSince?: readonly number[];
  /** When somebody had removed the member by words that are not here any more, earliest first. */
  readonly removals?: readonly number[];
  /** Also what nobody has the right to say any more. Others may have signed it again. */
  readonly everSaid?: readonly GroupMember[];
}

/** What everybody has said of a membership, as far as this device has heard. So it tells what each of them has given. */
export class MembershipHistory {
  /** When somebody last removed the member, or they left, or 0. */
  removedAt = 0;
  readonly #words: Word[] = [];
  readonly #ended = new Set<Word>();
  readonly #background: Background;
  readonly #everSaid: readonly GroupMember[];

  constructor(versions: readonly GroupMember[], background: Background) {
    this.#background = background;
    this.#everSaid = background.everSaid ?? versions;
    const { removals = [] } = background;
    for (const version of uniqueBy(versions, nameOf).toSorted((a, b) => timeOf(a) - timeOf(b))) {
      const removedAt = removals.findLast((time) => time < timeOf(version)) ?? 0;
      if (removedAt > this.removedAt) this.#endAll(removedAt);
      if (isAfterRemoval(version) && !this.#isExplained(version)) this.#endAll(timeOf(version) - 1);
      const word = this.#read(version);
      this.#words.push(word);
      if (word.meaning === 'removal') this.#endAll(timeOf(version), hasLeft(version));
      if (isTakenBack(word)) for (const own of this.#takenBackBy(word)) this.#ended.add(own);
    }
  }

  /** Earliest first. */
  get words(): readonly Word[] {
    return this.#words;
  }

  /** What the version says, if its signer had the right to it. */
  wordOf(version: GroupMember): Word | undefined {
    return this.#words.find((word) => nameOf(word.version) === nameOf(version));
  }

  /** Whether no end and no removal has followed the grant, as far as this device has heard. */
  isInForce(grant: Word): boolean {
    return !this.#ended.has(grant);
  }

  /** Whether its signer has changed the very grant that they had taken back on another device, and not what that left. */
  isOfTakenBack({ signer, version }: Word): boolean {
    const ends = this.#words.filter((word) => word.signer === signer && isTakenBack(word));
    const isOfLeft = ends.some((end) => isChangeOf(end.version, version));
    return !isOfLeft && ends.some((end) => isChangeOfTakenBack(end.version, version));
  }

  /**
   * The latest role that the member was given with the right to it, while a grant is in force of anybody but `besides`.
   * That may be a change by this user, unless it is their latest word or has followed an invite that came to nothing.
   */
  givenBeside(besides?: string): Word | undefined {
    const isOfOthers = (grant: Word) => grant.signer !== besides && this.isInForce(grant);
    const latest = this.#words.findLast(({ signer }) => signer === besides);
    const isBeside = (word: Word) =>
      word.signer !== besides ||
      (word !== latest && word.meaning === 'change' && this.isInForce(word));
    return this.#words.findLast(
      (word) => isBeside(word) && word.grants.some(isOfOthers) && this.#counts(word.version),
    );
  }

  /** Whether it is known what others than `besides` had said, and that none of it lets the member in any more. */
  isOverBeside(besides: string): boolean {
    const isOfOthers = (version: GroupMember) => this.#signerOf(version) !== besides;
    return (
      this.#everSaid.some(isOfOthers) &&
      !this.#words.some(({ grants }) =>
        grants.some((grant) => grant.signer !== besides && this.isInForce(grant)),
      )
    );
  }

  /** Whether that user has removed the member, as far as this device has heard. */
  hasRemoved(userId: string, before = Number.POSITIVE_INFINITY): boolean {
    const { me, removals = [] } = this.#background;
    const isOfRemoval = (version: GroupMember) => isOver(version) && tellsOfRemoval(version);
    return (
      (userId === me?.userId && removals.some((time) => time < before)) ||
      this.#everSaid.some(
        (version) =>
          timeOf(version) < before && isOfRemoval(version) && this.#signerOf(version) === userId,
      )
    );
  }

  /**
   * The log may have let go of a removal, or never had it. Whatever follows one says so, also if its signer proves to have
   * had no right to it: then it has ended nothing. The end of an invite takes the place of its signer's own removal, and
   * what others have given since, its signer gives back.
   */
  #isExplained(version: GroupMember): boolean {
    const signedAt = timeOf(version);
    if (isEndOfInvite(version)) {
      const signer = this.#signerOf(version);
      return signer === this.#background.me?.userId && this.hasRemoved(signer, signedAt);
    }
    const { removals = [] } = this.#background;
    return (
      removals.some((time) => time < signedAt) ||
      this.#everSaid.some((earlier) => timeOf(earlier) < signedAt && tellsOfRemoval(earlier))
    );
  }

  #read(version: GroupMember): Word {
    const signer = this.#signerOf(version);
    const meaning = this.#meaningOf(version, signer);
    const word = { version, signer, meaning, grants: [] as Word[] };
    if (meaning === 'grant') word.grants.push(word);
    if (meaning === 'change') {
      const earlier = this.#words.filter(({ version }) => timeOf(version) > this.removedAt);
      word.grants.push(...earlier.filter((one) => one.meaning === 'grant'));
    }
    return word;
  }

  #meaningOf(version: GroupMember, signer: string): Meaning {
    const own = this.#words.filter((earlier) => earlier.signer === signer);
    const followed = own.filter((earlier) => isSignedUnaskedAfter(earlier.version, version));
    // Somebody removed and let in again at once has a grant dated just after the removal. What is signed again for a
    // new key says the same as before.
    const renewed =
      followed.find((earlier) => saysTheSame(earlier.version, version)) ?? followed[0];
    if (isEndOfInvite(version)) return 'end';
    if (isOver(version)) {
      if (!renewed) return 'removal';
      return isEnding(renewed) ? renewed.meaning : 'end';
    }
    if (renewed?.meaning === 'end') return 'stand-in';
    if (renewed && !isEnding(renewed)) {
      if (renewed.version.role === version.role) return renewed.meaning;
      // Two who change one grant while apart date that alike. Then it may be the other's word that is signed again.
      const isAnothers = this.#everSaid.some(
        (earlier) => earlier.role === version.role && isRenewalOf(earlier, version),
      );
      // Or two devices of one user change what was signed again for a new key, one this and one that.
      const isChange = this.#everSaid.some((earlier) => isChangeOf(earlier, version));
      if (!isAnothers && !isChange) return 'stand-in';
    }
    if (own.some((earlier) => isGivenBackAfter(earlier.version, version))) return 'stand-in';
    const { adminsSince = [] } = this.#background;
    const seen = [
      ...this.#words.map((earlier) => timeOf(earlier.version)),
      ...(version.role >= GroupMemberRole.Admin ? adminsSince : []),
    ];
    const isChange = seen.some((seenAt) => isTimeOfChangeTo(seenAt, timeOf(version)));
    return isChange && this.#words.length > 0 ? 'change' : 'grant';
  }

  /**
   * The grant that the word follows, and what its signer has said since. What they had given before it, as on another
   * device, has nothing to do with that invite.
   */
  #takenBackBy({ signer, version }: Word): readonly Word[] {
    const isOwn = (earlier: Word) => earlier.signer === signer;
    const isFollowed = (earlier: Word) =>
      isTakenBackBy(earlier.version, version) && (isOwn(earlier) || earlier.meaning === 'change');
    // Their change of that grant, which it follows, may never have come here.
    const isChanged = (earlier: Word) =>
      earlier.meaning === 'grant' &&
      isOwn(earlier) &&
      isTimeOfChangeTo(timeOf(earlier.version), timeOf(version));
    if (!this.#words.some((earlier) => isFollowed(earlier) || isChanged(earlier))) return [];
    const own = this.#words.filter(isOwn);
    // Whatever the program signs by itself is dated within half a second of what it follows, which may not be here.
    const isInvite = ({ meaning, version }: Word, at: number) =>
      meaning === 'grant' && timeOf(version) - timeOf(own[at - 1]?.version) > 500;
    return own.slice(Math.max(0, own.findLastIndex(isInvite)));
  }

  #signerOf(version: GroupMember): string {
    const { authority, me, signerOfFormerKey } = this.#background;
    const key = signedByKey(version) ?? '';
    if (me && keySucceeds(me, key)) return me.userId;
    return groupSigner(authority, version)?.signer ?? signerOfFormerKey?.(key) ?? key;
  }

  /** Whether its signer has the right to it. */
  #counts(version: GroupMember): boolean {
    const { signerRole = GroupMemberRole.None } =
      groupSigner(this.#background.authority, version) ?? {};
    return mayGrant(signerRole, version.role);
  }

  #endAll(removedAt: number, hasLeft = false): void {
    this.removedAt = removedAt;
    for (const word of this.#words) {
      const isSince = hasLeft && timeSaid(word.version) > removedAt;
      if (!isSince) this.#ended.add(word);
    }
  }
}

/** Whether it says that an invite of its signer has come to nothing. */
export function isTakenBack({ meaning }: Word): boolean {
  return meaning === 'end' || meaning === 'stand-in';
}

function nameOf(version: GroupMember): string {
  return nameOfWord(version, signedByKey(version), version.publicKey);
}

function saysTheSame(one: GroupMember, other: GroupMember): boolean {
  return one.role === other.role && isOver(one) === isOver(other);
}

function isEnding({ version }: Word): boolean {
  return isOver(version);
}

function timeOf({ signedAt = 0 }: Partial<GroupMember> = {}): number {
  return signedAt;
}
