/*
 * Runs useFileUrl against a fake host over an in-process transport, to check when a failed read is
 * tried again. The host refuses the file until connectionCount reaches 2. A notice with a new
 * count must start a read; one that changes only the state must not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseContractCall } from '../../sdk/contracts/call';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { registerHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import { inProcessTransportPair } from '../../sdk/contracts/transports';
import { textToBytes } from '../../sdk/crypto/utf8';
import { renderHook, settle } from '../../test/support/dom';
import { eventually } from '../../test/support/eventually';
import { openPerson } from '../../test/support/people';
import { useFileUrl } from './use-file-url';

test('a file whose device is off is shown once that device connects, and is not asked for in between', async (t) => {
  await openPerson('Ada', { isSingleton: true });
  const [windowSide, hostSide] = inProcessTransportPair();
  let connectionCount = 0;
  let readCount = 0;
  let subscriptionId: string | undefined;
  hostSide.on(CONTRACT_REQUEST_CHANNEL, async (message) => {
    const call = parseContractCall(message);
    // Later notices must carry the id of the hook's subscription, so it is kept from the request.
    if (call.operation === 'subscribe') ({ subscriptionId } = call);
    if (call.name === 'status') return { connectionCount };
    readCount++;
    if (connectionCount < 2) throw new Error('No connected device has it');
    const bytes = textToBytes('hello');
    return { bytes, fileSize: bytes.length };
  });
  function publish(count: number, state: string): Promise<void> {
    // Set before the notice goes out, since the read that the notice sets off is answered by this
    // count.
    connectionCount = count;
    const value = { connectionCount, state };
    return settle(() => hostSide.emit(CONTRACT_NOTIFY_CHANNEL, { subscriptionId, value }));
  }
  t.after(registerHostContractTransport(windowSide));

  const hook = await renderHook(useFileUrl, 'photo');
  await eventually(() => assert.match(String(hook.current.error), /No connected device has it/));
  await publish(1, 'syncing');
  await eventually(() => assert.ok(readCount > 1));
  // The retry at one connection has been counted by now. The next notice repeats that count with
  // another state, so the number of reads must stay the same.
  const readsBefore = readCount;
  await publish(1, 'synced');
  assert.equal(readCount, readsBefore);
  await publish(2, 'synced');
  await eventually(() => assert.match(String(hook.current.url), /^blob:/));
  assert.equal(hook.current.error, undefined);
});
