/*
 * Follows invite calls over in-process links to see when they arrive, at which link and for which
 * store. The order matters: the first call must start before any user context is set in this
 * process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { setUserContext } from '../../sdk/context/current';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { registerHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import { inProcessTransportPair } from '../../sdk/contracts/transports';
import { invitesContractId } from '../../sdk/system/ids';
import { newid } from '../../sdk/util/ids';
import { callOf } from '../../test/support/contracts';
import { openTestUser } from '../../test/support/user-context';
import { invitesContract } from './invites';

/** Registers a new link, and answers the calls that reach its far end. */
function connect(): unknown[] {
  const calls: unknown[] = [];
  const [windowSide, hostSide] = inProcessTransportPair();
  // The round trip through JSON drops members that are undefined, which the strict `deepEqual`
  // would otherwise count as a difference.
  hostSide.on(CONTRACT_REQUEST_CHANNEL, (call) => calls.push(JSON.parse(JSON.stringify(call))));
  registerHostContractTransport(windowSide);
  return calls;
}

test('invite calls wait for sign-in, and go to the personal store over the current link', async (t) => {
  const { userId, userContext, close } = await openTestUser();
  t.after(close);
  const groupContext = userContext.getDataContext(newid());
  // Makes a group the active one, so a call that took the default context would carry the wrong
  // `dataContextId`.
  t.mock.method(userContext, 'defaultDataContext', () => groupContext);
  const expected = callOf({ contractId: invitesContractId, version: 1 }, 'tool listInvites run', {
    args: [{ direction: 'in' }],
    dataContextId: userId,
  });
  const list = () => invitesContract.tools.listInvites({ direction: 'in' });

  const firstCalls = connect();
  const early = list();
  // Gives a call that did not wait for sign-in the time to arrive, without which the zero below
  // would prove little.
  await setImmediate();
  assert.equal(firstCalls.length, 0);
  setUserContext(userContext);
  await early;

  const secondCalls = connect();
  await list();
  // One call at each link: the second went to the new link and did not reach the old one too.
  assert.deepEqual([firstCalls, secondCalls], [[expected], [expected]]);
});
