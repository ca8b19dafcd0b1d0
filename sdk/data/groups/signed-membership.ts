import { z } from 'zod';
import { signedByKey } from '../../crypto/signatures';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { ignoringIdTimes } from '../../orm/schema/id-schema';
import type { Row } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { deterministicGroupMemberId } from '../../util/ids';
import { isByLink } from '../signing/signed-after';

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
});
export type GroupMember = z.infer<typeof groupMemberSchema>;

const storedForm = groupMemberSchema.strict();
const DERIVED_ID_PREFIX = '000gmbr0';

/** What somebody has said of a member. */
export interface SignedMembership extends Pick<GroupMember, 'deleted' | 'role' | 'userId'> {
  readonly signedAt: number;
  readonly signingKey: string;
  /** The key that the row names. */
  readonly grantedKey: string | undefined;
}

/** Nothing for a row that no device takes, whoever has signed it. */
export function signedMembershipIn(
  stored: Row | undefined,
  groupId: string | undefined,
): SignedMembership | undefined {
  // What the table cannot keep as it was signed would leave no row of a member who decides on.
  const row = ignoringIdTimes(() => storedForm.safeParse(stored)).data;
  if (!row || !groupId || row.groupId !== groupId) return undefined;
  const { deleted, groupMemberId, publicKey: grantedKey, role, signedAt, userId } = row;
  // Nobody may take the id that a member's row will have.
  const isDerived = groupMemberId.startsWith(DERIVED_ID_PREFIX);
  if (isDerived && groupMemberId !== deterministicGroupMemberId(groupId, userId)) return undefined;
  const signingKey = signedByKey(row);
  if (!signingKey || signedAt === undefined) return undefined;
  return { deleted, grantedKey, role, signedAt, signingKey, userId };
}

/**
 * Tells what was said from anything else. Anybody can hand in a signed row again, as another change, and write its
 * signature in another way.
 */
export function nameOfWord(
  { deleted, role, signedAt }: Pick<GroupMember, 'deleted' | 'role' | 'signedAt'>,
  signingKey: string | undefined,
  memberKey: string | undefined,
): string {
  return [signingKey, signedAt, role, deleted, memberKey].join();
}

/**
 * With what right somebody says it. Their next word takes the place only of one that needs the same: with a lower role, an
 * Owner may keep one and lose the other. And what their link gives replaces nothing that they have decided.
 */
export function rightToSay({ role, signedAt }: { role: number; signedAt?: number }): string {
  return `${role > GroupMemberRole.Admin} ${isByLink({ signedAt }) && role}`;
}

/** Of what each has said, only the last, as in a store. */
export function latestOfEach<
  Version extends Pick<SignedMembership, 'role' | 'signedAt' | 'signingKey'>,
>(versions: readonly Version[]): Version[] {
  const latestByVoice = new Map<string, Version>();
  for (const version of versions) {
    const voice = `${version.signingKey} ${rightToSay(version)}`;
    latestByVoice.delete(voice); // moves it to the end
    latestByVoice.set(voice, version);
  }
  return [...latestByVoice.values()];
}
