/*
 * Runs two users' devices against a test cloud service that misbehaves: it delivers old letters a
 * second time, or claims to have taken mail that it drops. The first test removes a member and
 * then replays the letters that led to the admission, expecting that only a fresh approval admits
 * again. The second expects notifications to arrive over the direct link instead. Both replace the
 * service's answers before any peer starts, so that no early call slips past.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import { RELAY_TICKET_CALL } from '../../sdk/services/calls';
import { POST_MAIL_CALL } from '../../sdk/services/mail';
import { GroupMemberRole } from '../../sdk/system/levels';
import { startTestService, type TestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import {
  admit,
  contractOn,
  converged,
  invitesOn,
  newUser,
  type Peer,
  startPeer,
} from '../support/peers';

const { Writer } = GroupMemberRole;

function startUnlisted(t: TestContext, { url }: TestService): Promise<Peer> {
  return startPeer(t, { ...newUser(), isUnlisted: true, servicesUrl: url });
}

/** Answers how to bring somebody the first letter again that they were ever sent. */
function keepLetters(t: TestContext, { letters }: TestService) {
  // Bound before the method is mocked, so that a replay goes straight to the original and is not
  // recorded itself.
  const add = letters.add.bind(letters);
  const kept = new Map<string, Parameters<typeof add>>();
  t.mock.method(letters, 'add', (...letter: Parameters<typeof add>) => {
    const [{ userId }] = letter;
    // Later letters to the same user are passed on but not kept. For the inviter the first one is
    // the join request, for the guest the approval.
    if (!kept.has(userId)) kept.set(userId, letter);
    return add(...letter);
  });
  // Puts the letter back and lets the recipient fetch its mail at once, so the caller can check
  // the outcome without waiting for a delivery. It throws if nobody has written to that user yet.
  return async (recipient: Peer) => {
    assert.ok(await add(...kept.get(recipient.userId)!));
    await invitesOn(recipient).syncMailbox();
  };
}

test('a request and an approval that the service brings again after a removal admit nobody', async (t) => {
  const service = await startTestService(t);
  service.links.answer(RELAY_TICKET_CALL, () => null); // or the approval would come without it
  const bringAgain = keepLetters(t, service);
  const [ann, bob] = await Promise.all([startUnlisted(t, service), startUnlisted(t, service)]);
  for (const peer of [ann, bob]) await eventually(() => peer.call('register'));
  const groupId = await ann.call('createGroup', 'Team');
  const token = (await invitesOn(ann).createGroupInvite({ groupId, mode: 'open' })).invite.url;
  // An invite with a `parentInviteId` came out of another one: here the join request, as opposed
  // to the open invite that Ann created.
  const atAnn = async () =>
    (await invitesOn(ann).listInvites()).invites.find(({ parentInviteId }) => parentInviteId);
  const atBob = async () => (await invitesOn(bob).listInvites()).invites[0]?.status;
  await invitesOn(bob).acceptInvite({ token });
  await eventually(async () => assert.equal(await atBob(), 'accepted'));
  await bob.call('connect', ann.address);
  await converged([ann, bob], 0, groupId);
  // Takes the role away again. Bob's device must know of it before the replay, or the last role it
  // saw would blur the result.
  await ann.call('setRole', groupId, bob.userId);
  await eventually(async () =>
    assert.equal(await bob.call('roleOf', groupId, bob.userId), undefined),
  );

  const roleAtAnn = () => ann.call('roleOf', groupId, bob.userId);
  await bringAgain(ann);
  await bringAgain(bob);
  assert.equal(await roleAtAnn(), undefined);

  // `assert.fail` throws while no request is pending, which makes `eventually` try again;
  // otherwise the row itself is the result.
  const request = await eventually(async () => {
    const row = await atAnn();
    return row?.status === 'pending' ? row : assert.fail();
  });
  // Shows that the replay was refused for want of a new decision, and that Bob is not shut out for
  // good.
  await invitesOn(ann).approveJoinRequest(request);
  await eventually(async () => assert.ok(await roleAtAnn()));
});

test('a notification that the service has taken and dropped arrives once the two are connected', async (t) => {
  const service = await startTestService(t);
  let droppedCount = 0;
  service.links.answer(POST_MAIL_CALL, () => {
    droppedCount++;
    return 'taken' as const;
  });
  const [ann, bob] = await Promise.all([startUnlisted(t, service), startUnlisted(t, service)]);
  const storeId = await ann.call('createGroup', 'Team');
  await admit(ann, storeId, bob, Writer);
  await bob.call('connect', ann.address);
  await converged([ann, bob], 0, storeId);
  // Bob must be down, and Ann must have noticed, before she notifies; over a live link the news
  // would reach him without the service.
  await bob.program.stop('SIGKILL');
  await eventually(async () => assert.deepEqual((await ann.call('status')).links, []));
  const notifications = (peer: Peer) =>
    contractOn<NotificationsContract>(peer, getNotificationsContractDefinition(), { storeId })
      .tools;
  const news = { level: 'quiet', title: 'News', key: 'news' } as const;
  const to = { recipientUserIds: [bob.userId] };
  await notifications(ann).notify({ ...news, ...to });
  await notifications(ann).retractNotifications({ key: news.key, ...to });
  // Reuses the key that was just retracted. The retraction must not swallow this later
  // notification, nor may the first one come back, so Bob ends with exactly one unhandled row.
  await notifications(ann).notify({ ...news, title: 'Later news', ...to });
  // Two notifications and one retraction make three posts, all of them dropped.
  await eventually(() => assert.equal(droppedCount, 3));

  const bobAgain = await startPeer(t, bob);
  await bobAgain.call('connect', ann.address);
  await eventually(async () => {
    const { notifications: rows } = await notifications(bobAgain).listNotifications();
    assert.deepEqual(
      rows.map(({ title, handledAs }) => [title, handledAs]),
      [['Later news', undefined]],
    );
  });
});
