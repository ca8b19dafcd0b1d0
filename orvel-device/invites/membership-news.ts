import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import {
  authorityOf,
  type GroupAuthority,
  isGroupMember,
} from '../../sdk/data/authority/authority';
import { followerOf } from '../../sdk/data/authority/followers';
import { Groups } from '../../sdk/data/groups/groups';
import {
  type GroupMember,
  GroupMembers,
  groupMembersTableName,
  membershipOf,
} from '../../sdk/data/groups/members';
import { hasLeft, isEndOfInvite, isOver } from '../../sdk/data/groups/membership';
import { pastVersionsOf } from '../../sdk/data/groups/versions-source';
import {
  classifyInvite,
  describeInviteRow,
  nameOfCounterpart,
} from '../../sdk/data/invite-standing';
import { type Invite, Invites } from '../../sdk/data/invites';
import {
  NOTIFICATION_TITLE_MAX,
  type NotificationRow,
  Notifications,
} from '../../sdk/data/notifications/notifications';
import { Packages } from '../../sdk/data/packages/packages';
import { timeSaid } from '../../sdk/data/signing/signed-after';
import { isWelcome } from '../../sdk/data/users/contacts';
import { replacesKeyOf } from '../../sdk/data/users/signing';
import { Users } from '../../sdk/data/users/users';
import type { DataFilter } from '../../sdk/orm/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { Allowance } from '../../sdk/util/allowance';
import { groupBy } from '../../sdk/util/group-by';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText, joinNames } from '../../sdk/util/text';
import type { NotificationsService } from '../notifications/notifications-service';
import type { CommitSummary } from '../store/commit';
import { trackedStoreOf } from '../store/past-versions';
import { grantEndedByOthers } from './ended-grant';
import { findDoubtfulGuests } from './lost-roles';
import { findUnheardApp, findUnheardDecision, outlivesLaterWord } from './unheard-decisions';

/** For each link and contact, and for all strangers together: these can make up any number of names. */
const ANNOUNCED_AN_HOUR = 20;
const HOUR_MS = 3_600_000;

type RecordIds = CommitSummary['recordIdsByTableName'];

