import type { DataContext } from '../context/data-context';
import { membershipOf } from '../data/groups/members';
import { hasLeft } from '../data/groups/membership';
import { dropGreeting, findGrantedKey } from '../data/users/on-record';
import {
  hasSignedUserAnchors,
  isProfileOf,
  isSelfSignedUser,
  keySucceeds,
  replacesKeyOf,
  sameUserIdentity,
} from '../data/users/signing';
import { type User, Users } from '../data/users/users';
import { writeNotAuthorized, writeNotProven } from '../data/write-check';
import { askBeside } from '../key-resolution/ask-beside';
import { resolveUserRowChange } from '../key-resolution/user-row-guard';
import type { TableWriteCheck } from '../orm/types';

const refusal = (reason: string) => writeNotAuthorized('Users', reason);

/** Alters the incoming row: the caller then stores it with the anchors that were accepted. */
export const checkUser: TableWriteCheck<User> = async (stored, incoming, options) => {
  const { dataContext, recordId } = options;
  if (!dataContext.groupId) return;
  if (!incoming) {
    if (stored?.signature) throw refusal("a signed profile isn't deleted");
    return;
  }
  if (incoming.userId !== recordId) throw refusal('the row names another user');
  if (incoming.signature && !isSelfSignedUser(incoming)) {
    throw refusal("the profile isn't signed by its own key");
  }

  const grantedKey = await findGrantedKey(dataContext, recordId);
  if (grantedKey && !isProfileOf(grantedKey, incoming)) {
    throw refusal('the group has let in this user with another key');
  }
  // Putting in a profile first gives nobody a right to the user.
  const isBinding =
    stored && (grantedKey ? isProfileOf(grantedKey, stored) : sameUserIdentity(stored, incoming));
  const existing = isBinding ? stored : undefined;
  if (existing && replacesKeyOf(existing, incoming)) throw refusal('the user has a newer key');
  // A farewell counts by its key. Under the next one, its sender would be in the group again.
  const isNewKey = existing && !sameUserIdentity(existing, incoming);
  if (isNewKey && (await hasLeftGroup(dataContext, recordId))) {
    throw writeNotProven('Users', 'somebody who has left the group has a new key');
  }
  const personalContext = dataContext.userContext.userDataContext;
  const record = await recordOf(incoming, personalContext);
  const isOwn = recordId === personalContext.userContext.userId;
  // Another key that was let in under our own id is put to the anchors: only their answer warns us of it.
  const isWarning = isOwn && incoming.publicKey === grantedKey;
  if (grantedKey && record && !isWarning && !canJudge(record, incoming, grantedKey)) {
    takeAnchors(incoming, existing ?? (hasSignedUserAnchors(incoming) ? incoming : {}));
  } else {
    // A thief may have signed for one of two successors. So the anchors are asked which is the true one.
    const isRival = existing && grantedKey && !keySucceeds(incoming, existing.publicKey);
    const known = isRival ? { ...existing, publicKey: grantedKey } : existing;
    const change = { existing: known, incoming, personalContext, putToAnchors: askBeside };
    const decision = await resolveUserRowChange(change);
    if (decision.action !== 'apply') {
      // What the anchors have yet to answer is not refused, and so tried again.
      throw decision.action === 'defer' ? new Error(decision.reason) : refusal(decision.reason);
    }
    takeAnchors(incoming, decision.row);
  }

  if (existing?.signature && !incoming.signature) {
    throw refusal("an unsigned profile can't replace a signed one");
  }
};

async function hasLeftGroup(group: DataContext, userId: string): Promise<boolean> {
  const member = await membershipOf(group, userId);
  return !!member && hasLeft(member);
}

/** What we know ourselves of that user, once a stranger's greeting has made way. */
async function recordOf(incoming: User, personal: DataContext): Promise<User | undefined> {
  const record = await Users(personal).get(incoming.userId);
  if (!record || record.signature) return record;
  await dropGreeting(personal, incoming);
  return Users(personal).get(incoming.userId);
}

/**
 * Whether the anchors on our own record can tell anything of this profile. They cannot for somebody else under the same
 * id, nor for the same person after a recovery: then the grant is enough.
 */
function canJudge(record: User, incoming: User, grantedKey: string): boolean {
  if (!record.publicKey || keySucceeds(record, grantedKey)) return true;
  return incoming.publicKey !== grantedKey && keySucceeds(incoming, record.publicKey);
}

function takeAnchors(row: User, { anchors, anchorsSignature }: Partial<User>): void {
  if (anchors) row.anchors = anchors;
  else delete row.anchors;
  if (anchorsSignature) row.anchorsSignature = anchorsSignature;
  else delete row.anchorsSignature;
}
