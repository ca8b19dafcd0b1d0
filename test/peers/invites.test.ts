/*
 * Starts real peers and follows invites between them, from contact and profile links to group
 * links and direct invites, until they are accepted, declined, revoked or expired. Peers are
 * driven in two ways: through the invite tools from `invitesOn`, and through named commands sent
 * with `call`. What one peer does reaches another with a delay, so the tests wait with `rowOn`,
 * `converged` or `eventually` before they assert on the far side. A founder's three notes serve as
 * proof of a join: once the newcomer counts three as well, the group's data has arrived. Messages
 * that no tool would produce are sealed and delivered by `handIn`. Order matters throughout, as a
 * greeting, a contact or a membership must have arrived before the next step can build on it.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { INVITE_CALL } from '../../orvel-device/invites/courier';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import { newKeys } from '../../sdk/crypto/keys';
import type { Invite } from '../../sdk/data/invites';
import { sealInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import type { OrvelInvite } from '../../sdk/invites/shapes';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { startTestService } from '../support/cloud-service';
import { dialByHand } from '../support/dial-by-hand';
import { eventually } from '../support/eventually';
import type { PeerSetup } from '../support/peer-commands';
import {
  admit,
  contractOn,
  converged,
  invitesOn,
  newUser,
  type Peer,
  startPeer,
} from '../support/peers';
import { newIdentity } from '../support/people';

const { Reader, Writer, Admin, Owner } = GroupMemberRole;
const DAY_MS = 86_400_000;

/**
 * The `const` type parameter keeps the names as a tuple, so three names give back exactly three
 * typed peers to destructure. The same `setup` goes to each of them, so it should hold what they
 * may share, such as the service or `isUnlisted`, and no user id or keys.
 */
async function startPeople<const Names extends string[]>(
  t: TestContext,
  names: Names,
  setup: Partial<PeerSetup> = {},
) {
  const starts = names.map(async (name) => {
    // `setup` is spread last and so wins over the fresh user's own values.
    const peer = await startPeer(t, { ...newUser(), ...setup });
    await peer.call('rename', name);
    // Without a service there is nowhere to register. With one, a failed attempt is repeated, so a
    // test gets its peers when they are registered.
    if (setup.servicesUrl) await eventually(() => peer.call('register'));
    return peer;
  });
  // `Promise.all` keeps the order of the names, whichever peer is up first. The cast restores the
  // tuple length that `map` loses.
  return (await Promise.all(starts)) as { [Index in keyof Names]: Peer };
}

/** Waits for the newest row with these values. `name` is the counterpart's. */
function rowOn(peer: Peer, wanted: Partial<Invite> & { name?: string }): Promise<Invite> {
  // The list is fetched anew on every attempt, and a failed assertion below is what makes
  // `eventually` try again.
  return eventually(async () => {
    const { invites } = await invitesOn(peer).listInvites();
    // `payload`, `token` and `counterpart` are taken out of the row, so they can't be asked for in
    // `wanted` and don't swell the failure text. Of the counterpart, the display name stays on as
    // `name`.
    const rows = invites.map(({ payload, token, counterpart, ...row }) => {
      return { ...row, name: counterpart?.displayName };
    });
    // The first match wins, so "newest" rests on the order in which the list comes. Values are
    // compared with `===`, which suits strings and numbers but no objects. A null counts as
    // undefined, so wanting `name: undefined` finds a row whose counterpart isn't known yet, and
    // rules out one that has a name.
    const found = rows.find((row) =>
      Object.entries(wanted).every(
        ([key, value]) => (Reflect.get(row, key) ?? undefined) === value,
      ),
    );
    assert.ok(found, `No ${JSON.stringify(wanted)} among ${JSON.stringify(rows, null, 1)}`);
    return found;
  });
}

/**
 * Takes only the public halves of the keys, so the result can travel inside a message.
 */
function identityOf({ userId, keys: { publicKey, publicBoxKey } }: PeerSetup) {
  return { userId, publicKey, publicBoxKey };
}

/** Hands in a message that no honest device would make. Answers whether it was dealt with. */
function handIn(carrier: Peer, to: Peer, message: InviteMessage, signer: PeerSetup = carrier) {
  // The signer and the peer that delivers can differ: `handIn(eve, ann, message, bob)` sends
  // something signed with Bob's keys from Eve's device. Left out, the signer is the carrier.
  const envelope = sealInviteEnvelope(message, signer.keys, identityOf(to));
  return carrier.call('ask', to.deviceId, INVITE_CALL, envelope);
}

/** They have greeted each other, and the user has taken the other as a contact. */
async function befriend(user: Peer, { userId }: PeerSetup): Promise<void> {
  // The name turns up once a greeting has arrived, so the two must be connected or about to be.
  // Just the user id is looked at: if somebody else has greeted under that id, it is they who
  // become the contact. The test about the founder's key makes use of that.
  await eventually(async () => assert.ok((await user.call('contact', userId)).name));
  await user.call('takeAsContact', userId);
}

/** The titles of the notifications that the user has yet to deal with, or of all. */
async function announced(peer: Peer, activeOnly = true): Promise<string[]> {
  // The titles stay in the order of the list, and callers compare them with `deepEqual`, so both
  // the order and repeated titles count.
  const { notifications } = await notificationsOn(peer).listNotifications({ activeOnly });
  return notifications.map(({ title }) => title);
}

function notificationsOn(peer: Peer) {
  return contractOn<NotificationsContract>(peer, getNotificationsContractDefinition()).tools;
}

/**
 * The device id is made up anew, so it belongs to no running peer. The requester may also be a
 * bare `newUser()` that was never started.
 */
function joinRequest(token: OrvelInvite, requester: PeerSetup): InviteMessage {
  const from = { requester: identityOf(requester), requesterDeviceId: newid() };
  return { kind: 'group-join-request', token, ...from };
}

/**
 * The three notes are the 3 that later `converged` and `count` calls expect for the group.
 */
async function foundWithNotes(founder: Peer, name: string): Promise<string> {
  const groupId = await founder.call('createGroup', name);
  await founder.call('saveMany', 3, groupId);
  return groupId;
}

