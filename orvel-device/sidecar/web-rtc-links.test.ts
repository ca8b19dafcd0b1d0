/*
 * Exercises both sides of WebRtcLinks without a carrier between them. The tests spy on
 * carriedMessages.handle and pick the registered handlers out of the recorded calls, so a carried
 * question becomes a plain function call. The first runs two sidecars and checks the order of the
 * handshake; the second uses a channel source that answers at once and checks which setups survive
 * a flood.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { Device } from '../../sdk/device-links/device';
import { newid } from '../../sdk/util/ids';
import { openDevice } from '../../test/support/network';
import { startSidecar } from '../../test/support/sidecar';
import type { KnownDevice } from '../net/store-directory';
import { MAX_INCOMING_SETUPS } from '../net/transport-setups';
import { SidecarChannel } from './sidecar-channel';
import { WebRtcLinks } from './web-rtc-links';

test('a dialler tells its candidates only once its sidecar has set the answer, and they open the link', async (t) => {
  const dialler = await openDevice(t, 'Ann');
  const dialled = await openDevice(t, dialler);
  let processId = 0;
  const slowSidecar = await startSidecar(t, {
    onStatus(status, detail) {
      if (status === 'ready') processId = Number(detail?.replace(/\D/g, ''));
    },
  });
  // Spied on before the sidecars attach: WebRtcLinks registers its topics in its constructor, so a
  // later spy would record none of them.
  const handle = t.mock.method(dialled.connectionManager.carriedMessages, 'handle');
  slowSidecar.attachConnectionManager(dialler.connectionManager, dialler.localDevice);
  (await startSidecar(t)).attachConnectionManager(dialled.connectionManager, dialled.localDevice);

  const {
    userId,
    keys: { publicKey },
  } = dialler;
  const events: string[] = [];
  // Runs the other end's handler directly, with the dialler as sender. After an offer it freezes
  // the dialler's sidecar for 200 ms before handing back the answer, so candidates sent without
  // waiting for the sidecar would be noted ahead of "sidecar goes on".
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
  // connect() swallows a failed dial, so the link itself has to be looked at.
  assert.ok(dialler.linkTo(dialled)?.hasPathAsGoodAs('wrtc'));
});

test('a member who offers links without end pushes out only their own', async (t) => {
  const { connectionManager, localDevice } = await openDevice(t, 'Ann');
  const { mock } = t.mock.method(connectionManager.carriedMessages, 'handle');
  const channels: SidecarChannel[] = [];
  const links = new WebRtcLinks(connectionManager, localDevice, {
    isAvailable: () => true,
    openChannel(_, onSignal) {
      const channel = new SidecarChannel(channels.length, { write() {}, onClosed() {} });
      onSignal({ type: 'answer', sdp: { type: 'answer', sdp: 'v=0' } });
      channel.takeReport({ type: 'gathered' });
      channels.push(channel);
      return channel;
    },
  });
  t.after(() => links.dispose());
  const takeOffer = mock.calls.find((call) => call.arguments[0] === 'wrtc.offer')?.arguments[1];
  const [friend, flooder] = [new Device(), new Device()];
  for (const sender of [friend, ...Array<Device>(MAX_INCOMING_SETUPS + 2).fill(flooder)]) {
    await takeOffer?.({ connectionId: newid(), sdp: 'v=0' }, sender);
  }
  const areOpen = channels.map((channel) => !channel.closeReason);
  // The offers number MAX_INCOMING_SETUPS + 3, three more than the constant. The flooder's three
  // oldest, at 1 to 3, make room, while the friend's at 0 stays open although it is older still.
  assert.deepEqual(areOpen.slice(0, 5), [true, false, false, false, true]);
});
