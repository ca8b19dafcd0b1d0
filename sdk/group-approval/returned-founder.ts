import type { DataContext } from '../context/data-context';
import { derivePublicBoxKey } from '../crypto/keys';
import { authorityOf, groupSigner } from '../data/authority/authority';
import { membershipOf } from '../data/groups/members';
import { Users } from '../data/users/users';
import { anchorsToAsk, askAnchors, fetchContests } from '../identity/anchor-hooks';
import { resolvePresentedKey } from '../identity/anchor-verdicts';
import { adoptKey } from '../key-resolution/adopt-key';
import { isContested } from '../key-resolution/contests';
import { mayGrant } from '../system/levels';

/**
 * For whoever has just joined, and knows the founder by the approver's word alone. If the group has let in the founder again
 * after a loss of the first key, and the anchors list the new one, that counts at once: the recovery may be years old, and the
 * founder would be a stranger here for another three days. Whoever lied about it could as well have named a false first key.
 */
export async function takeKeyOfReturnedFounder(group: DataContext): Promise<void> {
  const authority = await authorityOf(group);
  const { founderKey, founderUserId: userId = '' } = authority;
  const personal = group.userContext.userDataContext;
  const founder = await Users(personal).get(userId);
  const membership = await membershipOf(group, userId);
  const presentedKey = membership?.publicKey;
  const presentedBoxKey = presentedKey && derivePublicBoxKey(presentedKey);
  if (!presentedBoxKey || presentedKey === founderKey) return;
  if (!founder?.anchors?.length || founder.publicKey !== founderKey) return;
  if (!mayGrant(groupSigner(authority, membership)?.signerRole ?? 0, membership.role)) return;

  const outcomes = await askAnchors(anchorsToAsk(founder), userId);
  const keys = { recordPublicKey: founderKey, presentedPublicKey: presentedKey };
  const claim = { dataContext: personal, userId, presentedKey };
  if (resolvePresentedKey({ userId, ...keys, outcomes }).state !== 'confirmed-recovery') return;
  if (isContested(claim, founderKey, await fetchContests(userId))) return;
  await adoptKey(claim, presentedBoxKey, outcomes);
}
