import { GroupMemberRole } from '../../system/levels';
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

/** An admitted user. The founder sits in pass 0, before every claim. */
interface Seat extends Omit<Claim, 'signingKey'> {
  readonly pass: number;
}

/**
 * Who is admitted, and when. Claims are walked in passes, lowest role first, and one is admitted
 * once its signer is. Each seat remembers its pass, so a few users can be admitted again among
 * the others with the very outcome of walking everybody from the start.
 */
export class Seating {
  readonly #seatsByUserId = new SnapshotMap<Seat>();
  /** Each list in admission order. */
  readonly #seatsByKey = new SnapshotMap<readonly Seat[]>();

  keyOf(userId: string): string | undefined {
    return this.#seatsByUserId.get(userId)?.key;
  }

  seatFounder(userId: string, key: string | undefined): void {
    this.#seat({ userId, key, role: GroupMemberRole.Founder, groupMemberId: '', pass: 0 });
  }

  unseat(userId: string): void {
    const key = this.keyOf(userId);
    this.#seatsByUserId.delete(userId);
    if (key === undefined) return;
    const others = this.#seatsByKey.get(key)?.filter((seat) => seat.userId !== userId) ?? [];
    if (others.length > 0) this.#seatsByKey.set(key, others);
    else this.#seatsByKey.delete(key);
  }

  /** No user who is seated already may depend on the users of these claims. */
  admit(claims: readonly Claim[]): void {
    let waiting = claims.toSorted(compareClaims);
    for (;;) {
      const pass = waiting.reduce((first, claim) => Math.min(first, this.#passOf(claim)), NEVER);
      if (pass === NEVER) return;
      for (const claim of waiting) {
        if (!this.#isSeated(claim) && this.#passOf(claim) === pass) this.#seat({ ...claim, pass });
      }
      waiting = waiting.filter((claim) => !this.#isSeated(claim));
    }
  }

  snapshot(): Pick<GroupAuthority, 'roles' | 'keys' | 'userIdsByKey'> {
    return {
      roles: this.#seatsByUserId.snapshot((seat) => seat.role, compareSeats),
      keys: this.#seatsByUserId.snapshot((seat) => seat.key, compareSeats),
      userIdsByKey: this.#seatsByKey.snapshot((seats) => seats[0]?.userId),
    };
  }

  /** The first pass that reaches the claim after its signer was admitted. */
  #passOf(claim: Claim): number {
    const signer = this.#seatsByKey.get(claim.signingKey)?.[0];
    if (!signer || signer.role < GroupMemberRole.Admin || signer.role < claim.role) return NEVER;
    const isLaterInSamePass = signer.pass > 0 && compareClaims(signer, claim) < 0;
    return isLaterInSamePass ? signer.pass : signer.pass + 1;
  }

  #isSeated({ userId }: Claim): boolean {
    return this.#seatsByUserId.get(userId) !== undefined;
  }

  #seat(seat: Seat): void {
    this.#seatsByUserId.set(seat.userId, seat);
    if (seat.key === undefined) return;
    const holders = [...(this.#seatsByKey.get(seat.key) ?? []), seat];
    this.#seatsByKey.set(seat.key, holders.sort(compareSeats));
  }
}

const NEVER = Number.POSITIVE_INFINITY;

function compareSeats(a: Seat, b: Seat): number {
  return a.pass - b.pass || compareClaims(a, b);
}

function compareClaims(a: Omit<Claim, 'signingKey'>, b: Omit<Claim, 'signingKey'>): number {
  if (a.role !== b.role) return a.role - b.role;
  if (a.groupMemberId === b.groupMemberId) return 0;
  return a.groupMemberId < b.groupMemberId ? -1 : 1;
}