// The same steps run twice: once with peers that dial Ann, once with peers that have just the
// service's URL in common.
for (const route of ['a direct link', 'the service alone'] as const) {
  test(`every kind of invite runs to its end over ${route}`, async (t) => {
    const servicesUrl = route === 'a direct link' ? undefined : (await startTestService(t)).url;
    // The subtests share these three peers and run in order. Bob becomes Ann's contact in the
    // first one, which is what allows her to invite him directly in the third.
    const [ann, bob, cat] = await startPeople(t, ['Ann', 'Bob', 'Cat'], { servicesUrl });
    const [anns, bobs, cats] = [invitesOn(ann), invitesOn(bob), invitesOn(cat)];
    // Bob and Cat dial Ann but not each other, as each invite here has Ann on one side.
    if (!servicesUrl) for (const peer of [bob, cat]) await peer.call('connect', ann.address);

    await t.test('a contact link connects by itself, and serves one person', async () => {
      const { url, token } = (await anns.createContactInvite()).invite;
      // With a service the link is a web address below it, without one it uses the app's own
      // scheme. In both the payload follows the `#`, a part of an address that browsers don't send
      // to the server.
      assert.ok(url.startsWith(servicesUrl ? `${servicesUrl}/i#` : 'orvel://i#'), url);
      assert.equal(token.uses, 1);
      // Nobody has answered yet, so the row has no counterpart. The same invite shows up as Bob's
      // further down.
      await rowOn(ann, { direction: 'out', mode: 'contact', name: undefined, status: 'pending' });
      const { preview } = await bobs.previewInvite({ token: url });
      assert.deepEqual([preview.inviter.displayName, preview.knownContact], ['Ann', false]);
      await assert.rejects(anns.acceptInvite({ token: url }), /your own invite/);

      await bobs.acceptInvite({ token: url, trustLevel: TrustLevel.Known });
      await rowOn(bob, { direction: 'in', recipientUserId: ann.userId, status: 'accepted' });
      await rowOn(ann, { mode: 'contact', name: 'Bob', status: 'accepted' });
      // The link's single use went to Bob, yet he may accept it again, as it is still the same
      // person. The second time raises his own trust in Ann to 30, while her entry for him stays
      // at 10.
      await bobs.acceptInvite({ token: url, trustLevel: TrustLevel.Trusted });
      assert.deepEqual(await bob.call('contact', ann.userId), { name: 'Ann', trustLevel: 30 });
      assert.deepEqual(await ann.call('contact', bob.userId), { name: 'Bob', trustLevel: 10 });

      // Cat is a second person on a link with one use. Her call goes through, and the refusal
      // reaches her later as a declined row with a note; Ann gets no contact out of it.
      await cats.acceptInvite({ token: url });
      await rowOn(cat, {
        status: 'declined',
        note: 'This invite has already been used. Ask for a new one.',
      });
      assert.equal((await ann.call('contact', cat.userId)).trustLevel, undefined);
    });

    await t.test('the profile QR is one row, and each request waits for the user', async () => {
      const { invite } = await anns.createContactInvite({ profile: true });
      // Asking again gives the same URL, so a code that was already shown stays valid.
      assert.equal((await anns.createContactInvite({ profile: true })).invite.url, invite.url);
      // The bare encoded form is accepted here, where the other subtests pass the whole link.
      for (const tools of [bobs, cats]) await tools.acceptInvite({ token: invite.encoded });
      // Both sides file such a request under direction `in`. The one who asked has the inviter's
      // id in `recipientUserId`, the one who is asked has none, so the explicit undefined picks
      // out requests that came to Ann.
      const request = { direction: 'in', mode: 'profile', recipientUserId: undefined } as const;
      await anns.declineInvite(await rowOn(ann, { ...request, name: 'Bob' }));
      const { inviteId } = await rowOn(ann, { ...request, name: 'Cat', status: 'pending' });
      await anns.acceptInvite({ inviteId });
      await rowOn(bob, { mode: 'profile', status: 'declined' });
      await rowOn(cat, { mode: 'profile', status: 'accepted' });
      // Ann accepted without naming a trust level, which makes Cat a `NewUser`.
      assert.equal((await ann.call('contact', cat.userId)).trustLevel, TrustLevel.NewUser);
      // An answer is final: an accepted request can't be declined afterwards.
      await assert.rejects(anns.declineInvite({ inviteId }), /already accepted/);
    });

    await t.test('a picked contact is a member until they decline or it is revoked', async () => {
      const groupId = await foundWithNotes(ann, 'Direct');
      // One round of a direct invite, up to the point where Bob holds it unanswered. Both ids are
      // returned because Ann and Bob each answer or revoke by the id in their own list.
      const invite = async () => {
        const { result } = await anns.inviteContactToGroup({
          groupId,
          userId: bob.userId,
          role: Writer,
        });
        // A direct invite writes the membership at once, before Bob has said anything. That is why
        // declining and revoking have to take it back.
        assert.equal(await ann.call('roleOf', groupId, bob.userId), Writer);
        await rowOn(ann, { inviteId: result.inviteId, deliveryState: 'sent' });
        // Earlier rounds leave declined and revoked rows for the same group. Asking for a pending
        // one finds the offer of this round.
        const held = { mode: 'direct', status: 'pending', recipientUserId: undefined } as const;
        const theirs = await rowOn(bob, { ...held, groupName: 'Direct', role: Writer });
        // Although Ann already counts him as a Writer, Bob's device doesn't open the group before
        // he accepts.
        assert.ok(!(await bob.call('status')).groupIds.includes(groupId));
        return { ours: { inviteId: result.inviteId }, theirs: { inviteId: theirs.inviteId } };
      };
      const declined = await invite();
      await bobs.declineInvite(declined.theirs);
      await rowOn(ann, { ...declined.ours, status: 'declined' });
      // No waiting is needed here: once Ann's row says declined, the membership must be gone as
      // well.
      assert.equal(await ann.call('roleOf', groupId, bob.userId), undefined);

      const revoked = await invite();
      await anns.revokeInvite(revoked.ours);
      assert.equal(await ann.call('roleOf', groupId, bob.userId), undefined);
      await rowOn(bob, { ...revoked.theirs, status: 'revoked' });

      // The membership goes while the offer is still open. Bob's acceptance then comes too late,
      // and his row ends as revoked and not as accepted.
      const removed = await invite();
      await ann.call('setRole', groupId, bob.userId);
      await bobs.acceptInvite(removed.theirs);
      await rowOn(bob, { ...removed.theirs, status: 'revoked' });
      // The next `invite()` asserts that the group isn't on Bob's device, so whatever the late
      // acceptance left there must go first.
      await bob.call('removeGroup', groupId);

      const accepted = await invite();
      await bobs.acceptInvite(accepted.theirs);
      await rowOn(ann, { ...accepted.ours, status: 'accepted' });
      await converged([ann, bob], 3, groupId);
      const again = anns.inviteContactToGroup({ groupId, userId: bob.userId });
      // The refusal names the role that Bob has, not the one that the new invite would have given.
      await assert.rejects(again, /already a member of this group, as Writer/);
      await assert.rejects(bobs.createGroupInvite({ groupId }), /Only Admin or higher/);
    });

    await t.test('a group link asks for approval, and an open one does not', async () => {
      const groupId = await foundWithNotes(ann, 'Linked');
      const token = (await anns.createGroupInvite({ groupId })).invite.url;
      // The link was made without a mode, which means `approve`: both requests wait for Ann.
      for (const tools of [bobs, cats]) await tools.acceptInvite({ token });
      await rowOn(cat, { groupId, mode: 'approve', recipientUserId: ann.userId });
      await anns.denyJoinRequest(await rowOn(ann, { groupId, name: 'Bob' }));
      const { inviteId } = await rowOn(ann, { groupId, name: 'Cat', role: Reader });
      // Unlike a direct invite, a request for approval writes no membership until somebody
      // approves it.
      assert.equal(await ann.call('roleOf', groupId, cat.userId), undefined);
      // The approver's role replaces the link's: Cat asked as a Reader and comes in as an Admin.
      await anns.approveJoinRequest({ inviteId, role: Admin });
      await rowOn(bob, { groupId, status: 'declined' });
      await rowOn(cat, { groupId, status: 'accepted', role: Admin });
      await converged([ann, cat], 3, groupId);
      assert.equal((await cats.previewInvite({ token })).preview.group?.alreadyMember, true);
      await assert.rejects(
        cats.createGroupInvite({ groupId, role: Owner }),
        /higher than your own/,
      );

      const open = (await anns.createGroupInvite({ groupId, mode: 'open' })).invite.url;
      // Bob was turned down on the approval link, but the open link admits him without asking. Cat
      // is already in, and accepting the link must not lower her from Admin to the Reader that it
      // offers.
      for (const peer of [bob, cat]) {
        await invitesOn(peer).acceptInvite({ token: open });
        await rowOn(peer, { mode: 'open', status: 'accepted' });
      }
      await converged([ann, bob], 3, groupId);
      assert.equal(await ann.call('roleOf', groupId, bob.userId), Reader);
      assert.equal(await ann.call('roleOf', groupId, cat.userId), Admin);
    });
  });
}

