import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openDevice } from '../../test/support/network';
import { startSidecar } from '../../test/support/sidecar';
import type { KnownDevice } from '../net/store-directory';

test('a dialler tells its candidates only once its sidecar has set the answer, and they open the link', async (t) => {
  const dialler = await openDevice(t, 'Ann');
  const dialled = await openDevice(t, dialler);
  let processId = 0;
  const slowSidecar = await startSidecar(t, {
    onStatus(status, detail) {
      if (status === 'ready') processId = Number(detail?.replace(/\D/g, ''));
    },
  });
  const handle = t.mock.method(dialled.connectionManager.carriedMessages, 'handle');
  slowSidecar.attachConnectionManager(dialler.connectionManager, dialler.localDevice);
  (await startSidecar(t)).attachConnectionManager(dialled.connectionManager, dialled.localDevice);

  const {
    userId,
    keys: { publicKey },
  } = dialler;
  const events: string[] = [];
  async function carry(_target: KnownDevice, topic: string, body?: unknown): Promise<unknown> {
    if (JSON.stringify(body)?.includes('typ host')) events.push('candidates told');
    const handler = handle.mock.calls.find((call) => call.arguments[0] === topic)?.arguments[1];
    const answer = await handler?.(body, { userId, publicKey, deviceId: dialler.deviceId });
    if (topic !== 'wrtc.offer') return answer;
    process.kill(processId, 'SIGSTOP');
    void sleep(200).then(() => {
      events.push('sidecar goes on');
      process.kill(processId, 'SIGCONT');
    });
    // Only the dialled end will know where to call.
    return { ...(answer as object), candidates: [] };
  }
  t.mock.method(dialler.connectionManager.carriedMessages, 'ask', carry);

  const device = { userId, publicKey, deviceId: dialled.deviceId, storeIds: [], addresses: [] };
  await slowSidecar.connect(device, 'test');
  assert.deepEqual(events, ['sidecar goes on', 'candidates told']);
  assert.ok(dialler.linkTo(dialled)?.hasPathAsGoodAs('wrtc'));
});
