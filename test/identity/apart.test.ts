/*
 * Checks that users who cannot dial each other still catch up through the service after one or
 * both have replaced their keys. Devices are stopped with SIGKILL and walled off, so timing
 * decides who has heard of which key. The first test works with members of a group; the others
 * begin with startContactsApart, which yields two contacts, one with a bound email. What arrives
 * by itself is awaited with eventually, often around pendingInvites, which throws until the count
 * is right.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createInviteToken, encodeInviteToken, newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole } from '../../sdk/system/levels';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { approve, Host, startWorld } from './world';

test('two members whose devices cannot dial each other meet again, whoever of them has replaced the key', async (t) => {
  const world = await startWorld(t);
  const [ada, bob, founder] = [newUser(), newUser(), newUser()];
  const [adasHost, bobsHost, foundersHost] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env, bob),
    Host.start(t, world.env, founder),
  ]);
  const pair = [
    { host: adasHost, ...ada },
    { host: bobsHost, ...bob },
  ];
  const groupId = await foundersHost.call('createGroup', 'Theirs');
  for (const { host, userId } of pair) await world.bindEmail(host.identity, userId);
  // An approval brings the profiles of those who have already joined. These two shall know each other through the group
  // alone, unless they meet before they are stopped below, as on a busy machine.
  const joins = [];
  for (const { host, ...user } of pair) {
    // The approvals are made for both before either joins; the joins are kept as functions and run
    // afterwards.
    const approval = await approve(foundersHost, groupId, user, GroupMemberRole.Writer);
    joins.push(() => host.call('join', approval));
  }
  for (const join of joins) await join();
  for (const { host } of pair) await host.connectTo(foundersHost);
  for (const [host, other] of [
    [adasHost, bob],
    [bobsHost, ada],
  ] as const) {
    // Each has to hold the other's anchors from the group before everything is stopped, as the
    // founder's device stays down from then on.
    await eventually(async () =>
      assert.ok((await host.call('profile', other.userId, groupId))?.anchors),
    );
  }
  const stopBoth = () => Promise.all(pair.map(({ host }) => host.program.stop('SIGKILL')));
  // The founder goes down as well, or news of a key could pass through that device.
  await foundersHost.program.stop('SIGKILL');
  await stopBoth();
  for (const { host } of pair) await host.wallOff(t);

  // In the first round Ada alone rotates, in the second both do, so she is on her third key by the
  // end.
  for (const rotating of [pair.slice(0, 1), pair]) {
    for (const { host, userId } of rotating) {
      // One device runs at a time: each is killed before the next starts, so no key change is seen
      // as it happens.
      await host.restart();
      await world.openSession(host.identity, userId);
      await host.restartBy(() => host.identity.rotateKey());
      await host.program.stop('SIGKILL');
    }
    await Promise.all(pair.map(({ host }) => host.restart()));
    // The name differs per round, 'Ada after 1' and then 'Ada after 2', so a profile left from the
    // round before cannot satisfy the check.
    const name = `Ada after ${rotating.length}`;
    await adasHost.call('introduce', name);
    await eventually(async () =>
      assert.equal((await bobsHost.call('profile', ada.userId, groupId))?.name, name),
    );
    await stopBoth();
  }
});

test('a contact who has replaced the key since we last met gets an invite that they can open', async (t) => {
  const { world, bob, adasHost, bobsHost } = await startContactsApart(t);
  // Ada's host is down during the rotation and comes back knowing the earlier key. The invite she
  // then sends has to be sealed for the new one, or Bob could not open it.
  await adasHost.program.stop('SIGKILL');
  await world.openSession(bobsHost.identity, bob.userId);
  await bobsHost.restartBy(() => bobsHost.identity.rotateKey());
  await adasHost.restart();
  const groupId = await adasHost.call('createGroup', 'Theirs');
  await adasHost.invites.inviteContactToGroup({ groupId, userId: bob.userId });
  const [inviteId] = await eventually(() => pendingInvites(bobsHost, 1));
  const { result } = await bobsHost.invites.acceptInvite({ inviteId });
  assert.equal(result.status, 'accepted');
});

test('what was sealed for a key before its user replaced it still arrives, and can be accepted', async (t) => {
  const { world, bob, adasHost, bobsHost } = await startContactsApart(t);
  const invite = async (name: string) => {
    const groupId = await adasHost.call('createGroup', name);
    await adasHost.invites.inviteContactToGroup({ groupId, userId: bob.userId });
    return groupId;
  };
  const shownBefore = await invite('On his screen');
  // This invite has to reach Bob's device before the rotation; the next is sent while his device
  // is down and waits at the service.
  await eventually(() => pendingInvites(bobsHost, 1));
  const { invite: link } = await bobsHost.invites.createContactInvite({ profile: true });

  await bobsHost.program.stop('SIGKILL');
  const waiting = await invite('At the service');
  const { database } = world.service;
  // Held back, as if it had come while the key was being replaced.
  database.exec("UPDATE letters SET kind = 'held'");
  await bobsHost.restart();
  await world.openSession(bobsHost.identity, bob.userId);
  // The letter is released inside the callback, after the rotation, so it arrives sealed for a key
  // that has just been retired.
  await bobsHost.restartBy(async () => {
    await bobsHost.identity.rotateKey();
    database.exec("UPDATE letters SET kind = 'invite'");
  });

  // Two are expected: the one received before the rotation and the one that was held back.
  for (const inviteId of await eventually(() => pendingInvites(bobsHost, 2))) {
    await bobsHost.invites.acceptInvite({ inviteId });
  }
  // The new name must show up at Ada's in both groups, which proves that accepting made him a
  // working member of each.
  await bobsHost.call('introduce', 'Bob within');
  for (const groupId of [shownBefore, waiting]) {
    await eventually(async () =>
      assert.equal((await adasHost.call('profile', bob.userId, groupId))?.name, 'Bob within'),
    );
  }
  const carolsHost = await Host.start(t, world.env, newUser());
  await carolsHost.invites.acceptInvite({ token: link.encoded });
  // Carol's link was made before the rotation. Each attempt syncs her mailbox and then looks for
  // her request at Bob's, where it is the single pending one, as the other two have been accepted.
  await eventually(async () => {
    await carolsHost.invites.syncMailbox();
    await pendingInvites(bobsHost, 1);
  });
});

test('whoever knows the new key of a contact can still accept what that one offered before', async (t) => {
  const { world, bob, adasHost, bobsHost } = await startContactsApart(t);
  const { invites } = bobsHost;
  const found = (name: string) => bobsHost.call('createGroup', name);
  const [open, asked] = [await found('Open'), await found('Asked')];
  const { userId } = (await adasHost.call('record'))!;
  await invites.inviteContactToGroup({ groupId: await found('On her screen'), userId });
  await eventually(() => pendingInvites(adasHost, 1));
  // The first invite is already on Ada's device; stopping her here leaves the second one under way
  // while Bob rotates.
  await adasHost.program.stop('SIGKILL');
  await invites.inviteContactToGroup({ groupId: await found('Under way'), userId });
  // One link of each sort is made before the rotation: to a contact, to an open group, and to a
  // group that needs approval.
  const links = [
    await invites.createContactInvite(),
    await invites.createGroupInvite({ groupId: open, mode: 'open' }),
    await invites.createGroupInvite({ groupId: asked, mode: 'approve' }),
  ].map(({ invite }) => invite);
  await world.openSession(bobsHost.identity, bob.userId);
  const { newPublicKey } = await bobsHost.restartBy(() => bobsHost.identity.rotateKey());
  await adasHost.restart();
  // She hears of the key by inviting him.
  const groupId = await adasHost.call('createGroup', 'Hers');
  await adasHost.invites.inviteContactToGroup({ groupId, userId: bob.userId });
  // The profile is read without waiting, as the invite has to have brought the new key by the time
  // it returns.
  assert.equal((await adasHost.call('profile', bob.userId))?.publicKey, newPublicKey);

  for (const inviteId of await eventually(() => pendingInvites(adasHost, 2))) {
    await adasHost.invites.acceptInvite({ inviteId });
  }
  for (const { encoded } of links) await adasHost.invites.acceptInvite({ token: encoded });
  // The failed assertion makes eventually try again until the request for the group that needs
  // approval appears.
  const request = await eventually(async () => {
    const { invites: rows } = await bobsHost.invites.listInvites({ status: 'pending' });
    return rows.find((row) => row.groupId === asked && row.parentInviteId) ?? assert.fail();
  });
  await bobsHost.invites.approveJoinRequest(request);
  await eventually(async () => {
    await adasHost.invites.syncMailbox();
    const { invites: rows } = await adasHost.invites.listInvites({ direction: 'in' });
    // Comparing sets ignores how many invites there are: it passes once none of the incoming ones
    // has another status.
    assert.deepEqual(new Set(rows.map(({ status }) => status)), new Set(['accepted']));
  });

  // A thief of the earlier key gets no answer to a link of their own.
  const { signature: _, ...offer } = links[0]!.token;
  // The offer is copied from the contact link with a fresh nonce and signed with the key Bob had
  // at first, which is no longer his.
  const forged = createInviteToken({ ...offer, nonce: newInviteNonce() }, bob.keys.secretKey);
  await adasHost.invites.acceptInvite({ token: encodeInviteToken(forged) });
  const { invites: unanswered } = await adasHost.invites.listInvites({ status: 'pending' });
  const asks = unanswered.find(({ nonce }) => nonce === forged.nonce)?.counterpart;
  // Ada's request stays pending and is directed to Bob's new key, not to the one that signed the
  // link.
  assert.equal(asks?.publicKey, newPublicKey);
});

/** Two contacts who reach each other through the service alone. */
async function startContactsApart(t: TestContext) {
  const world = await startWorld(t);
  const [ada, bob] = [newUser(), newUser()];
  const [adasHost, bobsHost] = await Promise.all([
    Host.start(t, world.env, ada),
    Host.start(t, world.env, bob),
  ]);
  // A device is walled off while stopped and restarted behind the wall, so connections from before
  // do not last.
  for (const host of [adasHost, bobsHost]) {
    await host.program.stop('SIGKILL');
    await host.wallOff(t);
    await host.restart();
  }
  // Only Bob rotates in these tests, and the session he opens for it needs a bound email.
  await world.bindEmail(bobsHost.identity, bob.userId);
  for (const { identity } of [adasHost, bobsHost]) {
    await eventually(() => identity.registerWithOrvelServices());
  }
  const { invite } = await adasHost.invites.createContactInvite();
  await bobsHost.invites.acceptInvite({ token: invite.encoded });
  await eventually(async () => assert.ok(await adasHost.call('profile', bob.userId)));
  await eventually(() => pendingInvites(bobsHost, 0)); // or his own request would pass for the next invite
  return { world, bob, adasHost, bobsHost };
}

/**
 * Throws unless the count is exact, so eventually can wait on it; a count of 0 waits for the list
 * to empty.
 */
async function pendingInvites({ invites }: Host, count: number): Promise<string[]> {
  const pending = await invites.listInvites({ status: 'pending', direction: 'in' });
  assert.equal(pending.invites.length, count);
  return pending.invites.map(({ inviteId }) => inviteId);
}
