import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { deferred } from '../../sdk/util/deferred';
import { eventually } from '../../test/support/eventually';
import { newIdentity, openPerson } from '../../test/support/people';
import type { Courier } from './courier';
import { InviteRows, inviteIdOf } from './invite-rows';
import { Outbox } from './outbox';

test('whoever waits for an answer that is on its way waits for one try, and the next way is tried after it', async () => {
  const { userContext } = await openPerson('Ann');
  const { userId, keys } = newIdentity('Bob');
  const rows = new InviteRows(userContext);
  const nonce = newInviteNonce();
  const row = await rows.add({
    inviteId: inviteIdOf.received(nonce, { userId, ...keys }),
    nonce,
    direction: 'in',
    type: 'contact',
    mode: 'contact',
    epoch: 0,
    expiresAt: new Date(Date.now() + 60_000),
    counterpart: { userId, publicKey: keys.publicKey, publicBoxKey: keys.publicBoxKey },
    payload: { contents: 'Yes', nonce, fromPublicKey: keys.publicBoxKey },
    deliveryState: 'queued',
  });
  const tries: ReturnType<typeof deferred<boolean>>[] = [];
  const deliver = () => {
    tries.push(deferred());
    return tries.at(-1)!.promise;
  };
  const courier = { deliver, reach: async () => {} };
  const outbox = new Outbox(rows, courier as unknown as Courier);

  const sends = [outbox.send(row), outbox.send(row)];
  await eventually(() => assert.equal(tries.length, 1));
  const afterwards = outbox.sendTo(userId); // another link has opened
  tries[0]!.resolve(false);
  assert.deepEqual(await Promise.all(sends), [false, false]);
  await eventually(() => assert.equal(tries.length, 2));
  tries[1]!.resolve(true);
  await afterwards;
  assert.equal((await rows.get(row.inviteId))?.deliveryState, 'sent');
});
