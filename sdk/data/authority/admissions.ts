import { GroupMemberRole, mayGrant } from '../../system/levels';
import { SnapshotMap } from './snapshot-map';
import type { GroupAuthority } from './types';

/** A role for a user, as offered by one membership row. */
export interface Claim {
  readonly groupMemberId: string;
  readonly userId: string;
  readonly role: GroupMemberRole;
  /** The key whose signature the row carries. */
  readonly signingKey: string;
  /** The key the role would count for. A block has none. */
  readonly key?: string;
}

/** An admitted user. The founder has pass 0, before every claim. */
interface Admission extends Omit<Claim, 'signingKey'> {
  readonly pass: number;
}

/**
 * Counts the claims to a role whose signer may grant it. They are walked in passes, lowest role
 * first, and one is admitted once its signer is. Each admission remembers its pass, so a few users
 * can be admitted again among the others with the very outcome of walking everybody from the start.
 */
export class Admissions {
  readonly #admissionsByUserId = new SnapshotMap<Admission>();
  /** Each list in admission order. */
  readonly #admissionsByKey = new SnapshotMap<readonly Admission[]>();

  keyOf(userId: string): string | undefined {
    return this.#admissionsByUserId.get(userId)?.key;
  }

  admitFounder(userId: string, key: string | undefined): void {
    this.#add({ userId, key, role: GroupMemberRole.Founder, groupMemberId: '', pass: 0 });
  }

  remove(userId: string): void {
    const key = this.keyOf(userId);
    this.#admissionsByUserId.delete(userId);
    if (key === undefined) return;
    const others =
      this.#admissionsByKey.get(key)?.filter((admission) => admission.userId !== userId) ?? [];
    if (others.length > 0) this.#admissionsByKey.set(key, others);
    else this.#admissionsByKey.delete(key);
  }

  /** No user who is admitted already may depend on the users of these claims. */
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

  snapshot(): Pick<GroupAuthority, 'roles' | 'keys' | 'userIdsByKey'> {
    return {
      roles: this.#admissionsByUserId.snapshot((admission) => admission.role, compareAdmissions),
      keys: this.#admissionsByUserId.snapshot((admission) => admission.key, compareAdmissions),
      userIdsByKey: this.#admissionsByKey.snapshot((admissions) => admissions[0]?.userId),
    };
  }

  /** The first pass that reaches the claim after its signer was admitted. */
  #passOf(claim: Claim): number {
    const signer = this.#admissionsByKey.get(claim.signingKey)?.[0];
    if (!signer || !mayGrant(signer.role, claim.role)) return NEVER;
    const isLaterInSamePass = signer.pass > 0 && compareClaims(signer, claim) < 0;
    return isLaterInSamePass ? signer.pass : signer.pass + 1;
  }

  #isAdmitted({ userId }: Claim): boolean {
    return this.#admissionsByUserId.get(userId) !== undefined;
  }

  #add(admission: Admission): void {
    this.#admissionsByUserId.set(admission.userId, admission);
    if (admission.key === undefined) return;
    const holders = [...(this.#admissionsByKey.get(admission.key) ?? []), admission];
    this.#admissionsByKey.set(admission.key, holders.sort(compareAdmissions));
  }
}

const NEVER = Number.POSITIVE_INFINITY;

function compareAdmissions(a: Admission, b: Admission): number {
  return a.pass - b.pass || compareClaims(a, b);
}

function compareClaims(a: Omit<Claim, 'signingKey'>, b: Omit<Claim, 'signingKey'>): number {
  if (a.role !== b.role) return a.role - b.role;
  if (a.groupMemberId === b.groupMemberId) return 0;
  return a.groupMemberId < b.groupMemberId ? -1 : 1;
}
