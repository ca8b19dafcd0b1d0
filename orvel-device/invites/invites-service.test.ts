import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorFields } from '../../sdk/data/users/signing';
import { Device } from '../../sdk/device-links/device';
import { sealInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { type AnchorOutcome, setAnchorFetcher } from '../../sdk/key-resolution/anchor-hooks';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../test/support/anchors';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { connectionPair } from '../../test/support/links';
import { newIdentity, rotated } from '../../test/support/people';
import { bootDevice } from '../../test/support/running-device';
import { INVITE_CALL } from './courier';
import { inviteIdOf } from './invite-rows';
import { issueContactLink } from './issuing';

test('a slow site of a stranger who takes back an invite holds up no other invite', async (t) => {
  t.mock.method(console, 'warn', () => {});
  const { close, keys, runtime, userId } = await bootDevice();
  t.after(close);
  const { connectionManager, invites } = runtime;
  const eve = anchored(newIdentity('Eve'), anchorAt('eve'));
  const next = rotated(eve);
  const { publicKey, publicBoxKey } = eve.keys;
  const counterpart = { userId: eve.userId, publicKey, publicBoxKey, ...anchorFields(eve.user) };
  const nonce = newInviteNonce();
  const { inviteId } = await invites.context.rows.add({
    ...{ inviteId: inviteIdOf.offered(nonce, counterpart), nonce, counterpart, epoch: 0 },
    ...{ direction: 'in', type: 'group', mode: 'direct' },
    ...{ groupId: newid(), role: GroupMemberRole.Reader },
    expiresAt: new Date(Date.now() + 3_600_000),
  });
  const statusNow = async () => (await invites.context.rows.get(inviteId))?.status;

  const [asked, answer] = [gate(), gate<AnchorOutcome>()];
  t.after(() => setAnchorFetcher(undefined));
  setAnchorFetcher(() => {
    asked.open();
    return answer.opened;
  });
  const { client, server, address } = connectionPair({
    clientDevice: new Device(next.userId, newid(), next.keys),
    serverDevice: connectionManager.localDevice,
  });
  connectionManager.expectConnection(server);
  await client.doHandshake(address);
  await connectionManager.addConnection(server);
  const { secretKey: _, ...publicKeys } = next.keys;
  const by = { userId: next.userId, ...publicKeys };
  const no = { kind: 'invite-decline', inviteNonce: nonce, by } as const;
  const taken = client.emit(INVITE_CALL, sealInviteEnvelope(no, next.keys, { userId, ...keys }));
  await asked.opened;

  let isIssued = false;
  void invites.inTurn((context) => issueContactLink(context)).then(() => (isIssued = true));
  await eventually(() => assert.ok(isIssued)).finally(() => answer.open(listing(next)));
  assert.equal(await statusNow(), 'pending');
  assert.equal(await taken, true);
  assert.equal(await statusNow(), 'revoked');
});
