import type { DataContext } from '../../context/data-context';
import { anchorsToAsk, askAnchors } from '../../identity/anchor-hooks';
import { resolveFormerKey } from '../../identity/anchor-verdicts';
import { asCounted } from '../authority/as-counted';
import type { MembershipVersion, Roles } from '../authority/counted-memberships';
import { authorityTables } from '../authority/tables';
import type { GroupAuthority } from '../authority/types';
import { isRecoveredKey } from '../key-resolutions';
import { isContact } from '../users/contacts';
import { hasSignedUserAnchors, isSelfSignedUser, keySucceeds } from '../users/signing';
import { isOver } from './membership';
import { type GroupMember, signedMembershipIn } from './signed-membership';
import { versionsSourceOf } from './versions-source';

/** What was said of one member. */
export interface SaidOfMember {
  readonly userId: string;
  /** By everybody last, whether it counts or not. */
  readonly latest: readonly MembershipVersion[];
  readonly counted: readonly MembershipVersion[];
  /** What still counts without those who go. */
  readonly countedLater: readonly MembershipVersion[];
  /** As it came, also what its signers have replaced since. */
  first(): Promise<readonly MembershipVersion[]>;
}

/** Who leads now, and who will without those who go. */
export interface ChangeOfLeaders {
  readonly leaders: ReadonlySet<string>;
  readonly laterLeaders: ReadonlySet<string>;
}

/** Each costs a round of the anchors, and whoever goes may have made up hundreds of members, with anchors that are slow. */
const MAX_ASKED = 10;

/**
 * Which key a member has, as far as anybody but those who go can tell. These may have put one of their own in its place, to
 * read on under that name, and whoever has changed the role since has left the key that they saw.
 */
export class MemberKeys {
  readonly #group: DataContext;
  readonly #authority: GroupAuthority;
  readonly #answers = new Map<string, Promise<boolean>>();

  constructor(group: DataContext, authority: GroupAuthority) {
    this.#group = group;
    this.#authority = authority;
  }

  /** What was said of a member, as it came, also what its signers have replaced since. Takes what each has said last. */
  async firstSaidOf(
    latest: readonly Pick<GroupMember, 'groupMemberId' | 'publicKey'>[],
  ): Promise<MembershipVersion[]> {
    const recordIds = new Set(latest.map(({ groupMemberId }) => groupMemberId));
    const keys = new Set(latest.flatMap(({ publicKey }) => publicKey ?? []));
    const source = versionsSourceOf(authorityTables(this.#group).members);
    const rows = await source?.getFirstVersions([...recordIds], [...keys]);
    return asSigned(rows ?? [], this.#authority);
  }

  /** Those of these leaders, with the ones that they have replaced. */
  ofLeaders(leaders: Roles): ReadonlySet<string> {
    const { signersByKey, users } = this.#authority;
    const keys = [...leaders.keys()].flatMap((key) => {
      const profile = users.get(signersByKey.get(key)?.signer ?? '');
      const former = profile?.keySuccession?.map(({ publicKey }) => publicKey) ?? [];
      return [key, ...former.filter((other) => profile && keySucceeds(profile, other))];
    });
    return new Set(keys);
  }

  /**
   * A key rests on whoever named it first. If all rest on those who go, the first counts, and none if others had removed the
   * member after that.
   */
  async keyOf(
    { userId, latest, counted, countedLater, first }: SaidOfMember,
    { leaders, laterLeaders }: ChangeOfLeaders,
  ): Promise<string | undefined> {
    const present = counted.at(-1)?.key;
    // Their last word may count for nothing, and have replaced the one by which they had named a key.
    const isOfThoseWhoGo = ({ signingKey }: MembershipVersion) =>
      leaders.has(signingKey) && !laterLeaders.has(signingKey);
    const isUnchanged = counted.every((word) => countedLater.includes(word));
    if (isUnchanged && !latest.some(isOfThoseWhoGo)) return present;
    const byLeaders = (await first()).filter(({ signingKey }) => leaders.has(signingKey));
    const grants = [...byLeaders, ...countedLater].filter((word) => !isOver(word) && !!word.key);
    const restsOnOthers = ({ key }: MembershipVersion) => {
      const named = grants.find((grant) => grant.key === key);
      return named !== undefined && laterLeaders.has(named.signingKey);
    };
    const key = (grants.findLast(restsOnOthers) ?? grants[0])?.key ?? present;
    if (key === present) return key;
    if (present && (await this.#isTheirs(present, userId, key))) return present;
    const left = countedLater.at(-1);
    return left && isOver(left) ? undefined : key;
  }

  /** What else is on record of somebody may come from the group, and so from those who go. */
  async #isTheirs(key: string, userId: string, formerKey?: string): Promise<boolean> {
    const personal = this.#group.userContext.userDataContext;
    const record = this.#authority.userRows.get(userId)?.record;
    if (record && keySucceeds(record, key) && (await isContact(personal, record))) return true;
    if (await isRecoveredKey({ dataContext: personal, userId, presentedKey: key })) return true;
    return formerKey !== undefined && this.#isListedFor(userId, formerKey, key);
  }

  /**
   * Whether the anchors that the member had chosen under the former key have listed the other since. While none answers,
   * the member keeps the one that they have: `takeBackCarriedKeys` asks again. The same goes for whoever was never seen here
   * under the former key, which may have been lost before they came.
   */
  #isListedFor(userId: string, formerKey: string, key: string): Promise<boolean> {
    const question = [userId, formerKey, key].join();
    const known = this.#answers.get(question);
    if (known || this.#answers.size >= MAX_ASKED) return known ?? Promise.resolve(true);
    const answer = this.#askAnchors(userId, formerKey, key);
    this.#answers.set(question, answer);
    return answer;
  }

  async #askAnchors(userId: string, formerKey: string, key: string): Promise<boolean> {
    const source = versionsSourceOf(authorityTables(this.#group).users);
    const profiles = (await source?.getFirstVersions([userId], [formerKey])) ?? [];
    const formerProfiles = profiles.filter(
      (profile) => profile.publicKey === formerKey && isSelfSignedUser(profile),
    );
    if (formerProfiles.length === 0) return true;
    const former = formerProfiles.findLast(hasSignedUserAnchors);
    if (!former) return false;
    const anchors = anchorsToAsk(former);
    const verdict = resolveFormerKey(userId, key, await askAnchors(anchors, userId));
    return verdict === 'pending' ? anchors.length > 0 : verdict === 'confirmed';
  }
}

export function asSigned(
  rows: readonly GroupMember[],
  authority: GroupAuthority,
): MembershipVersion[] {
  const signed = rows.flatMap((row) => signedMembershipIn(row, authority.groupId) ?? []);
  return asCounted(signed, authority);
}
