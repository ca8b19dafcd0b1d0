/*
 * Takes one user, bob, through the loss of his key: his first host is killed, a second one
 * recovers the account under a new key, and what was sent to him in between must still arrive.
 * Ada's host stays up as the other side and owns both groups. The order carries the test: letters
 * pile up first, then the key is replaced, then the old memberships are deleted, and after that
 * new invites bring him back. Notifications are sent and read through one helper that talks to a
 * host over its command line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { admit, Host, startWorld } from '../identity/world';
import { openCommandLine } from '../support/command-line';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';

test('whoever lost their key gets what they were sent meanwhile, once they are let in again', async (t) => {
  const world = await startWorld(t);
  // The override reaches the hosts started below, not the world, which is already running by then.
  const env = { ...world.env, ORVEL_RECOVERY_DELAY_MS: '0' };
  const [ada, bob] = [newUser(), newUser()];
  const [adasHost, lost] = await Promise.all([Host.start(t, env, ada), Host.start(t, env, bob)]);
  await world.bindEmail(lost.identity, bob.userId);
  await eventually(() => adasHost.identity.registerWithOrvelServices());
  const { invite } = await adasHost.invites.createContactInvite();
  await lost.invites.acceptInvite({ token: invite.encoded });
  await eventually(async () => assert.ok(await adasHost.call('profile', bob.userId)));
  const groupId = await adasHost.call('createGroup', 'Hers');
  await admit(adasHost, groupId, lost, bob, GroupMemberRole.Writer);
  await lost.connectTo(adasHost);
  await eventually(async () =>
    assert.ok((await adasHost.call('profile', bob.userId, groupId))?.signature),
  );
  // Made under the key that is about to be lost, and kept so that its refusal can be checked near
  // the end.
  const { invite: madeBefore } = await lost.invites.createContactInvite({ profile: true });
  await lost.program.stop('SIGKILL');
  const otherId = await adasHost.call('createGroup', 'Another');
  await adasHost.invites.inviteContactToGroup({ groupId: otherId, userId: bob.userId });

  const notify = async (title: string) => {
    const { tools } = await notificationsOn(adasHost, groupId);
    await tools.notify({ recipientUserIds: [bob.userId], level: 'quiet', title });
  };
  // With pluck the query gives the bare number instead of a row object, so it can be compared with
  // 2 directly.
  const countLetters = () =>
    world.service.database.prepare('SELECT count(*) FROM letters').pluck().get();
  await notify('For the lost key');
  // Two are expected: the invite to the other group and this notification, both sent while bob's
  // host is down.
  await eventually(() => assert.equal(countLetters(), 2));
  // Started without a user, so this host gets its key from the recovery below.
  const fresh = await Host.start(t, env);
  await world.openSession(fresh.identity, bob.userId);
  const { publicKey } = await fresh.identity.recoverKey({ userId: bob.userId });
  await notify('For nobody yet');

  const { call } = await openCommandLine(adasHost.program.home);
  for (const id of [groupId, otherId]) {
    // A row is expected in the second group too, although bob never accepted the invite there.
    const [membership] = await call<{ groupMemberId: string }[]>(
      'tableMethodCall',
      id,
      'GroupMembers',
      'list',
      { userId: bob.userId },
    );
    await call('tableMethodCall', id, 'GroupMembers', 'delete', membership?.groupMemberId);
  }
  // He is no member when his device connects, and with it what waits for him is tried again.
  await fresh.connectTo(adasHost);
  await eventually(async () =>
    assert.equal((await adasHost.call('profile', bob.userId))?.publicKey, publicKey),
  );
  assert.equal(countLetters(), 2, 'the service takes no more for the lost key');
  await adasHost.restart();
  await assert.rejects(
    adasHost.invites.acceptInvite({ token: madeBefore.encoded }),
    /Ask them for a new invite/,
  );
  for (const id of [groupId, otherId]) {
    await adasHost.invites.inviteContactToGroup({ groupId: id, userId: bob.userId });
  }
  // Exactly two, so the earlier invite to the second group must not turn up as a third.
  const offers = await eventually(async () => {
    const { invites } = await fresh.invites.listInvites({ status: 'pending', direction: 'in' });
    assert.equal(invites.length, 2);
    return invites;
  });
  for (const { inviteId } of offers) await fresh.invites.acceptInvite({ inviteId });
  await eventually(async () => {
    const { tools } = await notificationsOn(fresh);
    const { notifications } = await tools.listNotifications();
    // Sorted because the order of arrival is not fixed: 'For nobody yet' comes before 'For the
    // lost key' by its letters.
    const sent = notifications.filter(({ fromUserId }) => fromUserId === ada.userId);
    assert.deepEqual(sent.map(({ title }) => title).sort(), ['For nobody yet', 'For the lost key']);
  });
});

async function notificationsOn({ program }: Host, dataContextId?: string) {
  const { transport } = await openCommandLine(program.home);
  const definition = getNotificationsContractDefinition();
  return createContractConsumer<NotificationsContract>(definition, transport, { dataContextId });
}
