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

/**
 * The role on whose word an approval row counts. A member who signed it may have lost theirs since:
 * what any Writer may write then counts like an unsigned row.
 */
export async function roleBehind(
  tableName: string,
  row: { signature?: string },
  { dataContext, isVouchedFor }: Pick<TableWriteCheckOptions, 'dataContext' | 'isVouchedFor'>,
): Promise<GroupMemberRole> {
  const { Writer } = GroupMemberRole;
  const publicKey = isVouchedFor ? signedByKey(row) : undefined;
  if (publicKey) {
    const role = groupSigner(await authorityOf(dataContext), row)?.signerRole;
    if (role !== undefined && role >= Writer) return role;
    const filter = { publicKey: escapeFilterText(publicKey) };
    if (await GroupMembers(dataContext).findOne(filter)) return Writer;
  }
  return (await countedSigner(tableName, row, dataContext)).signerRole;
}
