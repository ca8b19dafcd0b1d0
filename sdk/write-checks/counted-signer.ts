import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import {
  authorityOf,
  type GroupAuthority,
  type GroupSigner,
  groupSigner,
} from '../data/authority/authority';
import { type GroupMember, GroupMembers, membershipOf } from '../data/groups/members';
import { keySucceeds } from '../data/users/signing';
import { Users } from '../data/users/users';
import { writeNotAuthorized } from '../data/write-check';
import { escapeFilterText } from '../orm/query/filter-operands';
import type { TableWriteCheckOptions } from '../orm/types';
import { GroupMemberRole } from '../system/levels';

export interface CountedSigner extends GroupSigner {
  /** The authority under which the signer was found. */
  authority: GroupAuthority;
}

/** The member who signed the row. Refuses a row that no counted member has signed. */
export async function countedSigner(
  tableName: string,
  row: { signature?: string },
  groupContext: DataContext,
): Promise<CountedSigner> {
  const authority = await authorityOf(groupContext);
  const signer = groupSigner(authority, row);
  if (signer) return { ...signer, authority };
  throw writeNotAuthorized(tableName, "signature doesn't verify against a counted member's key");
}

type Vouching = Pick<TableWriteCheckOptions, 'dataContext' | 'isVouchedFor'> & {
  /** The person whom the row names as its signer, if it does. */
  ownerId?: string;
};

/** Finds on whose word a row counts, if any: a member who signed it may have lost their role since. */
export async function signerBehind(
  tableName: string,
  row: { signature?: string },
  { dataContext, isVouchedFor, ownerId }: Vouching,
): Promise<GroupSigner> {
  const { Writer } = GroupMemberRole;
  const counted = groupSigner(await authorityOf(dataContext), row, ownerId);
  // Somebody else may have been given a role under a key that the row's owner has had.
  const isSignedByOwner = !ownerId || counted?.signer === ownerId;
  if (counted && isSignedByOwner && counted.signerRole >= Writer) return counted;
  const publicKey = isVouchedFor ? signedByKey(row) : undefined;
  const member = publicKey && (await formerMember(dataContext, publicKey, ownerId));
  if (member) return { signer: member.userId, signerRole: Writer };
  return countedSigner(tableName, row, dataContext);
}

/** Finds the member who was given a role for this key, or for another that they have had before or since. */
async function formerMember(
  group: DataContext,
  publicKey: string,
  ownerId?: string,
): Promise<GroupMember | undefined> {
  const [members, users] = [GroupMembers(group), Users(group)];
  const hasKey = { publicKey: escapeFilterText(publicKey) };
  const userId =
    ownerId ??
    (await members.findOne(hasKey))?.userId ??
    (await users.findOne(hasKey))?.userId ??
    (await findEarlierHolder(group, publicKey));
  if (!userId) return undefined;
  const member = await membershipOf(group, userId);
  if (!member?.publicKey) return undefined;
  if (member.publicKey === publicKey) return member;
  const profile = await users.get(userId);
  const hasHadBoth = [publicKey, member.publicKey].every(
    (key) => profile && keySucceeds(profile, key),
  );
  return hasHadBoth ? member : undefined;
}

/** Finds the user who once had this key, by the hand-overs in their profile. */
async function findEarlierHolder(group: DataContext, publicKey: string) {
  const { userRows } = await authorityOf(group);
  const [userId] =
    [...userRows].find(([, { inGroup }]) => inGroup && keySucceeds(inGroup, publicKey)) ?? [];
  return userId;
}

export async function roleBehind(
  ...row: Parameters<typeof signerBehind>
): Promise<GroupMemberRole> {
  return (await signerBehind(...row)).signerRole;
}
