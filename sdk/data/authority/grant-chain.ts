import type { GroupMember } from '../groups/members';
import { groupSigner } from './queries';
import type { GroupAuthority } from './types';

/** The user, whoever granted their role, and so on up to the founder. It counts while theirs do. */
export function chainOfGrants(
  userId: string,
  adminsByUserId: ReadonlyMap<string, GroupMember>,
  authority: GroupAuthority,
): Set<string> {
  const chain = new Set([userId]);
  for (const link of chain) {
    const membership = adminsByUserId.get(link);
    const granter = membership && groupSigner(authority, membership)?.signer;
    if (granter) chain.add(granter);
  }
  return chain;
}
