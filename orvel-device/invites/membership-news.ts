import type { UserContext } from '../../sdk/context/user-context';
import {
  authorityOf,
  type GroupAuthority,
  isGroupMember,
} from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipOf,
} from '../../sdk/data/groups/members';
import { hasLeft, isOver } from '../../sdk/data/groups/membership';
import { decisionOf } from '../../sdk/data/groups/signed-membership';
import { versionsOf } from '../../sdk/data/groups/versions-source';
import {
  classifyInvite,
  describeInviteRow,
  nameOfCounterpart,
} from '../../sdk/data/invite-standing';
import { type Invite, Invites } from '../../sdk/data/invites';
import { NOTIFICATION_TITLE_MAX, Notifications } from '../../sdk/data/notifications/notifications';
import { isWelcome } from '../../sdk/data/users/contacts';
import { replacesKeyOf } from '../../sdk/data/users/signing';
import { Allowance } from '../../sdk/util/allowance';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText, joinNames } from '../../sdk/util/text';
import type { NotificationsService } from '../notifications/notifications-service';
import { grantEndedByOthers } from './ended-grant';

/** For each link and contact, and for all strangers together: these can make up any number of names. */
const ANNOUNCED_AN_HOUR = 20;
const HOUR_MS = 3_600_000;

/**
 * Notifies the user of each invite and request that waits for their decision, until they have made
 * it, and of groups that they have lost. Answers how to stop, which completes when nothing is being written any more.
 */