test('a request that never arrived goes again when its link is used again', async (t) => {
  const service = await startTestService(t);
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob'], { servicesUrl: service.url });
  const groupId = await foundWithNotes(ann, 'Team');
  const links = [
    await invitesOn(ann).createContactInvite(),
    await invitesOn(ann).createGroupInvite({ groupId }),
  ];
  // With Ann stopped, the requests can get no further than the service.
  await ann.program.stop();
  const ask = async () => {
    for (const { invite } of links) {
      const { result } = await invitesOn(bob).acceptInvite({ token: invite.url });
      assert.deepEqual([result.status, result.deliveryState], ['pending', 'sent']);
    }
  };
  await ask();
  // Drops the letters that wait on the service, though Bob's rows already say `sent`. If the
  // second `ask` trusted that state and sent nothing, Ann would find no request when she returns.
  service.database.exec('DELETE FROM letters');
  await ask();
  const back = await startPeer(t, ann);
  // The contact link completes by itself, while the group link needs approval and so leaves a
  // pending request.
  await rowOn(back, { mode: 'contact', name: 'Bob', status: 'accepted' });
  await rowOn(back, { groupId, name: 'Bob', status: 'pending' });
});

test('a group founded under a clock far ahead opens on other devices and for who follows its link', async (t) => {
  const ahead = await startPeer(t, { ...newUser(), clockOffsetMs: 30 * DAY_MS });
  const groupId = await foundWithNotes(ahead, 'Early');
  await ahead.program.stop();
  // The same peer starts again with a correct clock, so what it founded now carries times that lie
  // 30 days in the future. Its own phone and Bob must still be able to read the group.
  const ann = await startPeer(t, { ...ahead, clockOffsetMs: 0 });
  const phone = await startPeer(t, { userId: ann.userId, keys: ann.keys });
  const [bob] = await startPeople(t, ['Bob']);
  for (const peer of [phone, bob]) await peer.call('connect', ann.address);
  await converged([ann, phone], 3, groupId);

  const token = (await invitesOn(ann).createGroupInvite({ groupId, mode: 'open' })).invite.url;
  await invitesOn(bob).acceptInvite({ token });
  await converged([ann, bob], 3, groupId);
});

for (const end of ['declined', 'revoked'] as const) {
  test(`an old invite that is ${end} leaves the membership that another Admin has given since`, async (t) => {
    const [ann, admin, bob] = await startPeople(t, ['Ann', 'Admin', 'Bob']);
    const groupId = await foundWithNotes(ann, 'Team');
    await admit(ann, groupId, admin, Admin);
    for (const peer of [admin, bob]) await peer.call('connect', ann.address);
    // Waits until one peer sees Bob in the given role. The roles are compared exactly, so a stale
    // Reader doesn't pass for Writer.
    const untilBobIs = (role: GroupMemberRole, on: Peer) =>
      eventually(async () => assert.equal(await on.call('roleOf', groupId, bob.userId), role));
    await befriend(ann, bob);
    const { result } = await invitesOn(ann).inviteContactToGroup({ groupId, userId: bob.userId });
    // Admin must have heard of Ann's invite first, so that the admission below follows that
    // membership instead of crossing it.
    await untilBobIs(Reader, admin);
    await admin.call('shiftClock', 3000); // as if the invite had waited for longer
    await admit(admin, groupId, bob, Writer);
    await untilBobIs(Writer, ann);
    await converged([ann, bob], 3, groupId);

    // Either ending would normally take Bob's membership back, as the direct invites above show.
    // Here the Reader that the invite gave has been replaced by Admin's Writer, and that one must
    // survive: neither undefined nor Reader would do.
    if (end === 'revoked') await invitesOn(ann).revokeInvite(result);
    else await invitesOn(bob).declineInvite(await rowOn(bob, { mode: 'direct' }));
    await rowOn(ann, { inviteId: result.inviteId, status: end });
    assert.equal(await ann.call('roleOf', groupId, bob.userId), Writer);
  });
}

test('whoever is invited by two Admins at a time accepts one invite, and stays when declining the other', async (t) => {
  const [ann, admin, bob] = await startPeople(t, ['Ann', 'Admin', 'Bob'], {
    isUnlisted: true, // so the Admins stay apart until both have invited him
  });
  const groupId = await foundWithNotes(ann, 'Team');
  await admit(ann, groupId, admin, Admin);
  await admin.call('connect', ann.address);
  await converged([ann, admin], 3, groupId);
  // Each of the two needs Bob as a contact before they part, since a direct invite is made to
  // somebody the inviter knows.
  for (const peer of [ann, admin]) {
    await bob.call('connect', peer.address);
    await befriend(peer, bob);
  }
  // While they are apart, neither hears of the other's invite, so each writes a membership for Bob
  // on their own.
  await admin.call('disconnect', ann.deviceId);
  await admin.call('shiftClock', 60_000); // so that the membership is the one that this Admin has signed
  const invites = [ann, admin].map((peer) =>
    invitesOn(peer).inviteContactToGroup({ groupId, userId: bob.userId, role: Writer }),
  );
  await Promise.all(invites);
  await admin.call('connect', ann.address);
  await converged([ann, admin], 3, groupId);
  // Both offers are looked up before either is answered, so `second` is certain to be the one from
  // Admin.
  const second = await rowOn(bob, { mode: 'direct', name: 'Admin' });
  const { inviteId } = await rowOn(bob, { mode: 'direct', name: 'Ann' });
  await invitesOn(bob).acceptInvite({ inviteId });
  await eventually(async () => assert.equal(await bob.call('count', groupId), 3));

  // After the merge Bob's membership is the one Admin signed, and it is Admin's invite that he
  // declines. He has joined through Ann's in the meantime, so this decline must not put him out.
  await invitesOn(bob).declineInvite(second);
  await rowOn(admin, { mode: 'direct', name: 'Bob', status: 'declined' });
  assert.equal(await admin.call('roleOf', groupId, bob.userId), Writer);
});

