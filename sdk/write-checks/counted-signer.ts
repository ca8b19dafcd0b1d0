import type { DataContext } from '../context/data-context';
import {
  type GroupAuthority,
  type GroupSigner,
  getGroupAuthority,
  groupSigner,
} from '../data/authority/authority';
import { writeNotAuthorized } from '../data/write-check';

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
