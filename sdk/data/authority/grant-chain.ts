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
    const granter = membership && groupSigner(authority, membership);
    // What a founder signed who has lost that key does not rest on the role that they have now.
    if (granter && authority.roles.get(granter.signer) === granter.signerRole) {
      chain.add(granter.signer);
    }
  }
  return chain;
}