test('an invite is announced on every device of the user, until it is answered', async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  // The same user id and keys make this a second device of Bob's, not another person.
  const phone = await startPeer(t, { userId: bob.userId, keys: bob.keys });
  await phone.call('connect', bob.address);
  await bob.call('connect', ann.address);
  await befriend(ann, bob);
  // Reads both devices in the same attempt and compares whole lists, so an extra announcement on
  // either one fails too.
  const both = (expected: string[]) =>
    eventually(async () => {
      assert.deepEqual([await announced(bob), await announced(phone)], [expected, expected]);
    });

  const groupId = await foundWithNotes(ann, 'Team');
  await invitesOn(ann).inviteContactToGroup({ groupId, userId: bob.userId, role: Writer });
  await both(['Ann invited you to Team']);
  const { inviteId } = await rowOn(phone, { mode: 'direct' });
  // The phone answers, and the announcement must also go from the device that didn't.
  await invitesOn(phone).acceptInvite({ inviteId });
  await both([]);
});

test('a removed member asks again by the same link, under any name, and a person decides', async (t) => {
  const [ann, bob, alias] = await startPeople(t, ['Ann', 'Bob', 'Not Bob']);
  const [anns, bobs] = [invitesOn(ann), invitesOn(bob)];
  await bob.call('connect', ann.address);
  const groupId = await foundWithNotes(ann, 'Team');
  const token = (await anns.createGroupInvite({ groupId, mode: 'open' })).invite.url;
  // Asks from Bob's side what the link's preview says about his own membership.
  const isMember = async () => (await bobs.previewInvite({ token })).preview.group?.alreadyMember;
  await bobs.acceptInvite({ token });
  await converged([ann, bob], 3, groupId);
  assert.equal(await isMember(), true);

  // `setRole` without a role removes the member.
  await ann.call('setRole', groupId, bob.userId);
  await eventually(async () => assert.equal(await isMember(), false));
  // Their device is told, and takes no more writes that nobody would get.
  await eventually(async () =>
    assert.equal(await bob.call('roleOf', groupId, bob.userId), undefined),
  );
  await assert.rejects(bob.call('saveMany', 1, groupId), /isn't a Writer in the group/);
  // The title about his removal comes first, followed by the one from his first join, which he
  // hasn't dealt with.
  await eventually(async () =>
    assert.deepEqual(await announced(bob), ['You are no longer a member of Team', 'Joining Team']),
  );
  // The link is the open one that let Bob straight in before. After a removal, it leaves him
  // pending.
  assert.equal((await bobs.acceptInvite({ token })).result.status, 'pending');
  await alias.call('connect', ann.address);
  // This is another user with other keys, whom the group has never seen. They have to wait too,
  // because a removed member could come back as somebody new; the row reads `approve` although the
  // link is open.
  await invitesOn(alias).acceptInvite({ token });
  await rowOn(ann, { groupId, name: 'Not Bob', status: 'pending', mode: 'approve' });
  const request = await rowOn(ann, { groupId, name: 'Bob', status: 'pending' });
  // Under his own id Bob is recognised, and the note tells Ann so before she decides.
  assert.match(request.note ?? '', /has been in the group before/);
  assert.equal(await ann.call('roleOf', groupId, bob.userId), undefined);
  await anns.approveJoinRequest(request);
  await rowOn(bob, { groupId, status: 'accepted' });
  await eventually(async () => assert.equal(await isMember(), true));
  // Each join leaves its own title. The one about the removal is gone now that he is back in.
  const joined = ['Joining Team', 'Joining Team'];
  await eventually(async () => assert.deepEqual(await announced(bob), joined));
});

test('whomever an Admin had let in writes on once that Admin has left', async (t) => {
  const [ann, ben, dan] = await startPeople(t, ['Ann', 'Ben', 'Dan']);
  for (const peer of [ben, dan]) await peer.call('connect', ann.address);
  const groupId = await foundWithNotes(ann, 'Team');
  await admit(ann, groupId, ben, Admin);
  await converged([ann, ben], 3, groupId);
  // Dan's membership is signed by Ben, so it depends on a power that Ben is about to give up.
  await admit(ben, groupId, dan, Writer);
  await converged([ann, ben, dan], 3, groupId);

  // Ben leaves by taking away his own role.
  await ben.call('setRole', groupId, ben.userId, undefined);
  for (const peer of [ann, dan]) {
    await eventually(async () =>
      assert.equal(await peer.call('roleOf', groupId, ben.userId), undefined),
    );
  }
  // Three notes and this one make 4. Ann would stay at 3 if Dan's membership had lapsed along with
  // Ben's.
  await dan.call('saveMany', 1, groupId);
  await converged([ann, dan], 4, groupId);
  for (const peer of [ann, dan]) {
    assert.equal(await peer.call('roleOf', groupId, dan.userId), Writer);
  }
  assert.deepEqual(await announced(dan), []);
});

test('what somebody wrote before they heard that they may only read reaches the others once they may write again', async (t) => {
  // Else they may find each other again before Bob's power goes.
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob'], { isUnlisted: true });
  const groupId = await foundWithNotes(ann, 'Team');
  await admit(ann, groupId, bob, Writer);
  await bob.call('connect', ann.address);
  await converged([ann, bob], 3, groupId);

  // Bob writes a fourth note while cut off and is then killed, so the note has to come from what
  // his device had stored by then.
  await bob.call('disconnect', ann.deviceId);
  await bob.call('saveMany', 1, groupId);
  await bob.program.stop('SIGKILL');
  await ann.call('setRole', groupId, bob.userId, Reader);
  const returned = await startPeer(t, bob);
  await returned.call('connect', ann.address);
  await eventually(async () =>
    assert.equal(await returned.call('roleOf', groupId, bob.userId), Reader),
  );
  // Bob knows by now that he may only read, and Ann still has 3: his note wasn't taken while he
  // lacked the right to write.
  assert.equal(await ann.call('count', groupId), 3);
  const isAnnounced = async (...titles: string[]) =>
    assert.deepEqual(await announced(returned), titles);
  await eventually(() => isAnnounced('You can now only read in Team'));

  // With the role back, the note that was held up reaches Ann, 3 + 1 = 4, and the announcement
  // goes without anyone dismissing it.
  await ann.call('setRole', groupId, bob.userId, Writer);
  await converged([ann, returned], 4, groupId);
  await eventually(() => isAnnounced());
});

test('an open link asks the user after a removal, but not after an invite in vain', async (t) => {
  const [ann, bob, cat] = await startPeople(t, ['Ann', 'Bob', 'Cat']);
  const anns = invitesOn(ann);
  for (const peer of [bob, cat]) await peer.call('connect', ann.address);
  await befriend(ann, bob);
  const groupId = await foundWithNotes(ann, 'Team');
  const token = (await anns.createGroupInvite({ groupId, mode: 'open' })).invite.url;
  // This invite writes a membership and the revocation removes it again, but Bob never joined. It
  // must not count as a removal, so Cat still gets straight in by the open link.
  const { result } = await anns.inviteContactToGroup({ groupId, userId: bob.userId });
  await anns.revokeInvite(result);
  await invitesOn(cat).acceptInvite({ token });
  await rowOn(ann, { groupId, name: 'Cat', status: 'accepted' });

  // Their device has brought no signed profile, as one that was altered would not.
  const silent = newUser();
  // Somebody is admitted and then removed without ever having had a running device. From here on
  // the open link has to ask about Bob.
  await ann.call('approve', groupId, identityOf(silent), Writer);
  await ann.call('setRole', groupId, silent.userId);
  await invitesOn(bob).acceptInvite({ token });
  await rowOn(ann, { groupId, name: 'Bob', status: 'pending', mode: 'approve' });
});

test("whoever greets first under another's user id keeps them from no group and no contact", async (t) => {
  const [ann, bob, cat] = await startPeople(t, ['Ann', 'Bob', 'Cat']);
  // Has keys and a device of its own, but greets under Bob's user id.
  const squatter = await startPeer(t, { ...newUser(), userId: bob.userId });
  for (const { address } of [ann, cat]) await squatter.call('connect', address);
  // Both must have noted the false greeting first, or the real Bob would simply arrive before it.
  for (const peer of [ann, cat]) {
    await eventually(async () => assert.ok((await peer.call('contact', bob.userId)).name));
  }
  const { url: token } = (await invitesOn(ann).createContactInvite()).invite;
  await invitesOn(bob).acceptInvite({ token });
  await bob.call('connect', ann.address);
  await rowOn(ann, { mode: 'contact', name: 'Bob', status: 'accepted' });

  const groupId = await foundWithNotes(ann, 'Team');
  for (const peer of [bob, cat]) {
    await admit(ann, groupId, peer, Writer);
    await peer.call('connect', ann.address);
  }
  await converged([ann, bob, cat], 3, groupId);
  // The call itself is the check: it would throw if Cat turned Bob away for having other keys than
  // whoever greeted her first.
  await bob.call('connect', cat.address);
});

test("whoever greets first under the id of a contact's next device does not keep that device out", async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  await bob.call('connect', ann.address);
  await befriend(ann, bob);
  const laptop = await startPeer(t, { ...newUser(), userId: bob.userId, keys: bob.keys });
  // Greets Ann by hand under the laptop's device id, with a stranger's user and keys, before the
  // laptop itself has connected.
  const squatter = await dialByHand(t, ann.address, newUser(), laptop.deviceId);
  await squatter.shakeHands();
  await laptop.call('connect', ann.address);
  assert.equal((await ann.call('noted', laptop.deviceId)).device?.userId, bob.userId);
});

