import { dropGreeting, isKnownByGrant } from '../data/users/on-record';
import { isSelfSignedUser, sameUserIdentity } from '../data/users/signing';
import type { User } from '../data/users/users';
import { writeNotAuthorized } from '../data/write-check';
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

  const personalContext = dataContext.userContext.userDataContext;
  await dropGreeting(personalContext, incoming);
  const isReplaceable =
    stored && !sameUserIdentity(stored, incoming) && !(await isKnownByGrant(dataContext, recordId));
  const existing = isReplaceable ? undefined : stored;
  const change = { existing, incoming, personalContext, putToAnchors: askBeside };
  const decision = await resolveUserRowChange(change);
  if (decision.action !== 'apply') {
    // What the anchors have yet to answer is not refused, and so tried again.
    throw decision.action === 'defer' ? new Error(decision.reason) : refusal(decision.reason);
  }
  takeAnchors(incoming, decision.row);

  if (existing?.signature && !incoming.signature) {
    throw refusal("an unsigned profile can't replace a signed one");
  }
};

function takeAnchors(row: User, { anchors, anchorsSignature }: User): void {
  if (anchors) row.anchors = anchors;
  else delete row.anchors;
  if (anchorsSignature) row.anchorsSignature = anchorsSignature;
  else delete row.anchorsSignature;
}