/**
 * Notifies the user of each invite and request that waits for their decision, until they have made
 * it, of groups that they have lost or can only read now, and of members about whom they should decide.
 * Answers how to stop, which completes when nothing is being written any more.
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
  const followed = new WeakSet<DataContext>();
  const toReview = new WeakSet<DataContext>();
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

  /** Of the program's own, latest first: packages and other members choose their keys and links as they like. */
  function listTold(filter: DataFilter): Promise<NotificationRow[]> {
    const isAbsent = { $exists: false };
    const byProgram = { ...source, fromUserId: isAbsent, sourcePackageId: isAbsent };
    const sortBy = ['-createdAt'];
    return Notifications(userDataContext).list({ ...filter, ...byProgram }, { sortBy });
  }

  async function isTold(key: string): Promise<boolean> {
    return (await listTold({ key })).length > 0;
  }

  async function followInvite(invite: Invite): Promise<void> {
    const key = `invite:${invite.inviteId}`;
    const link = 'identity/activity';
    if (classifyInvite(invite) !== 'attention') return retractAll(key, link);
    const newsKey = `${key}${await removalBefore(invite)}`;
    if ((await isTold(newsKey)) || !allowance.take(await provenSourceOf(invite))) return;
    const { title, detail } = describeInviteRow(invite);
    // Another Admin may let them in before they answer, and the text stays as it is: Activity tells what is offered.
    await tell(newsKey, title, { body: invite.mode === 'direct' ? undefined : detail, link });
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
    return member && isOver(member) ? `:${member.signedAt}` : '';
  }

  /** A role ends by its own row, which is then `removal`, or with the role of whoever gave it. */
  async function tellIfRoleIsLost(
    groupId: string,
    roleBefore: GroupMemberRole,
    removal?: GroupMember,
  ): Promise<void> {
    const store = userContext.getDataContext(groupId);
    const authority = await authorityOf(store);
    // The row alone proves nothing: a founder's role, or one from another grant, outlives it.
    const role = authority.roles.get(userId);
    if (role && !(await isLeftToLostKey(authority))) {
      const { Reader, Writer } = GroupMemberRole;
      if (role === Reader && roleBefore >= Writer) await tellThatTheyOnlyRead(store);
      return;
    }
    const own = role
      ? await membershipOf(store, userId)
      : (removal ?? (await grantEndedByOthers(store, userId)));
    if (!own) return;
    const group = await Groups(userDataContext).get(groupId);
    const endedAt = await endOfLatestGrant(store, own);
    const link = `identity/groups/${groupId}`;
    await retractAll(`reading:${groupId}:`, link);
    if (await knowThatTheyAreOut(own, endedAt)) return;
    await tell(`removal:${groupId}:${endedAt}`, `You are no longer a member of ${group?.name}`, {
      body: 'What you have of it stays on your devices, but your changes reach nobody.',
      link,
    });
  }

  /** An earlier removal stands again when whoever had let them in since has lost the right to. What ends then is that. */
  async function endOfLatestGrant(store: DataContext, own: GroupMember): Promise<number> {
    const past = await pastVersionsOf(GroupMembers(store), own.groupMemberId);
    const grants = past.filter((version) => !isOver(version));
    return Math.max(...[own, ...grants].map(timeSaid));
  }

  /**
   * Others may sign for it once more, when whoever gave the role has left. And whoever has read that they are out loses
   * nothing more by the end of an invite back that came to nothing. Any other end of what they were given since is news:
   * they had the group back at once, and may have worked in it without ever answering the invite.
   */
  async function knowThatTheyAreOut(own: GroupMember, endedAt: number): Promise<boolean> {
    const { groupId } = own;
    const [prefix, link] = [`removal:${groupId}:`, `identity/groups/${groupId}`];
    const loss = (await listTold({ link })).find(({ key }) => key?.startsWith(prefix));
    if (!loss?.handledAt) return loss !== undefined;
    const wereBack = loss.handledAs === 'retracted';
    if (wereBack && !loss.seenAt) return false;
    if (!isEndOfInvite(own)) return !wereBack && endedAt <= Number(loss.key?.slice(prefix.length));
    const since = { direction: 'in', groupId, createdAt: { $gt: loss.createdAt } } as const;
    return (await Invites(userDataContext).count({ ...since, status: 'accepted' })) === 0;
  }

  /** Their device shows what it has written meanwhile, and no other ever takes it. */
  async function tellThatTheyOnlyRead(store: DataContext): Promise<void> {
    const groupId = store.dataContextId;
    const own = await membershipOf(store, userId);
    const group = await Groups(userDataContext).get(groupId);
    await tell(`reading:${groupId}:${own?.signedAt}`, `You can now only read in ${group?.name}`, {
      body: 'What you wrote there and nobody had received by then stays on your devices, and reaches nobody while you are a Reader.',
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

  /** Whoever has been let in again, or may write again, must not go on reading that it is not so. */
  async function retractLosses({ groupId, role }: GroupMember): Promise<void> {
    const outdated = role >= GroupMemberRole.Writer ? ['removal', 'reading'] : ['removal'];
    for (const loss of outdated) {
      await retractAll(`${loss}:${groupId}:`, `identity/groups/${groupId}`);
    }
  }

  /** An approval brings the membership along, and writes it without an event. */
  async function retractLossesIfBack({ groupId = '' }: Invite): Promise<void> {
    if (!userContext.groupIds().includes(groupId)) return;
    const store = userContext.getDataContext(groupId);
    const authority = await authorityOf(store);
    if (!authority.roles.get(userId) || (await isLeftToLostKey(authority))) return;
    const own = await membershipOf(store, userId);
    if (own) await retractLosses(own);
  }

  async function retractAll(keyPrefix: string, link: string): Promise<void> {
    for (const key of await openKeys(keyPrefix, link)) await notifications.retract({ key }, source);
  }

  async function openKeys(prefix: string, link: string): Promise<string[]> {
    const open = await listTold({ handledAt: { $exists: false }, link });
    return open.flatMap(({ key }) => (key?.startsWith(prefix) ? key : []));
  }

  /** The program may have ended after it heard of something, and before it told of it. */
  async function lookForEarlierNews(): Promise<void> {
    for (const groupId of userContext.groupIds()) {
      if (userContext.disposed) return;
      // The store of one group may be damaged.
      await lookForEarlierNewsOf(groupId).catch((error) =>
        console.error(`[invites] could not look for earlier news of ${groupId}`, error),
      );
    }
    const waiting = { direction: 'in', status: 'pending' } as const;
    for (const invite of await Invites(userDataContext).list(waiting)) {
      inTurn(() => followInvite(invite));
    }
  }

  async function lookForEarlierNewsOf(groupId: string): Promise<void> {
    const store = userContext.getDataContext(groupId);
    await followDecisions(store);
    tellOfUnheard(store, await latestRecordIds(store));
    const own = await membershipOf(store, userId);
    const removal = own && isOver(own) ? own : undefined;
    if (own && !hasLeft(own))
      inTurn(() => tellIfRoleIsLost(groupId, GroupMemberRole.None, removal));
  }

  function tellOfUnheard(store: DataContext, recordIdsByTableName: RecordIds): void {
    for (const groupMemberId of recordIdsByTableName.get(groupMembersTableName) ?? [])
      inTurn(() => tellIfUnheard(store, groupMemberId));
    for (const packageId of recordIdsByTableName.get(Packages(store).tableName) ?? [])
      inTurn(() => tellIfAppIsUnheard(store, packageId));
  }

  /** Two Admins who are apart can each decide what the other would not have. */
  async function tellIfUnheard(store: DataContext, groupMemberId: string): Promise<void> {
    const decision = await findUnheardDecision(store, groupMemberId);
    if (!decision || !allowance.take(groupMemberId)) return;
    const groupId = store.dataContextId;
    // Whoever was never in the group has no profile there.
    const nameOf = async (id: string) =>
      ((await Users(store).get(id)) ?? (await Users(userDataContext).get(id)))?.name ?? 'Somebody';
    const [name, admin] = [await nameOf(decision.userId), await nameOf(decision.adminId)];
    const group = (await Groups(userDataContext).get(groupId))?.name;
    const isOwn = decision.adminId === userId;
    const { title, body } = {
      out: {
        title: `${name} is not in ${group}`,
        body: isOwn
          ? 'Ask an Admin to invite them if they should stay. You had let them in, and were no Admin any more when others heard of it.'
          : `Invite them if they should stay. ${admin} had let them in, and lost that role before your device had heard of it.`,
      },
      removed: {
        title: `${name} is not in ${group}`,
        body: `Invite them if they should stay. ${admin} had removed them before you gave them another role, and your device had yet to hear of it.`,
      },
      back: {
        title: `${name} is in ${group} again`,
        body: `Remove them again if they should stay out. ${admin} gave them a role, perhaps without having heard that you had removed them.`,
      },
      in: {
        title: `${name} is still in ${group}`,
        body: isOwn
          ? 'Ask an Admin to remove them if they should be out. You had removed them, and were no Admin any more when others heard of it.'
          : `Remove them if they should be out. ${admin} had removed them, and lost that role before your device had heard of it.`,
      },
    }[decision.outcome];
    const key = `${decision.outcome}:${groupId}:${decision.userId}:${decision.signedAt}`;
    await tell(key, title, { body, link: `identity/groups/${groupId}` });
  }

  /** The same for an app that one of them has added or changed. */
  async function tellIfAppIsUnheard(store: DataContext, packageId: string): Promise<void> {
    const app = await findUnheardApp(store, packageId);
    if (!app || !allowance.take(app.adminId)) return;
    const groupId = store.dataContextId;
    const group = (await Groups(userDataContext).get(groupId))?.name;
    const admin = (await Users(store).get(app.adminId))?.name ?? 'Somebody';
    const [done, wish] = app.isHere ? ['changed', 'changed again'] : ['added', 'added again'];
    const title = app.isHere
      ? `${app.name} is as it was before in ${group}`
      : `${app.name} is not in ${group}`;
    await tell(`app:${groupId}:${packageId}:${app.signedAt}`, title, {
      body:
        app.adminId === userId
          ? `Ask an Admin if it should be ${wish}. You had ${done} it, and are no Admin any more.`
          : `Have it ${wish} if you want that. ${admin} had ${done} it, and lost that role before your device had heard of it.`,
      link: `identity/groups/${groupId}`,
    });
  }

  /** Whoever has lost a role has the open links still, which ask nobody until their maker's device has heard of it. */
  async function tellOfDoubtfulGuests(store: DataContext): Promise<void> {
    const groupId = store.dataContextId;
    for (const { guest, lost } of await findDoubtfulGuests(store)) {
      const key = `doubtful-guest:${guest.inviteId}`;
      if ((await isTold(key)) || !allowance.take(groupId)) continue;
      const name = nameOfCounterpart(guest);
      const loser = (await Users(store).get(lost.userId))?.name ?? 'Somebody';
      const loss = lost.isRemoved ? 'was out of the group' : 'had been given a lower role';
      await tell(key, `Do you know ${name} in ${guest.groupName}?`, {
        body: `Remove them if you do not. They joined by an open link when ${loser} ${loss}, of which your device had not heard. Whoever has the link can use it under any name.`,
        link: `identity/groups/${groupId}`,
      });
    }
  }

  /** Nobody must go on reading an advice that they have followed, on whatever device, or that another Admin has. */
  function reviewAdvice(store: DataContext): void {
    if (toReview.has(store)) return; // many members may be written at once
    toReview.add(store);
    inTurn(async () => {
      toReview.delete(store);
      for (const key of await openKeys('', `identity/groups/${store.dataContextId}`)) {
        if (await isFollowed(store, key)) await notifications.retract({ key }, source);
      }
    });
  }

  async function isFollowed(store: DataContext, key: string): Promise<boolean> {
    const [advice, id = '', aboutUserId = '', signedAt] = key.split(':');
    const invites = Invites(userDataContext);
    switch (advice) {
      case 'out':
      case 'removed':
        return isByNow('in', store, aboutUserId, Number(signedAt));
      case 'back':
      case 'in':
        return isByNow('out', store, aboutUserId, Number(signedAt));
      case 'app': {
        const app = await Packages(store).get(aboutUserId);
        return (app?.signedAt ?? 0) >= Number(signedAt);
      }
      case 'doubtful-guest':
      case 'revoked-link':
        return isByNow('out', store, (await invites.get(id))?.counterpart?.userId);
      case 'link-used-twice': {
        const admitted = await invites.list({ parentInviteId: id, status: 'accepted' });
        const areOut = await Promise.all(
          admitted.map(({ counterpart }) => isByNow('out', store, counterpart?.userId)),
        );
        return areOut.filter((isOut) => !isOut).length < 2;
      }
      default:
        return false;
    }
  }

  /**
   * By a word other than the one told of, or by that one, once what had overruled it does not count any more: this device
   * may have yet to hear why another told of it.
   */
  async function isByNow(standing: 'in' | 'out', store: DataContext, id = '', toldOfAt?: number) {
    const member = await membershipOf(store, id);
    if (!member) return false;
    if (member.signedAt === toldOfAt && !(await outlivesLaterWord(store, member))) return false;
    return Boolean((await authorityOf(store)).roles.get(id)) === (standing === 'in');
  }

  /** By the store's commits: a grant that does not count is kept, but no row is written and no event tells of it. */
  async function followDecisions(store: DataContext): Promise<void> {
    if (followed.has(store)) return;
    followed.add(store);
    const tracked = await trackedStoreOf(GroupMembers(store));
    const stop = tracked?.onCommit(({ recordIdsByTableName, isLocal }) => {
      if (recordIdsByTableName.has(Packages(store).tableName)) reviewAdvice(store);
      if (isLocal) return;
      tellOfUnheard(store, recordIdsByTableName);
      if (!recordIdsByTableName.has(groupMembersTableName)) return;
      inTurn(async () => {
        const ownRole = (await authorityOf(store)).roles.get(userId) ?? GroupMemberRole.None;
        if (ownRole >= GroupMemberRole.Admin) await tellOfDoubtfulGuests(store);
      });
    });
    if (stop) stops.push(stop);
    inTurn(() => tellOfDoubtfulGuests(store)); // of whom it had heard before
    reviewAdvice(store);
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
      if (invite.status === 'accepted') inTurn(() => retractLossesIfBack(invite));
      // The device that wrote the row tells all of them.
      if (origin !== 'remote') inTurn(() => followInvite(invite));
      else if (invite.groupId && invite.status === 'accepted') {
        inTurn(() => tellIfUsedTwice(invite));
        inTurn(() => tellIfRevokedBefore(invite));
        if (userContext.groupIds().includes(invite.groupId)) {
          const store = userContext.getDataContext(invite.groupId);
          inTurn(() => tellOfDoubtfulGuests(store));
        }
      }
    }),
    userContext.subscribeToDataChangedAcrossAllGroups<GroupMember>(
      groupMembersTableName,
      (change) => {
        const { op, source: origin, dataObject: member } = change.data;
        const store = change.dataContext;
        if (!followed.has(store)) inTurn(() => followDecisions(store));
        reviewAdvice(store);
        const isOwn = member.userId === userId;
        const isRemoval = isOwn && (op === 'delete' || isOver(member));
        if (isOwn && !isRemoval) inTurn(() => retractLosses(member));
        if (origin === 'local') return;
        // Nobody's role rests on somebody who is new here, unless their own row says so too.
        if (!isOwn && op === 'insert') return;
        const { latest } = followerOf(store);
        const roleBefore = latest.roles.get(userId) ?? GroupMemberRole.None;
        inTurn(() => tellIfRoleIsLost(member.groupId, roleBefore, isRemoval ? member : undefined));
      },
    ),
  ];
  const stops: (() => void)[] = subscriptions.map(
    (subscription) => () => void subscription.unsubscribe(),
  );
  const search = lookForEarlierNews().catch((error) => {
    console.error('[invites] could not look for earlier news', error);
  });
  return async () => {
    await search;
    for (const stop of stops) stop();
    return turns.idle();
  };
}

/** Those of the last hour in which the store took anything: the program may have ended before it told of them. */
async function latestRecordIds(group: DataContext): Promise<RecordIds> {
  const { log } = (await trackedStoreOf(GroupMembers(group))) ?? {};
  const tableNames = [groupMembersTableName, Packages(group).tableName];
  const changes = await log?.table.list({
    tableName: { $in: tableNames },
    appliedAt: { $gte: log.latestAppliedAt() - HOUR_MS },
  });
  const byTableName = groupBy(changes ?? [], ({ tableName }) => tableName);
  return new Map(
    [...byTableName].map(([name, ofTable]) => [name, new Set(ofTable.map((it) => it.recordId))]),
  );
}
