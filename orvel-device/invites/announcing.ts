import type { UserContext } from '../../sdk/context/user-context';
import { classifyInvite, describeInviteRow } from '../../sdk/data/invite-standing';
import { type Invite, Invites } from '../../sdk/data/invites';
import { NOTIFICATION_TITLE_MAX } from '../../sdk/data/notifications/notifications';
import { Allowance } from '../../sdk/util/allowance';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText } from '../../sdk/util/text';
import type { NotificationsService } from '../notifications/notifications-service';

/** Whoever has a link to a group can ask to join it under any number of made-up names. */
const ANNOUNCED_AN_HOUR = 20;
const HOUR_MS = 3_600_000;

/**
 * Notifies the user of each invite and request that waits for their decision, until they have made
 * it. Answers how to stop, which completes when nothing is being written any more.
 */
export function announceInvites(
  { userId, userDataContext }: UserContext,
  notifications: Pick<NotificationsService, 'notify' | 'retract'>,
): () => Promise<void> {
  const allowance = new Allowance(ANNOUNCED_AN_HOUR, HOUR_MS);
  // In turn: a notification that came after its retraction would stay.
  const turns = new KeyedQueue();
  const source = { groupId: userId };

  async function follow(invite: Invite): Promise<void> {
    const key = `invite:${invite.inviteId}`;
    if (classifyInvite(invite) !== 'attention') {
      await notifications.retract({ key }, source);
      return;
    }
    if (!allowance.take(userId)) return;
    const { title, detail: body } = describeInviteRow(invite);
    await notifications.notify(
      {
        key,
        // Several of the user's devices may have been handed the same invite.
        once: true,
        level: 'quiet',
        title: cutText(title, NOTIFICATION_TITLE_MAX),
        body,
        link: 'identity/activity',
        expiresAt: invite.expiresAt.getTime(),
      },
      source,
    );
  }

  const changes = Invites(userDataContext).dataChanged.subscribe((change) => {
    const { op, source: origin, dataObject: invite } = change;
    // The device that wrote the row tells all of them.
    if (op === 'delete' || origin === 'remote' || invite.direction === 'out') return;
    turns
      .run(userId, () => follow(invite))
      .catch((error) => console.error('[invites] could not announce one', error));
  });
  return () => {
    changes.unsubscribe();
    return turns.idle();
  };
}
