import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { followerOf } from '../authority/followers';
import { authorityTables } from '../authority/tables';
import { isContact } from '../users/contacts';
import { keySucceeds } from '../users/signing';
import { type User, Users } from '../users/users';
import type { GroupMember } from './members';
import { isOver } from './membership';
import { MembershipHistory } from './membership-history';
import { pastVersionsOf } from './versions-source';

export const FOR_STRANGE_KEY =
  'The role is for another key than the one by which this member is known';

/**
 * Whether an Admin has given a member's role to a key by which nobody else knows that member, such as their own. Whoever
 * signs for the words of that Admin leaves this one out, or the Admin would stay in the group under the member's name.
 */
export async function isForStrangeKey(group: DataContext, member: GroupMember): Promise<boolean> {
  const { groupMemberId, publicKey, userId } = member;
  if (isOver(member) || !publicKey) return false;
  const giver = signedByKey(member);
  if (publicKey === giver) return true;
  const personal = group.userContext.userDataContext;
  const authority = await followerOf(group).current();
  const { inGroup } = authority.userRows.get(userId) ?? {};
  const isKnownBy = (key: string, profile?: User) =>
    [profile, inGroup].some((one) => !!one && keySucceeds(one, key) && keySucceeds(one, publicKey));
  const contact = await Users(personal).get(userId);
  if (contact?.publicKey && (await isContact(personal, contact))) {
    return contact.publicKey !== publicKey && !isKnownBy(contact.publicKey, contact);
  }
  const versions = await pastVersionsOf(authorityTables(group).members, groupMemberId);
  const byOthers = versions.filter((version) => signedByKey(version) !== giver);
  const given = new MembershipHistory(byOthers, { authority }).givenBeside()?.version.publicKey;
  return !!given && given !== publicKey && !isKnownBy(given);
}
