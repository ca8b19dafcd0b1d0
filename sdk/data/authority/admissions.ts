import { GroupMemberRole, mayGrant } from '../../system/levels';
import { SnapshotMap } from './snapshot-map';
import type { GroupAuthority, GroupSigner } from './types';

/** A role for a user, as offered by one membership row. */
export interface Claim {
  readonly groupMemberId: string;
  readonly userId: string;
  readonly role: GroupMemberRole;
  /** The key whose signature the row carries. */
  readonly signingKey: string;
  /** The key that gets the role. Absent when the row blocks the user. */
  readonly key?: string;
  /** The user is no member any more, and only what they had signed rests on the role. Every device has checked which it was. */
  readonly hasLeft?: boolean;
}

/** An admitted user. The founder has pass 0, before every claim. */
interface Admission extends Omit<Claim, 'signingKey'> {
  readonly pass: number;
}

/** All who were admitted for one key, in admission order. */
interface Holders {
  readonly admissions: readonly Admission[];
  /** On whose role rests what the key signs: the highest, or whoever may grant could take it from them. */
  readonly signer: GroupSigner;
}

/**
 * Counts the claims to a role whose signer may grant it. They are walked in passes, lowest role
 * first, and one is admitted once its signer is. Each admission remembers its pass, so a few users
 * can be admitted again among the others with the very outcome of walking everybody from the start.
 */
export class Admissions {
  readonly #admissionsByUserId = new SnapshotMap<Admission>();
  readonly #holdersByKey = new SnapshotMap<Holders>();

  keyOf(userId: string): string | undefined {
    return this.#admissionsByUserId.get(userId)?.key;
  }

  /**
   * Admits the founder. One who has returned under another key is admitted like others, but what this key signed stays.
   */
  admitFounder(userId: string, key: string | undefined, hasReturned: boolean): void {
    const founder = { userId, key, role: GroupMemberRole.Founder, groupMemberId: '', pass: 0 };
    if (!hasReturned) this.#admissionsByUserId.set(userId, founder);
    if (key !== undefined) this.#setHolders(key, [founder]);
  }

  remove(userId: string): void {
    const admission = this.#admissionsByUserId.get(userId);
    this.#admissionsByUserId.delete(userId);
    if (admission?.key === undefined) return;
    const holders = this.#holdersByKey.get(admission.key)?.admissions ?? [];
    this.#setHolders(
      admission.key,
      holders.filter((other) => other !== admission),
    );
  }

  /** Admits whom others may let in, pass after pass. Nobody admitted earlier may depend on the users of the claims. */
  admit(claims: readonly Claim[]): void {
    let waiting = claims.toSorted(compareClaims);
    for (;;) {
      const pass = waiting.reduce((first, claim) => Math.min(first, this.#passOf(claim)), NEVER);
      if (pass === NEVER) return;
      for (const claim of waiting) {
        if (!this.#isAdmitted(claim) && this.#passOf(claim) === pass) this.#add({ ...claim, pass });
      }
      waiting = waiting.filter((claim) => !this.#isAdmitted(claim));
    }
  }

  snapshot(): Pick<GroupAuthority, 'roles' | 'keys' | 'signersByKey'> {
    return {
      roles: this.#admissionsByUserId.snapshot(ofMember('role'), compareAdmissions),
      keys: this.#admissionsByUserId.snapshot(ofMember('key'), compareAdmissions),
      signersByKey: this.#holdersByKey.snapshot((holders) => holders.signer),
    };
  }

  /** The first pass in which somebody who has the claim's signing key may grant its role. */
  #passOf(claim: Claim): number {
    if (claim.hasLeft) return 0;
    let first = NEVER;
    for (const signer of this.#holdersByKey.get(claim.signingKey)?.admissions ?? []) {
      if (!mayGrant(signer.role, claim.role)) continue;
      const isLaterInSamePass = signer.pass > 0 && compareClaims(signer, claim) < 0;
      first = Math.min(first, isLaterInSamePass ? signer.pass : signer.pass + 1);
    }
    return first;
  }

  #isAdmitted({ userId }: Claim): boolean {
    return this.#admissionsByUserId.get(userId) !== undefined;
  }

  #add(admission: Admission): void {
    this.#admissionsByUserId.set(admission.userId, admission);
    if (admission.key === undefined) return;
    const holders = [...(this.#holdersByKey.get(admission.key)?.admissions ?? []), admission];
    this.#setHolders(admission.key, holders.sort(compareAdmissions));
  }

  #setHolders(key: string, admissions: readonly Admission[]): void {
    const [first, ...others] = admissions;
    if (!first) {
      this.#holdersByKey.delete(key);
      return;
    }
    const highest = others.reduce((best, one) => (one.role > best.role ? one : best), first);
    const signer = { signer: highest.userId, signerRole: highest.role };
    this.#holdersByKey.set(key, { admissions, signer });
  }
}

const NEVER = Number.POSITIVE_INFINITY;

function ofMember<Field extends keyof Admission>(field: Field) {
  return (admission: Admission) => (admission.hasLeft ? undefined : admission[field]);
}

function compareAdmissions(a: Admission, b: Admission): number {
  return a.pass - b.pass || compareClaims(a, b);
}

function compareClaims(a: Omit<Claim, 'signingKey'>, b: Omit<Claim, 'signingKey'>): number {
  if (a.role !== b.role) return a.role - b.role;
  if (a.groupMemberId === b.groupMemberId) return 0;
  return a.groupMemberId < b.groupMemberId ? -1 : 1;
}
