import type { DataContext } from '../context/data-context';
import { signedByKey } from '../crypto/signatures';
import {
  type GroupAuthority,
  type GroupSigner,
  getGroupAuthority,
  groupSigner,
} from '../data/authority/authority';
import { GroupMembers } from '../data/groups/members';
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

export function authorityOf({ userContext, dataContextId }: DataContext): Promise<GroupAuthority> {
  return getGroupAuthority(userContext, dataContextId);
}

type Vouching = Pick<TableWriteCheckOptions, 'dataContext' | 'isVouchedFor'>;

/**
 * On whose word a row counts. A member who signed it may have lost their role since: what any Writer
 * may write then counts like an unsigned row.
 */
export async function signerBehind(
  tableName: string,
  row: { signature?: string },
  { dataContext, isVouchedFor }: Vouching,
): Promise<GroupSigner> {
  const { Writer } = GroupMemberRole;
  const counted = groupSigner(await authorityOf(dataContext), row);
  if (counted && counted.signerRole >= Writer) return counted;
  const publicKey = isVouchedFor ? signedByKey(row) : undefined;
  const filter = publicKey && { publicKey: escapeFilterText(publicKey) };
  const member = filter && (await GroupMembers(dataContext).findOne(filter));
  if (member) return { signer: member.userId, signerRole: Writer };
  return countedSigner(tableName, row, dataContext);
}

export async function roleBehind(
  ...row: Parameters<typeof signerBehind>
): Promise<GroupMemberRole> {
  return (await signerBehind(...row)).signerRole;
}