export function announceMembershipNews(
  userContext: UserContext,
  notifications: Pick<NotificationsService, 'notify' | 'retract'>,
): () => Promise<void> {
  const { userId, userDataContext } = userContext;
  const source = { groupId: userId };
  const allowance = new Allowance(ANNOUNCED_AN_HOUR, HOUR_MS);
  // In turn: a notification that came after its retraction would stay.
  const turns = new KeyedQueue();
  const inTurn = (announce: () => Promise<unknown>) => {
    turns
      .run(userId, announce)
      .catch((error) => console.error('[invites] could not announce the news', error));
  };

  /** Several of the user's devices may hear the same news, so each is told `once`. Two lines of `body` are on show. */
  async function tell(key: string, title: string, about: { body?: string; link: string }) {
    const texts = { title: cutText(title, NOTIFICATION_TITLE_MAX), ...about };
    await notifications.notify({ key, once: true, level: 'quiet', ...texts }, source);
  }

  /** Only the program's own: packages and other members choose their keys and links as they like. */
  async function retractAll(keyPrefix: string, link: string): Promise<void> {
    const isAbsent = { $exists: false };
    const byProgram = { ...source, fromUserId: isAbsent, sourcePackageId: isAbsent };
    const open = await Notifications(userDataContext).list({
      ...{ ...byProgram, handledAt: isAbsent, link },
    });
    for (const { key } of open) {
      if (key?.startsWith(keyPrefix)) await notifications.retract({ key }, source);
    }
  }

  async function followInvite(invite: Invite): Promise<void> {
    const key = `invite:${invite.inviteId}`;
    const link = 'identity/activity';
    if (classifyInvite(invite) !== 'attention') return retractAll(key, link);
    if (!allowance.take(await provenSourceOf(invite))) return;
    const { title, detail: body } = describeInviteRow(invite);
    await tell(`${key}${await removalBefore(invite)}`, title, { body, link });
  }

  /** Whoever has a link can ask by it under any name, which must keep nobody else from being announced. */
  async function provenSourceOf({ counterpart, parentInviteId }: Invite): Promise<string> {
    if (parentInviteId) return parentInviteId;
    const isContact = counterpart && (await isWelcome(userDataContext, counterpart));
    return isContact ? counterpart.userId : 'strangers';
  }

  /** Whoever was removed can ask again by the same row, which is news again. */
  async function removalBefore({ groupId = '', counterpart }: Invite): Promise<string> {
    if (!counterpart || !userContext.groupIds().includes(groupId)) return '';
    const member = await membershipOf(userContext.getDataContext(groupId), counterpart.userId);
    return member && isOver(member) ? `:${decisionOf(member).at}` : '';
  }

  /** A role ends by its own row, which is then `removal`, or with the role of whoever gave it. */
  async function tellIfRoleIsLost(groupId: string, removal?: GroupMember): Promise<void> {
    const store = userContext.getDataContext(groupId);
    const authority = await authorityOf(store);
    // The row alone proves nothing: a founder's role, or one from another grant, outlives it.
    const role = authority.roles.get(userId);
    if (role && !(await isLeftToLostKey(authority))) return;
    const own = role
      ? await membershipOf(store, userId)
      : (removal ?? (await grantEndedByOthers(store, userId)));
    if (!own) return;
    const group = await Groups(userDataContext).get(groupId);
    await retractLoss(groupId);
    // The end of an invite back is news too, though the earlier removal stands again.
    const said = await versionsOf(GroupMembers(store), own);
    const key = `removal:${groupId}:${Math.max(...said.map((word) => decisionOf(word).at))}`;
    await tell(key, `You are no longer a member of ${group?.name}`, {
      body: 'What you have of it stays on your devices, but your changes reach nobody.',
      link: `identity/groups/${groupId}`,
    });
  }

  /** After a recovery, when whoever let in the new key has lost the right to, so that an earlier grant counts. */
  async function isLeftToLostKey(authority: GroupAuthority): Promise<boolean> {
    const me = await userContext.getMe();
    if (!me || isGroupMember(authority, me)) return false;
    const { inGroup } = authority.userRows.get(userId) ?? {};
    // It may be this device that has yet to hear of the latest key.
    return !inGroup || !replacesKeyOf(inGroup, me);
  }

  /** Whoever has been let in again must not go on reading that they are out. */
  function retractLoss(groupId: string): Promise<void> {
    return retractAll(`removal:${groupId}:`, `identity/groups/${groupId}`);
  }

  /** An approval brings the membership along, and writes it without an event. */
  async function retractLossIfBack({ groupId = '' }: Invite): Promise<void> {
    if (!userContext.groupIds().includes(groupId)) return;
    const store = userContext.getDataContext(groupId);
    const authority = await authorityOf(store);
    if (!authority.roles.get(userId) || (await isLeftToLostKey(authority))) return;
    await retractLoss(groupId);
  }

  /** The program may have ended after it heard of something, and before it told of it. */
  async function lookForEarlierNews(): Promise<void> {
    for (const groupId of userContext.groupIds()) {
      if (userContext.disposed) return;
      inTurn(async () => {
        const own = await membershipOf(userContext.getDataContext(groupId), userId);
        if (!own || hasLeft(own)) return;
        await tellIfRoleIsLost(groupId, isOver(own) ? own : undefined);
      });
    }
    const waiting = { direction: 'in', status: 'pending' } as const;
    for (const invite of await Invites(userDataContext).list(waiting)) {
      inTurn(() => followInvite(invite));
    }
  }

  /** Two of the user's devices can each let in somebody by a link for one, before they meet. */
  async function tellIfUsedTwice({ parentInviteId = '', groupId, groupName }: Invite) {
    const invites = Invites(userDataContext);
    const link = await invites.get(parentInviteId);
    if (link?.token?.uses !== 1) return;
    const admitted = await invites.list({ parentInviteId, status: 'accepted' });
    if (admitted.length < 2) return;
    const names = admitted.map(nameOfCounterpart).sort();
    await tell(
      `link-used-twice:${parentInviteId}`,
      `A link for one person let in ${names.length}`,
      {
        body: `${joinNames(names)} joined ${groupName} by it, each through another of your devices. Remove whoever you did not mean to let in.`,
        link: `identity/groups/${groupId}`,
      },
    );
  }

  /** A device that has yet to hear of it lets people in by a link that was revoked on another. */
  async function tellIfRevokedBefore(request: Invite) {
    const { inviteId, parentInviteId = '', groupId, groupName, resolvedAt = 0 } = request;
    const link = await Invites(userDataContext).get(parentInviteId);
    if (link?.status !== 'revoked' || !link.resolvedAt || resolvedAt <= link.resolvedAt) return;
    const name = nameOfCounterpart(request);
    await tell(`revoked-link:${inviteId}`, `A revoked link let in ${name}`, {
      body: `Remove them if you did not mean to let them in. They joined ${groupName} through another of your devices, which did not know yet.`,
      link: `identity/groups/${groupId}`,
    });
  }

  const subscriptions = [
    Invites(userDataContext).dataChanged.subscribe(({ op, source: origin, dataObject: invite }) => {
      if (op === 'delete' || invite.direction === 'out') return;
      if (invite.status === 'accepted') inTurn(() => retractLossIfBack(invite));
      // The device that wrote the row tells all of them.
      if (origin !== 'remote') inTurn(() => followInvite(invite));
      else if (invite.groupId && invite.status === 'accepted') {
        inTurn(() => tellIfUsedTwice(invite));
        inTurn(() => tellIfRevokedBefore(invite));
      }
    }),
    userContext.subscribeToDataChangedAcrossAllGroups<GroupMember>(
      groupMembersTableName,
      ({ data: { op, source: origin, dataObject: member } }) => {
        const isOwn = member.userId === userId;
        const isRemoval = isOwn && (op === 'delete' || isOver(member));
        if (isOwn && !isRemoval) inTurn(() => retractLoss(member.groupId));
        if (origin === 'local') return;
        // Nobody's role rests on somebody who is new here, unless their own row says so too.
        if (!isOwn && op === 'insert') return;
        inTurn(() => tellIfRoleIsLost(member.groupId, isRemoval ? member : undefined));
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
