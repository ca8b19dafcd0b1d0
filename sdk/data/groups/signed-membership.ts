import { z } from 'zod';
import { signedByKey } from '../../crypto/signatures';
import { zodPeerId } from '../../orm/schema/field-schemas';
import type { Row } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { deterministicGroupMemberId } from '../../util/ids';
import { isRemoval } from './membership';

/** What somebody has decided, apart from when it was signed: others may sign it again as it is. */
const decisionSchema = z
  .object({
    /** The invite or link by which the member has the role. A removal has none: it ends all of them. */
    inviteId: z.string().optional(),
    /** How many times the role had been changed by then. */
    change: z.number().int().min(0),
    /** When, in milliseconds. An open link decides on nobody, so what it gives is dated 0. */
    at: z.number().min(0),
    /** Since when the member is an Admin, or more. */
    leaderSince: z.number().min(0).optional(),
    /** The role with which an Admin has left. What they had signed rests on it until another Admin has signed for that. */
    leftAs: z.nativeEnum(GroupMemberRole).optional(),
  })
  .strict();
export type Decision = Readonly<z.infer<typeof decisionSchema>>;

export const groupMemberSchema = z.object({
  groupMemberId: zodPeerId,
  groupId: zodPeerId,
  userId: zodPeerId,
  role: z.nativeEnum(GroupMemberRole),
  /** The role counts only for this key, or for one that it handed over to. */
  publicKey: z.string().optional(),
  signature: z.string(),
  signedAt: z.number().optional(),
  deleted: z.boolean().optional(),
  /** When and how the role was decided. If absent, the row was signed at that time. */
  decision: decisionSchema.optional(),
});
export type GroupMember = z.infer<typeof groupMemberSchema>;

const storedForm = groupMemberSchema.strict();
const DERIVED_ID_PREFIX = '000gmbr0';

export interface SignedMembership extends Pick<GroupMember, 'deleted' | 'role' | 'userId'> {
  readonly decision: Decision;
  readonly signedAt: number;
  readonly signingKey: string;
  /** The member's key, as the row names it. */
  readonly grantedKey: string | undefined;
}

export function decisionOf({ decision, signedAt = 0 }: Partial<GroupMember>): Decision {
  return decision ?? { change: 0, at: signedAt };
}

/** Nothing for a row that no device takes, whoever has signed it. */
export function signedMembershipIn(
  stored: Row | undefined,
  groupId: string | undefined,
): SignedMembership | undefined {
  // What the table cannot keep as it was signed would leave no row of a member who decides on.
  const row = storedForm.safeParse(stored).data;
  if (!row || !groupId || row.groupId !== groupId) return undefined;
  const { deleted, groupMemberId, publicKey: grantedKey, role, signedAt, userId } = row;
  // Nobody may take the id that a member's row will have.
  const isDerived = groupMemberId.startsWith(DERIVED_ID_PREFIX);
  if (isDerived && groupMemberId !== deterministicGroupMemberId(groupId, userId)) return undefined;
  const signingKey = signedByKey(row);
  const decision = decisionOf(row);
  // The role of a leaver is judged in place of the one that a row gives, so an Admin could make somebody an Owner by it.
  if (decision.leftAs !== undefined && !isRemoval(row)) return undefined;
  // Nobody could overrule what was decided after all that others will ever sign.
  if (!signingKey || signedAt === undefined || decision.at > signedAt) return undefined;
  return { decision, deleted, grantedKey, role, signedAt, signingKey, userId };
}
