import type { UserContext } from '../../sdk/context/user-context';
import { authorityOf } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import {
  type GroupMember,
  groupMembersTableName,
  membershipOf,
} from '../../sdk/data/groups/members';
import { hasLeft } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import { classifyInvite, describeInviteRow } from '../../sdk/data/invite-standing';
import { type Invite, type InviteStatus, Invites } from '../../sdk/data/invites';
import { NOTIFICATION_TITLE_MAX, Notifications } from '../../sdk/data/notifications/notifications';
import { GroupMemberRole } from '../../sdk/system/levels';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText } from '../../sdk/util/text';
import type { NotificationsService } from '../notifications/notifications-service';

const ANSWERS: Partial<Record<InviteStatus, string>> = {
  accepted: 'Accepted',
  declined: 'Declined',
};

/**
 * Notifies the user of each invite and request that waits for their decision, until they have made it, of the answers
 * to their own requests, and of groups that they have lost, or may only read now. Answers how to stop, which completes
 * when nothing is being written any more.
 */
export function announceMembershipNews(
  userContext: UserContext,
  notifications: Pick<NotificationsService, 'notify' | 'retract'>,
): () => Promise<void> {
  const { userId, userDataContext } = userContext;
  const source = { groupId: userId };
  // Runs one step after another: a notification that came after its retraction would stay.
  const turns = new KeyedQueue();
  const inTurn = (announce: () => Promise<unknown>) => {
    turns
      .run(userId, announce)
      .catch((error) => console.error('[invites] could not announce the news', error));
  };

  /** Several of the user's devices may hear the same news, so each is told `once`. */
  async function tell(key: string, title: string, about: { body?: string; link: string }) {
    const texts = { title: cutText(title, NOTIFICATION_TITLE_MAX), ...about };
    await notifications.notify({ key, once: true, level: 'quiet', ...texts }, source);
  }

  async function followInvite(invite: Invite): Promise<void> {
    const { inviteId, groupId, note, recipientUserId, resolvedAt, status } = invite;
    const key = `invite:${inviteId}`;
    const { title, detail } = describeInviteRow(invite);
    const isIn = groupId && status === 'accepted';
    const link = isIn ? `identity/groups/${groupId}` : 'identity/activity';
    if (classifyInvite(invite) === 'attention') return tell(key, title, { body: detail, link });
    await notifications.retract({ key }, source);
    const answer = recipientUserId && ANSWERS[status];
    const about = { body: note ?? answer, link };
    if (answer) await tell(`answer:${inviteId}:${resolvedAt?.getTime()}`, title, about);
  }

  /** `lost` is the user's own row, once it is gone with the role of whoever had signed it. */
  async function followOwnRole(groupId: string, lost?: GroupMember): Promise<void> {
    if (!userContext.groupIds().includes(groupId)) return;
    const store = userContext.getDataContext(groupId);
    const link = `identity/groups/${groupId}`;
    // The group's authority tells, not the row: a founder's role outlives that, and a role can end with that of whoever
    // gave it.
    const role = (await authorityOf(store)).roles.get(userId);
    const own = (await membershipOf(store, userId)) ?? lost;
    const { at, change } = decisionOf(own ?? {});
    // They may have written offline before they heard of it, and their own window goes on showing that.
    const isMadeReader = role === GroupMemberRole.Reader && change > 0;
    if (role && !isMadeReader) return retractLosses(link);
    if (!own || hasLeft(own)) return;
    const key = `removal:${groupId}:${at}:${change}`;
    await retractLosses(link, key);
    const group = await Groups(userDataContext).get(groupId);
    const title = `You ${role ? 'can now only read in' : 'are no longer a member of'} ${group?.name}`;
    const body = 'What you have of it stays on your devices, but your changes reach nobody.';
    await tell(key, title, { body, link });
  }

  /**
   * Takes back what the user reads of earlier losses, but not `latest`: that would end in the same millisecond in which it
   * comes again, and so for good.
   */
  async function retractLosses(link: string, latest?: string): Promise<void> {
    const isAbsent = { $exists: false };
    const told = { ...source, link, handledAt: isAbsent, sourcePackageId: isAbsent };
    for (const { key } of await Notifications(userDataContext).list(told)) {
      if (key?.startsWith('removal:') && key !== latest) {
        await notifications.retract({ key }, source);
      }
    }
  }

  /** The program may have ended after it heard of something, and before it told of it. */
  async function lookForEarlierNews(): Promise<void> {
    for (const groupId of userContext.groupIds()) inTurn(() => followOwnRole(groupId));
    const waiting = { direction: 'in', status: 'pending' } as const;
    for (const invite of await Invites(userDataContext).list(waiting)) {
      inTurn(() => followInvite(invite));
    }
  }

  const subscriptions = [
    Invites(userDataContext).dataChanged.subscribe(({ op, source: origin, dataObject: invite }) => {
      if (op === 'delete' || invite.direction === 'out') return;
      // A row from another device is passed over: that one tells all of the user's devices.
      if (origin !== 'remote') inTurn(() => followInvite(invite));
      // An approval brings the membership along, and writes it without an event.
      const { groupId, status } = invite;
      if (groupId && status === 'accepted') inTurn(() => followOwnRole(groupId));
    }),
    userContext.subscribeToDataChangedAcrossAllGroups<GroupMember>(
      groupMembersTableName,
      ({ data: { op, dataObject: member } }) => {
        const isOwn = member.userId === userId;
        // A member who is new here has let in nobody yet, so the user's own role cannot have changed by them.
        if (!isOwn && op === 'insert') return;
        const lost = isOwn && op === 'delete' ? member : undefined;
        inTurn(() => followOwnRole(member.groupId, lost));
      },
    ),
  ];
  const search = lookForEarlierNews().catch((error) => {
    console.error('[invites] could not look for earlier news', error);
  });
  return async () => {
    await search;
    for (const subscription of subscriptions) subscription.unsubscribe();
    return turns.idle();
  };
}
