/*
 * Boots a device and checks that an invite message whose sender's key is still being looked up
 * does not occupy the turn queue that row-changing steps share. `sendsFrom` leaves the anchor
 * lookup of a rotated key hanging, requires a contact link to be issued through `inTurn`
 * meanwhile, and returns a function that lets the lookup finish. A one-use group link supplies the
 * message, and its accepted row is counted at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Device } from '../../sdk/device-links/device';
import { sealInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import { type AnchorOutcome, setAnchorFetcher } from '../../sdk/identity/anchor-hooks';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { connectionPair } from '../../test/support/links';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  rotated,
} from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { INVITE_CALL } from './courier';
import { issueContactLink, issueGroupLink } from './links';

test('a slow site of somebody who uses a link under a new key holds up no other invite', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const device = await bootDevice();
  t.after(device.close);
  const { keys, runtime, userId } = device;
  const { connectionManager, invites } = runtime;
  const { rows } = invites.context;
  // The fetcher is set for the whole module, so it is unset again when the test ends.
  t.after(() => setAnchorFetcher(undefined));

  /** Under her next key. Her site first answers when the result is called. */
  async function sendsFrom(
    eve: Identity,
    messageBy: (sender: InviteIdentity) => InviteMessage,
  ): Promise<() => Promise<void>> {
    const next = rotated(eve);
    const [asked, answer] = [gate(), gate<AnchorOutcome>()];
    setAnchorFetcher(async () => {
      asked.open();
      return answer.opened;
    });
    const { client, server, address } = connectionPair({
      clientDevice: new Device(next.userId, newid(), next.keys),
      serverDevice: connectionManager.localDevice,
    });
    connectionManager.expectConnection(server);
    await client.doHandshake(address);
    // The service starts to answer `INVITE_CALL` when a link opens, so the connection is added
    // before anything is emitted.
    await connectionManager.addConnection(server);
    const { secretKey: _, ...publicKeys } = next.keys;
    const sent = messageBy({ userId: next.userId, ...publicKeys });
    // Not awaited yet: the reply depends on `answer`, which opens only in the returned function or
    // after a failure.
    const taken = client.emit(
      INVITE_CALL,
      sealInviteEnvelope(sent, next.keys, { userId, ...keys }),
    );
    // From here the lookup is surely under way, so the link below is issued while it hangs, not
    // before it.
    await asked.opened;
    let isIssued = false;
    void invites.inTurn((context) => issueContactLink(context)).then(() => (isIssued = true));
    // A held turn would leave `isIssued` false. The lookup is then answered before the rethrow, so
    // that the pending call does not hang on.
    await eventually(() => assert.ok(isIssued)).catch((error) => {
      answer.open(listing(next));
      throw error;
    });
    return async () => {
      answer.open(listing(next));
      assert.equal(await taken, true);
    };
  }

  const member = anchored(newIdentity('Eve'), anchorAt('eve'));
  const group = await foundGroup(device);
  await addMember(group, member, GroupMemberRole.Reader);
  const terms = { groupId: group.dataContextId, role: GroupMemberRole.Reader } as const;
  const { token } = await issueGroupLink(invites.context, { ...terms, mode: 'open', uses: 1 });
  const request = { kind: 'group-join-request', token, requesterDeviceId: newid() } as const;
  const confirmMember = await sendsFrom(member, (requester) => ({ ...request, requester }));
  await confirmMember();
  assert.equal(await rows.table.count({ direction: 'in', mode: 'open', status: 'accepted' }), 1);
});