test('someone known only through another group can be invited', async (t) => {
  const [ann, bob, cat] = await startPeople(t, ['Ann', 'Bob', 'Cat']);
  const shared = await foundWithNotes(cat, 'Shared');
  for (const peer of [ann, bob]) {
    await admit(cat, shared, peer, Reader);
    await peer.call('connect', cat.address);
  }
  await converged([ann, bob, cat], 3, shared);
  const groupId = await foundWithNotes(ann, 'Team');
  // Removes what Ann had noted about Bob herself, so the shared group is all that is left to tell
  // her who he is.
  await ann.call('deletePerson', bob.userId);
  await invitesOn(ann).inviteContactToGroup({ groupId, userId: bob.userId, role: Writer });
  await bob.call('connect', ann.address);
  const { inviteId } = await rowOn(bob, { mode: 'direct', groupName: 'Team' });
  await invitesOn(bob).acceptInvite({ inviteId });
  await converged([ann, bob], 3, groupId);
});

test('an invite is for the member, whatever profile others have put under their id', async (t) => {
  const [ann, bob, eve] = await startPeople(t, ['Ann', 'Bob', 'Eve']);
  const trap = await foundWithNotes(eve, 'Trap');
  await admit(eve, trap, ann, Reader);
  // Puts a profile under Bob's id whose keys were newly made and are not his.
  await eve.call('saveProfile', trap, newIdentity('Bob', bob.userId).user);
  await ann.call('connect', eve.address);
  await converged([ann, eve], 3, trap);
  const shared = await foundWithNotes(bob, 'Shared');
  await admit(bob, shared, ann, Reader);
  await ann.call('connect', bob.address);
  await converged([ann, bob], 3, shared);
  // With her own entry for Bob gone, Ann has to take his key from the groups.
  await ann.call('deletePerson', bob.userId);

  const anns = invitesOn(ann);
  const groupId = await foundWithNotes(ann, 'Team');
  const invite = () => anns.inviteContactToGroup({ groupId, userId: bob.userId, role: Writer });
  const { result } = await invite();
  const { invites } = await anns.listInvites();
  // The key must be the one that Bob's own group has for him as a member, not the one in the
  // profile saved to Trap.
  assert.equal(invites[0]?.counterpart?.publicKey, bob.keys.publicKey);
  await anns.revokeInvite(result);
  await ann.call('deletePerson', bob.userId);

  // Now the founder of one group vouches for the false key. The texts say how to go on.
  const impostor = { ...identityOf({ ...bob, keys: newKeys() }), displayName: 'Bob' };
  await eve.call('deletePerson', bob.userId);
  // Before, there was just a false profile; now Trap has a member under Bob's id with another key.
  // Two groups contradict each other, so the invite is refused and the text names both, in either
  // order.
  await eve.call('approve', trap, impostor, Reader);
  await converged([ann, eve], 3, trap);
  await assert.rejects(invite(), /groups "(Trap|Shared)" and "(Trap|Shared)" know Bob under/);
  const { url } = (await invitesOn(bob).createContactInvite()).invite;
  // Bob's own link shows his true key, but it is refused as well while Trap says otherwise.
  await assert.rejects(anns.acceptInvite({ token: url }), /"Bob" in your group "Trap"/);
  // Once Ann has left Trap, the contradiction is gone, and both calls below must go through
  // without throwing.
  await ann.call('removeGroup', trap);
  await invite();
  await anns.acceptInvite({ token: url });
});

