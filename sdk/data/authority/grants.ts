import type { GroupMemberRole } from '../../system/levels';

/** What matters of a membership row whose signature holds. */
export interface Grant {
  readonly groupMemberId: string;
  readonly userId: string;
  readonly role: GroupMemberRole;
  /** The member's key as the row names it. */
  readonly publicKey: string | undefined;
  readonly signingKey: string;
  /** The member was removed. It still tells whether a founder has returned. */
  readonly hasEnded: boolean;
  /** The role with which the member left: see `Decision`. */
  readonly leftAs?: GroupMemberRole;
}

/** The grants of one group, found by id, by member and by signer. */
export class Grants {
  readonly #byId = new Map<string, Grant>();
  readonly #byUserId = new Map<string, Set<Grant>>();
  readonly #bySigningKey = new Map<string, Set<Grant>>();

  get(groupMemberId: string): Grant | undefined {
    return this.#byId.get(groupMemberId);
  }

  userIds(): Iterable<string> {
    return this.#byUserId.keys();
  }

  has(userId: string): boolean {
    return this.#byUserId.has(userId);
  }

  ofUser(userId: string): Iterable<Grant> {
    return this.#byUserId.get(userId) ?? [];
  }

  signedBy(key: string): Iterable<Grant> {
    return this.#bySigningKey.get(key) ?? [];
  }

  add(grant: Grant): void {
    this.#byId.set(grant.groupMemberId, grant);
    addTo(this.#byUserId, grant.userId, grant);
    addTo(this.#bySigningKey, grant.signingKey, grant);
  }

  remove(grant: Grant): void {
    this.#byId.delete(grant.groupMemberId);
    removeFrom(this.#byUserId, grant.userId, grant);
    removeFrom(this.#bySigningKey, grant.signingKey, grant);
  }
}

function addTo(index: Map<string, Set<Grant>>, key: string, grant: Grant): void {
  index.set(key, (index.get(key) ?? new Set<Grant>()).add(grant));
}

function removeFrom(index: Map<string, Set<Grant>>, key: string, grant: Grant): void {
  const grants = index.get(key);
  grants?.delete(grant);
  if (grants?.size === 0) index.delete(key);
}
