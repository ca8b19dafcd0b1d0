/*
 * Checks that invites already under way survive a change of keys on either side. For each of three
 * patterns of rotation it opens five group invites between two contacts, replaces the keys, lets
 * the hosts learn the new ones, and then brings every invite to a different end. The name of the
 * end runs through the whole test: it names the group, finds the invite's row again on either host
 * and decides the role expected last.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { Host, startWorld } from '../identity/world';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';

const { None, Reader } = GroupMemberRole;

for (const rotating of ['the inviter, twice', 'the invited', 'both'] as const) {
  test(`every invite runs to its end, though ${rotating} replaced the key meanwhile`, async (t) => {
    const world = await startWorld(t);
    const [ada, bob] = [newUser(), newUser()];
    const [adasHost, bobsHost] = await Promise.all([
      Host.start(t, world.env, ada),
      Host.start(t, world.env, bob),
    ]);
    // Rotations per person for each variant: 'both' gives one to each, 'the inviter, twice' gives
    // two to Ada and none to Bob.
    const pair = [
      { host: adasHost, user: ada, times: { 'the inviter, twice': 2, 'the invited': 0, both: 1 } },
      { host: bobsHost, user: bob, times: { 'the inviter, twice': 0, 'the invited': 1, both: 1 } },
    ];
    for (const { host, user } of pair) await world.bindEmail(host.identity, user.userId);
    const { invite: contact } = await adasHost.invites.createContactInvite();
    await bobsHost.invites.acceptInvite({ token: contact.encoded });
    await eventually(async () => assert.ok(await adasHost.call('profile', bob.userId)));

    // A Map keeps the order of insertion, and the list of expected statuses below relies on it.
    const groupIds = new Map<string, string>();
    const usedLinks: string[] = [];
    for (const end of ['accepted', 'declined', 'revoked', 'approved', 'denied']) {
      const groupId = await adasHost.call('createGroup', end);
      groupIds.set(end, groupId);
      if (end === 'approved' || end === 'denied') {
        const { invite } = await adasHost.invites.createGroupInvite({ groupId, uses: 1 });
        await bobsHost.invites.acceptInvite({ token: invite.encoded });
        usedLinks.push(invite.encoded);
      } else await adasHost.invites.inviteContactToGroup({ groupId, userId: bob.userId });
    }
    const rowsOn = async ({ invites }: Host) =>
      (await invites.listInvites()).invites.filter(({ counterpart, type }) => {
        return type === 'group' && counterpart;
      });
    for (const { host } of pair) {
      // All five must be known on both sides before any key changes, or an invite could be made
      // under the new key and prove nothing.
      await eventually(async () => assert.equal((await rowsOn(host)).length, 5));
    }

    for (const { host, user, times } of pair) {
      for (let count = 0; count < times[rotating]; count++) {
        await world.openSession(host.identity, user.userId);
        await host.restartBy(() => host.identity.rotateKey());
      }
    }
    // In the order of the pair: keys[0] is Ada's and keys[1] is Bob's, each read after the last
    // rotation.
    const keys = await Promise.all(
      pair.map(async ({ host }) => (await host.identity.getKeyInfo()).publicKey),
    );
    await adasHost.connectTo(bobsHost);
    await eventually(async () => {
      assert.equal((await adasHost.call('profile', bob.userId))?.publicKey, keys[1]);
      assert.equal((await bobsHost.call('profile', ada.userId))?.publicKey, keys[0]);
    });

    // As people do when nothing happens.
    for (const token of usedLinks) await bobsHost.invites.acceptInvite({ token });
    // Looked up on the host that is going to act, by the group, since the group's id is what both
    // sides have in common.
    const idOn = async (host: Host, end: string) =>
      (await rowsOn(host)).find(({ groupId }) => groupId === groupIds.get(end))!.inviteId;
    await bobsHost.invites.acceptInvite({ inviteId: await idOn(bobsHost, 'accepted') });
    await bobsHost.invites.declineInvite({ inviteId: await idOn(bobsHost, 'declined') });
    await adasHost.invites.revokeInvite({ inviteId: await idOn(adasHost, 'revoked') });
    await adasHost.invites.approveJoinRequest({ inviteId: await idOn(adasHost, 'approved') });
    await adasHost.invites.denyJoinRequest({ inviteId: await idOn(adasHost, 'denied') });
    // Follows the order of the groups, so the fourth and fifth entries say that an approved
    // request ends as 'accepted' and a denied one as 'declined'.
    const ends = ['accepted', 'declined', 'revoked', 'accepted', 'declined'];
    for (const { host } of pair) {
      await eventually(async () => {
        const rows = await rowsOn(host);
        const statuses = [...groupIds.values()].map(
          (id) => rows.find(({ groupId }) => groupId === id)?.status,
        );
        assert.deepEqual(statuses, ends);
      });
    }
    for (const [end, groupId] of groupIds) {
      // Asked for Bob's present key, so a role left on a replaced key would not pass. No invite
      // named a role, and Reader is what the two admitted cases get.
      const role = await adasHost.call('role', groupId, bob.userId, keys[1]);
      assert.equal(role, end === 'accepted' || end === 'approved' ? Reader : None, end);
    }
  });
}