test('forged, expired, revoked, used-up and replayed invites write no membership', async (t) => {
  const [ann, bob, eve] = await startPeople(t, ['Ann', 'Bob', 'Eve']);
  for (const peer of [bob, eve]) await peer.call('connect', ann.address);
  const anns = invitesOn(ann);
  const groupId = await ann.call('createGroup', 'Team');
  // Makes an open group invite unless the terms say otherwise, as the terms are spread last.
  const issue = async (terms = {}) =>
    (await anns.createGroupInvite({ groupId, mode: 'open', ...terms })).invite;
  // Eve's request is sent, and the refusal comes back with its reason. Looking the row up by nonce
  // keeps an earlier declined invite from passing for this one.
  const tryAndBeTold = async (
    { url, token }: { url: string; token: OrvelInvite },
    note: string,
  ) => {
    await invitesOn(eve).acceptInvite({ token: url });
    await rowOn(eve, { nonce: token.nonce, status: 'declined', note });
  };

  const once = await issue({ uses: 1, role: Writer });
  await invitesOn(bob).acceptInvite({ token: once.url });
  await rowOn(bob, { status: 'accepted' });
  await tryAndBeTold(once, 'This invite has already been used. Ask for a new one.');

  const revoked = await issue();
  await anns.revokeInvite(await rowOn(ann, { nonce: revoked.token.nonce }));
  await tryAndBeTold(revoked, 'This invite was revoked.');

  const [older, asked] = [await issue(), await issue({ mode: 'approve' })];
  await invitesOn(eve).acceptInvite({ token: asked.url });
  const { inviteId } = await rowOn(ann, { name: 'Eve' });
  // Making a new profile invite also ends the group links issued before it, and a request that was
  // already waiting under one of them.
  await anns.regenerateProfileInvite();
  await tryAndBeTold(older, 'This invite was revoked.');
  await assert.rejects(anns.approveJoinRequest({ inviteId }), /already revoked/);

  const expired = await issue({ expiresInMs: 1 });
  // This one fails on Eve's own device, so no request goes out. The first forgery below hands in
  // the same token past that check.
  await assert.rejects(invitesOn(eve).acceptInvite({ token: expired.url }), /has expired/);
  const { token } = await issue({ mode: 'approve' });
  // An approval token altered after it was issued, so that it claims to be open and to give Admin.
  const asOpen = { ...token, group: { ...token.group!, mode: 'open' as const, role: Admin } };
  const valid = (await issue()).token;
  // These two pair a known user id with keys that aren't that user's: one a member's, the other
  // the issuer's own.
  const asBob = { userId: bob.userId, keys: newKeys() };
  const asAnn = { userId: ann.userId, keys: newKeys() };
  const about = { inviteNonce: valid.nonce, inviteEpoch: valid.epoch };
  const reply = { ...about, responder: identityOf(eve), responderDeviceId: eve.deviceId };
  // A delivery still under way would change its row later and break the comparison with `before`,
  // so the snapshot waits until nothing is queued.
  const before = await eventually(async () => {
    const { invites } = await anns.listInvites();
    assert.ok(invites.every(({ deliveryState }) => deliveryState !== 'queued'));
    return invites;
  });
  // The boolean is what `handIn` should answer. True means that the message was dealt with, not
  // that it had an effect: an expired token is handled and still admits nobody. Among those
  // answered with false are an unknown nonce and a requester who isn't the signer.
  const forgeries: [message: InviteMessage, signer: PeerSetup, isDealtWith: boolean][] = [
    [joinRequest(expired.token, eve), eve, true],
    [joinRequest(asOpen, eve), eve, true],
    [joinRequest({ ...valid, nonce: newInviteNonce() }, eve), eve, false],
    [joinRequest(valid, newUser()), eve, false],
    [joinRequest(valid, asBob), asBob, false],
    [joinRequest(valid, asAnn), asAnn, false],
    [{ kind: 'contact-reply', ...reply }, eve, true],
    [{ kind: 'invite-decline', inviteNonce: valid.nonce, by: identityOf(eve) }, eve, true],
  ];
  for (const [index, [message, signer, isDealtWith]] of forgeries.entries()) {
    assert.equal(await handIn(eve, ann, message, signer), isDealtWith, `forgery ${index}`);
  }
  // Whatever the answers were, Ann's rows must be exactly as before, with nothing added or
  // altered.
  assert.deepEqual((await anns.listInvites()).invites, before);
  assert.equal(await ann.call('roleOf', groupId, eve.userId), undefined);

  await ann.call('setRole', groupId, bob.userId);
  // Bob's join request for the link he has used, now carried by Eve after his removal. Signature
  // and token are his own, and still it must not bring him back.
  await handIn(eve, ann, joinRequest(once.token, bob), bob);
  assert.equal(await ann.call('roleOf', groupId, bob.userId), undefined);
  await admit(ann, groupId, eve, Reader);
  // A block is a recorded role of `None`, whereas a removed member has no role at all and reads as
  // undefined. An open link must leave that `None` in place.
  await ann.call('block', groupId, eve.userId);
  await tryAndBeTold(
    await issue(),
    'Your role in this group is None. Ask an Admin to change that under its Members, and then for another invite.',
  );
  assert.equal(await ann.call('roleOf', groupId, eve.userId), GroupMemberRole.None);

  const asPackage = invitesOn(ann, { packageId: newid() });
  await assert.rejects(asPackage.createGroupInvite({ groupId }), /packages cannot call/);
});

test('an approval counts only for the group that was asked for, or once the user accepts it', async (t) => {
  const [bob, eve] = await startPeople(t, ['Bob', 'Eve']);
  await eve.call('connect', bob.address);
  const [asked, other] = [await eve.call('createGroup', 'A'), await eve.call('createGroup', 'B')];
  const { url, token } = (await invitesOn(eve).createGroupInvite({ groupId: asked })).invite;
  // A real approval from Eve, but for group B, while Bob will ask for A.
  const approval = await eve.call('approve', other, identityOf(bob), Reader);

  const taken = [];
  for (let count = 0; count < 21; count++) {
    taken.push(await handIn(eve, bob, { ...approval, inviteNonce: newInviteNonce() }));
  }
  // The first refusal at index 20 means that 20 offers were taken and the 21st was not.
  assert.equal(taken.indexOf(false), 20, 'a stranger can leave only so many');
  await invitesOn(bob).acceptInvite({ token: url });
  // The nonce fits Bob's request, but the group is the other one. His request stays pending, and
  // he ends up in neither group.
  await handIn(eve, bob, { ...approval, inviteNonce: token.nonce });
  await rowOn(bob, { nonce: token.nonce, status: 'pending' });
  assert.deepEqual((await bob.call('status')).groupIds, []);
});

test('what a stranger hands in is bounded, and passes for nobody and nothing else', async (t) => {
  const [bob, eve] = await startPeople(t, ['Bob', 'Eve']);
  await eve.call('connect', bob.address);
  const groupId = await eve.call('createGroup', 'Trap');
  const approval = await eve.call('approve', groupId, identityOf(bob), Reader);
  const offer = (inviteNonce: string) => handIn(eve, bob, { ...approval, inviteNonce });
  // Offers under fresh nonces and takes each accepted one back at once, then returns how many went
  // in before the first refusal. If none of the 25 is refused it returns infinity, which no
  // expected number equals.
  async function countOffersTaken(): Promise<number> {
    for (let count = 0; count < 25; count++) {
      const inviteNonce = newInviteNonce();
      if (!(await offer(inviteNonce))) return count;
      await handIn(eve, bob, { kind: 'invite-decline', inviteNonce, by: identityOf(eve) });
    }
    return Number.POSITIVE_INFINITY;
  }
  const { url, token } = (await invitesOn(eve).createContactInvite()).invite;
  // Takes up one of the stranger's 20 places, under the nonce of the contact link.
  await offer(token.nonce);

  await t.test('taking an invite back makes no room for another', async () => {
    // 20 places less the one above leaves 19. If an offer that was taken back freed its place, the
    // count would never reach a refusal.
    assert.equal(await countOffersTaken(), 19);
  });

  await t.test("accepting a link accepts no group that waits under the link's nonce", async () => {
    // The offer for Trap waits under this very nonce. Accepting the link must settle the contact
    // alone, and the trust level given here sets up the next subtest.
    await invitesOn(bob).acceptInvite({ token: url, trustLevel: TrustLevel.Malicious });
    assert.deepEqual((await bob.call('status')).groupIds, []);
    await rowOn(bob, { type: 'contact', status: 'accepted' });
  });

  await t.test('a contact who is distrusted has no more room than a stranger', async () => {
    // The 20 places are used up by now. Being a contact would have to grant more room for this to
    // be above 0, and a distrusted one gets none.
    assert.equal(await countOffersTaken(), 0);
  });

  await t.test('made-up people fill a reusable link to its bound, and go with it', async () => {
    const bobs = invitesOn(bob);
    const { nonce, epoch } = (await bobs.createContactInvite({ profile: true })).invite.token;
    const taken = [];
    for (let count = 0; count < 201; count++) {
      const madeUp = newUser();
      const from = { responder: identityOf(madeUp), responderDeviceId: newid() };
      const about = { inviteNonce: nonce, inviteEpoch: epoch };
      // Each reply is properly signed by the made-up person it names, so it is the bound that
      // stops them and not a false signature.
      taken.push(await handIn(eve, bob, { kind: 'contact-reply', ...about, ...from }, madeUp));
    }
    assert.equal(taken.indexOf(false), 200);
    await bobs.regenerateProfileInvite();
    const { invites } = await bobs.listInvites({ direction: 'in', status: 'pending' });
    // Group offers from Eve may still be listed, so the filter looks just at the contact replies.
    assert.equal(invites.filter(({ type }) => type === 'contact').length, 0);
  });

  await t.test('an open link that has leaked lets in no more than 200 people a day', async () => {
    const team = await bob.call('createGroup', 'Team');
    // Uses are unlimited, so the limit that shows below is not the link's own.
    const terms = { groupId: team, mode: 'open', uses: 'unlimited' } as const;
    const { token: link } = (await invitesOn(bob).createGroupInvite(terms)).invite;
    for (let count = 0; count < 205; count++) {
      const madeUp = newUser();
      await handIn(eve, bob, joinRequest(link, madeUp), madeUp);
    }
    const { invites } = await invitesOn(bob).listInvites({ direction: 'in' });
    const requests = invites.filter((row) => row.groupId === team);
    assert.equal(requests.filter(({ status }) => status === 'accepted').length, 200);
    // 205 people ask and 200 get in. The other five leave no row behind, not even a pending one.
    assert.equal(requests.length, 200);
  });

  await t.test("a reply under a fellow member's id makes no contact", async () => {
    const member = newUser();
    await bob.call('approve', await bob.call('createGroup', 'Team'), identityOf(member), Admin);
    // Bob is left with the membership alone as his record of this person.
    await bob.call('deletePerson', member.userId); // as when another Admin has admitted them
    // The same id with other keys. The reply to the contact link is signed consistently, so what
    // gives it away is the key that the group has for that member.
    const impostor = { userId: member.userId, keys: newKeys() };
    const { nonce, epoch } = (await invitesOn(bob).createContactInvite()).invite.token;
    const about = { inviteNonce: nonce, inviteEpoch: epoch };
    const from = { responder: identityOf(impostor), responderDeviceId: newid() };
    await handIn(eve, bob, { kind: 'contact-reply', ...about, ...from }, impostor);
    assert.equal((await bob.call('contact', member.userId)).name, undefined);
  });
});

test("an invite waits for a route, over a kill, and any of the issuer's devices carries it on", async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  const laptop = await startPeer(t, { userId: ann.userId, keys: ann.keys });
  await laptop.call('connect', ann.address);
  const groupId = await foundWithNotes(ann, 'Team');
  const { url } = (await invitesOn(ann).createGroupInvite({ groupId, mode: 'open' })).invite;
  const { result } = await invitesOn(bob).acceptInvite({ token: url });
  // Bob isn't connected to anyone, so the request is stored and waits. With no service set up,
  // syncing the mailbox moves nothing either.
  assert.deepEqual([result.status, result.deliveryState], ['pending', 'queued']);
  assert.deepEqual(await invitesOn(bob).syncMailbox(), { received: 0, sent: 0 });

  await bob.program.stop('SIGKILL');
  const restarted = await startPeer(t, bob);
  // The laptop must know the link before Bob arrives, or it couldn't answer a request for it.
  await rowOn(laptop, { groupId });
  await converged([ann, laptop], 3, groupId);
  // Both of Ann's devices may now handle the same request. The single accepted row at the end
  // shows that it isn't counted twice.
  await Promise.all([ann, laptop].map(({ address }) => restarted.call('connect', address)));
  await rowOn(restarted, { inviteId: result.inviteId, status: 'accepted' });
  await converged([ann, laptop, restarted], 3, groupId);
  await converged([ann, laptop], 0);
  const { invites } = await invitesOn(laptop).listInvites({ direction: 'in' });
  assert.deepEqual(
    invites.map(({ status }) => status),
    ['accepted'],
  );
});

test('an unanswered invite expires, can be sent again, and history goes after 30 days', async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  const anns = invitesOn(ann);
  await anns.acceptInvite({ token: (await invitesOn(bob).createContactInvite()).invite.url });
  const groupId = await ann.call('createGroup', 'Team');
  const { inviteId } = (await anns.inviteContactToGroup({ groupId, userId: bob.userId })).result;
  // Moves Ann's clock and then has her device do its work for the minute, which is when it notices
  // what has run out.
  const pass = async (days: number) => {
    await ann.call('shiftClock', days * DAY_MS);
    await ann.call('passMinute');
  };

  await pass(8);
  await rowOn(ann, { type: 'contact', status: 'expired', deliveryState: undefined });
  // The contact request is over after 8 days, but Bob's membership from the direct invite still
  // stands.
  assert.equal(await ann.call('roleOf', groupId, bob.userId), Reader);
  await pass(23);
  await rowOn(ann, { inviteId, status: 'expired' });
  // On day 31 the invite has expired and can be made again, this time with a higher role, which
  // takes the place of Reader.
  const { result } = await anns.inviteContactToGroup({ groupId, userId: bob.userId, role: Writer });
  await rowOn(ann, { inviteId: result.inviteId, status: 'pending' });
  assert.equal(await ann.call('roleOf', groupId, bob.userId), Writer);
  await pass(8);
  // This is day 39, as 8 + 23 + 8. The contact request had ended by day 8, at least 31 days ago,
  // and is dropped. The two direct invites are left, the expired one among them.
  await eventually(async () => assert.equal((await anns.listInvites()).invites.length, 2));
  await rowOn(ann, { inviteId });
});

test('whoever joined while a device of the inviter was away for a month stays a member', async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  const laptop = await startPeer(t, { ...newUser(), userId: ann.userId, keys: ann.keys });
  for (const other of [laptop, bob]) await other.call('connect', ann.address);
  const anns = invitesOn(ann);
  await invitesOn(bob).acceptInvite({ token: (await anns.createContactInvite()).invite.url });
  await rowOn(ann, { type: 'contact', status: 'accepted' });
  const groupId = await foundWithNotes(ann, 'Team');
  const { inviteId } = (await anns.inviteContactToGroup({ groupId, userId: bob.userId })).result;
  const link = { type: 'contact', status: 'pending' } as const;
  await anns.createContactInvite();
  // The laptop must have seen both as it goes away, so that it later returns believing the direct
  // invite is still open.
  for (const row of [{ inviteId }, link]) await rowOn(laptop, row);
  await converged([ann, laptop], 3, groupId);
  await laptop.program.stop();

  const offer = await rowOn(bob, { groupId, status: 'pending' });
  await invitesOn(bob).acceptInvite({ inviteId: offer.inviteId });
  await rowOn(ann, { inviteId, status: 'accepted' });
  await converged([ann, bob], 3, groupId);
  const clockOffsetMs = 31 * DAY_MS;
  // The other clocks move by the same 31 days, so all three agree on the time when the laptop is
  // back.
  for (const peer of [ann, bob]) await peer.call('shiftClock', clockOffsetMs);
  const back = await startPeer(t, { ...laptop, clockOffsetMs });
  await rowOn(back, { ...link, status: 'expired' }); // so it has looked for what is over
  await back.call('connect', ann.address);
  // The laptop has expired old invites without knowing that Bob accepted. If it had also withdrawn
  // his membership, that would now spread to Ann and Bob and remove him.
  await converged([ann, bob, back], 3, groupId);
  for (const peer of [ann, bob, back]) {
    assert.equal(await peer.call('roleOf', groupId, bob.userId), Reader);
  }
});

test('a revoked link lets nobody in through a device that was away, once that has heard of it', async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  const laptop = await startPeer(t, { ...newUser(), userId: ann.userId, keys: ann.keys });
  await laptop.call('connect', ann.address);
  const groupId = await foundWithNotes(ann, 'Team');
  const { invite } = await invitesOn(ann).createGroupInvite({ groupId, mode: 'open' });
  const { inviteId } = await rowOn(laptop, { groupId, mode: 'open' });
  await converged([ann, laptop], 3, groupId);
  await laptop.program.stop();
  await invitesOn(ann).revokeInvite({ inviteId });

  const back = await startPeer(t, laptop);
  await back.call('connect', ann.address);
  // Ann stays up until the laptop has heard of the revocation. After she stops, the laptop is the
  // one device that can answer Bob.
  await rowOn(back, { inviteId, status: 'revoked' });
  await ann.program.stop();
  await bob.call('connect', back.address);
  await invitesOn(bob).acceptInvite({ token: invite.url });
  await rowOn(bob, { groupId, status: 'declined' });
  assert.equal(await back.call('roleOf', groupId, bob.userId), undefined);
});

test("whoever has only greeted this device is no contact, and stands in nobody's way", async (t) => {
  const [ann, bob] = await startPeople(t, ['Ann', 'Bob']);
  // Ann's user id with other keys, so that Bob's first impression of her is a false one.
  const impostor = await startPeer(t, { ...newUser(), userId: ann.userId });
  await impostor.call('connect', bob.address);
  await eventually(async () => assert.ok((await bob.call('contact', ann.userId)).name));
  await impostor.program.stop();

  const groupId = await foundWithNotes(bob, 'Family');
  const invite = () => invitesOn(bob).inviteContactToGroup({ groupId, userId: ann.userId });
  // A greeting gives Bob a name for the id but makes no contact, so there is nobody to invite yet.
  await assert.rejects(invite(), /Contact not found/);
  const theirs = await foundWithNotes(ann, 'Team');
  const { url } = (await invitesOn(ann).createGroupInvite({ groupId: theirs, mode: 'open' }))
    .invite;
  await invitesOn(bob).acceptInvite({ token: url });
  await bob.call('connect', ann.address);
  await converged([ann, bob], 3, theirs);
  // The same call succeeds now that Bob has met the real Ann through her group.
  await invite();
});

test("a contact with another key than the founder's stops the join until that person is deleted", async (t) => {
  const [ann, admin, bob] = await startPeople(t, ['Ann', 'Admin', 'Bob']);
  const impostor = await startPeer(t, { ...newUser(), userId: ann.userId });
  await impostor.call('connect', bob.address);
  // The impostor has greeted under Ann's id, so Bob's contact now holds the impostor's key.
  await befriend(bob, ann);
  await impostor.program.stop();
  const groupId = await foundWithNotes(ann, 'Team');
  await admit(ann, groupId, admin, Admin);
  await admin.call('connect', ann.address);
  await converged([ann, admin], 3, groupId);
  await bob.call('connect', admin.address);
  const accept = async (inviter: Peer) => {
    const { invite } = await invitesOn(inviter).createGroupInvite({ groupId, mode: 'open' });
    await invitesOn(bob).acceptInvite({ token: invite.url });
    return invite.url;
  };

  // Ann's own link shows at once that her key differs from the contact's, so accepting it throws.
  await assert.rejects(accept(ann), /delete that person under People/);
  // Nothing is wrong with Admin's key, so this link is accepted. The conflict with the founder
  // shows up afterwards, and the join stays pending with a note on how to go on.
  const token = await accept(admin);
  const { note } = await rowOn(bob, { mode: 'direct', status: 'pending' });
  assert.match(note ?? '', /delete that person under People/);
  await bob.call('deletePerson', ann.userId);
  // With the false contact deleted, the same link finishes the join right away, without a new
  // invite.
  assert.equal((await invitesOn(bob).acceptInvite({ token })).result.status, 'accepted');
  await converged([admin, bob], 3, groupId);
});
