// Both controllers in one process, over real signallers and a real sidecar. Only the keychain and
// the runtime are stood in for.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createTcpServer } from 'node:net';
import { after, before, type TestContext, test } from 'node:test';
import { Server } from 'socket.io';
import { Ceremony } from '../../orvel-device/pairing/ceremony';
import { PairingChannel } from '../../orvel-device/pairing/channel';
import { confirmPeer } from '../../orvel-device/pairing/confirm';
import { DevicePairingController } from '../../orvel-device/pairing/controller';
import { openRoom } from '../../orvel-device/pairing/rendezvous';
import { SignalExchange } from '../../orvel-device/pairing/signal-exchange';
import { connectToSignaller } from '../../orvel-device/pairing/signaller-link';
import { TEXTS } from '../../orvel-device/pairing/texts';
import type {
  CreateWebRtcSession,
  DestinationDependencies,
  PairingDependencies,
  SourceDependencies,
} from '../../orvel-device/pairing/types';
import { connectPairingWebSocket } from '../../orvel-device/pairing/web-socket';
import { WebRTCSidecar } from '../../orvel-device/sidecar/web-rtc-sidecar';
import { hydrateKeys, newKeys } from '../../sdk/crypto/keys';
import { Device } from '../../sdk/device-links/device';
import type { BinaryPeerTransport } from '../../sdk/device-links/transport';
import { wrapSocketIOAsBinaryPeer } from '../../sdk/device-links/wire/socket-io-transport';
import { formatPairingCode, generatePairingWords, parsePairingCode } from '../../sdk/pairing/code';
import {
  DEVICE_PAIRING_WEBSOCKET_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
  DEVICE_PAIRING_SIGNALING_NAMESPACE as SIGNALING_NAMESPACE,
  DEVICE_PAIRING_SIGNALING_PATH as SIGNALING_PATH,
} from '../../sdk/pairing/constants';
import type { PairingCredentials } from '../../sdk/pairing/credentials';
import { startPairingPake } from '../../sdk/pairing/pake';
import { derivePairingWebSocketToken } from '../../sdk/pairing/session-keys';
import { PairingSignaller } from '../../sdk/pairing/signaller';
import type { PairingSignal } from '../../sdk/pairing/signals';
import { devicePairingStateSchema, type PairingPhase } from '../../sdk/pairing/state';
import { deferred } from '../../sdk/util/deferred';
import {
  findLocalSignallers,
  serveLocalSignaller,
} from '../../server/device-pairing/local-signaller';
import { createScopedSidecarPairingSession } from '../../server/device-pairing/sidecar-session';
import { startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { sidecarBinary } from '../support/sidecar';
import { startTurnServer } from '../support/turn-server';

/**
 * One sidecar serves the whole file, and each ceremony opens its own session on it.
 */
let sidecar: WebRTCSidecar;
before(async () => {
  sidecar = new WebRTCSidecar({ binaryPath: await sidecarBinary() });
});
after(() => sidecar.dispose());

const createWebRtcSession: CreateWebRtcSession = (input) =>
  createScopedSidecarPairingSession(input, sidecar);

/**
 * What a test changes about the two devices. The first three are spread over the defaults and win
 * field by field; the other two alter what happens inside the default installCredentials, and have
 * no effect if a test replaces that function.
 */
interface Setting {
  signallers?: Partial<PairingDependencies>;
  source?: Partial<SourceDependencies>;
  destination?: Partial<DestinationDependencies>;
  commit?(): Promise<void>;
  /**
   * The device that the destination turns into. Left out, it is built from the received
   * credentials and so belongs to the right account; another one plays an install that ended in
   * the wrong account.
   */
  becomes?: Device;
}

/**
 * Sets up a source and a destination that can pair as often as a test likes. Both get the same
 * dependencies, since each asks just for those of the role it plays.
 */
async function twoDevices(t: TestContext, setting: Setting = {}) {
  const port = await freePort();
  const device = new Device();
  const credentials = { userId: device.userId, secretKey: device.keys.secretKey };
  /** What has happened to the account's secret, in order. */
  const steps: string[] = [];
  let installed: PairingCredentials | undefined;
  const dependencies: PairingDependencies = {
    // Serving and finding use the same free port, so the devices of one test meet each other and
    // not those of another.
    serveLocalSignaller: (signaller) => serveLocalSignaller(signaller, port),
    findLocalSignallers: (signal, onFound) => findLocalSignallers(signal, onFound, port),
    ...setting.signallers,
    getSourceDependencies: async () => ({
      device,
      presentation: { deviceName: 'Desk' },
      createWebRtcSession,
      connectWebSocket: connectPairingWebSocket,
      // Asking for the credentials is the moment the secret starts to move, so it is noted here. A
      // test that replaces this function loses the 'sealed' step as well.
      getCredentials() {
        steps.push('sealed');
        return credentials;
      },
      ...setting.source,
    }),
    getDestinationDependencies: async () => ({
      createWebRtcSession,
      // Receiving adds no step: the controller has to call commit or rollback for one to appear.
      // Their order after 'sealed' is what the tests compare.
      async installCredentials(received) {
        installed = received;
        const become =
          setting.becomes ??
          new Device(received.userId, undefined, hydrateKeys(received.secretKey));
        return {
          initializedDevice: become.getDeviceInfo().contents,
          commit: setting.commit ?? (async () => void steps.push('committed')),
          rollback: async () => void steps.push('rolled back'),
        };
      },
      meetSource: async () => {},
      ...setting.destination,
    }),
  };
  const [source, destination] = [side(t, dependencies), side(t, dependencies)];

  // A destination that could not open a room has no code. Failing with the error from its state
  // says more than a missing value would.
  async function showCode() {
    const { code } = await destination.controller.startDestination({ deviceName: 'Lap' });
    return code ?? assert.fail(destination.state().error);
  }
  // Stops where both users have a decision in front of them and no secret has moved. The code is
  // awaited first, as the source can do nothing without it.
  async function meet() {
    await source.controller.startSource(await showCode());
    await Promise.all([source, destination].map((each) => each.reach('waiting-for-approval')));
  }
  // Clears the steps first, so it can follow ceremonies that failed or be tried again as a whole.
  // Nothing may be noted until the approval, and then 'sealed' has to come before 'committed'.
  async function pair() {
    steps.length = 0;
    await meet();
    assert.deepEqual(steps, []);
    source.controller.approve(source.sessionId());
    assert.equal((await source.reach('complete')).notice, undefined);
    await destination.reach('complete');
    assert.deepEqual([installed, steps], [credentials, ['sealed', 'committed']]);
  }
  return { source, destination, signallers: dependencies, steps, port, showCode, meet, pair };
}

function side(t: TestContext, dependencies: PairingDependencies) {
  const controller = new DevicePairingController(dependencies);
  // Every state a test looks at goes through the schema, so one with a wrong shape fails wherever
  // it turns up.
  const state = () => devicePairingStateSchema.parse(controller.state());
  const sessionId = () => state().sessionId ?? '';
  t.after(() => controller.cancel(sessionId()));
  // Waits for a phase but also stops at 'error', so a ceremony that failed is reported at once
  // with its reason instead of after the whole waiting time. Waiting for 'error' itself works the
  // same way.
  const reach = async (phase: PairingPhase) => {
    const reached = await eventually(() => {
      assert.ok([phase, 'error'].includes(state().phase), JSON.stringify(state()));
      return state();
    });
    assert.equal(reached.phase, phase, reached.error);
    return reached;
  };
  return { controller, state, sessionId, reach };
}

test('without a service two devices pair, and the port is open only meanwhile', async (t) => {
  const { source, destination, port, pair } = await twoDevices(t);
  await pair();
  assert.deepEqual(source.state().remoteDevice, { deviceName: 'Lap' });
  // Cancelling a ceremony that is over changes nothing: the success stays in view, and the same
  // state comes back.
  assert.deepEqual(await source.controller.cancel(source.sessionId()), source.state());
  assert.equal(source.state().phase, 'complete');
  assert.deepEqual(destination.state().remoteDevice, { deviceName: 'Desk' });
  await eventually(() => assert.rejects(fetch(`http://127.0.0.1:${port}`)));
});

// Without a service the origin is undefined and the devices must find each other on the local
// port. All that follows has to hold in both cases.
for (const way of ['on one network', 'through the service']) {
  test(`${way}, no secret moves in a ceremony that fails, and the next one succeeds`, async (t) => {
    const service = way === 'through the service' ? await startTestService(t) : undefined;
    const devices = await twoDevices(t, { signallers: { defaultServiceOrigin: service?.url } });
    const { source, destination, steps, showCode, meet, pair } = devices;

    const code = await showCode();
    assert.equal(destination.state().notice, undefined);
    // Changes the last word alone, so the source still reaches the right room but with a wrong
    // secret. Should the code happen to end in 'acme', 'adrift' takes its place, so the guess is
    // wrong for any code.
    await source.controller.startSource(
      code.replace(/\w+$/, (word) => (word === 'acme' ? 'adrift' : 'acme')),
    );
    for (const each of [source, destination]) {
      assert.equal((await each.reach('error')).error, 'Pairing signaling authentication failed');
    }
    await source.controller.startSource(code); // one guess for each code
    assert.equal((await source.reach('error')).error, TEXTS.noRoom);

    await meet();
    // Approval belongs to the source, for its own session, while it waits. The destination may not
    // approve, the destination's id does not count at the source, and a rejection cannot be taken
    // back.
    assert.throws(() => destination.controller.approve(destination.sessionId()), /not waiting/);
    assert.throws(() => source.controller.approve(destination.sessionId()), /not waiting/);
    source.controller.reject(source.sessionId());
    assert.throws(() => source.controller.approve(source.sessionId()), /not waiting/);
    await Promise.all([source.reach('rejected'), destination.reach('rejected')]);

    // Whichever side leaves goes back to idle, while the one left behind is told with an error and
    // does not wait on.
    for (const [leaver, other] of [
      [source, destination],
      [destination, source],
    ] as const) {
      await meet();
      assert.deepEqual(await leaver.controller.cancel(leaver.sessionId()), { phase: 'idle' });
      await other.reach('error');
    }
    // Covers every ceremony above. The same two controllers then pair, so no failure has left
    // anything behind that blocks them.
    assert.deepEqual(steps, []);
    await pair();
  });
}

test('with the service away the code carries a notice, and still works on one network', async (t) => {
  // A port that was free a moment ago, so the service's address is valid but nobody answers there.
  const defaultServiceOrigin = `http://127.0.0.1:${await freePort()}`;
  const { destination, showCode, pair } = await twoDevices(t, {
    signallers: { defaultServiceOrigin },
  });
  await showCode();
  assert.equal(destination.state().notice, TEXTS.serviceAway);
  await pair(); // which takes over from the first ceremony, and its port
});

test("devices that can only use relayed candidates pair through the service's TURN server", async (t) => {
  const turn = await startTurnServer(t);
  const service = await startTestService(t, turn.environment);
  let relayedCount = 0;
  const relayedOnly: CreateWebRtcSession = (input) =>
    createWebRtcSession({
      ...input,
      // Drops direct candidates before the other device hears of them, which leaves the relay as
      // the one way through. The count shows that relayed ones did turn up.
      onLocalCandidate(found) {
        if (!found.candidate.includes('typ relay')) return;
        relayedCount++;
        input.onLocalCandidate(found);
      },
    });
  const { pair } = await twoDevices(t, {
    signallers: { defaultServiceOrigin: service.url },
    source: { createWebRtcSession: relayedOnly },
    destination: { createWebRtcSession: relayedOnly },
  });
  await eventually(pair); // a busy machine can miss the time in which the channel has to open
  assert.ok(relayedCount > 0);
});

test('a destination that offers a WebSocket of its own is reached there, without the sidecar', async (t) => {
  // The dead address comes first in the list, so the source has to get past a refused connection
  // and try the next.
  const [deadPort, port] = [await freePort(), await freePort()];
  const { source, signallers } = await twoDevices(t, {
    source: { createWebRtcSession: () => assert.fail('No sidecar') },
  });
  // The test plays the destination by hand from here, as the controller in use offers no WebSocket
  // of its own. The order is that of a real ceremony: room, joined source, keys, transport,
  // confirmation.
  const ceremony = new Ceremony('destination', () => {});
  t.after(() => ceremony.run(async () => {}));
  const room = await openRoom(ceremony, signallers);
  const code = { nameplate: room.nameplate, words: generatePairingWords() };
  await source.controller.startSource(formatPairingCode(code.nameplate, code.words));
  // The key exchange needs a partner, so it starts once somebody is in the room.
  await room.link.events.take(); // the source has joined
  const signals = new SignalExchange(ceremony, room);
  const { confirmKey } = await signals.agreeOnKeys(code);

  const httpServer = createServer();
  const server = new Server(httpServer, { serveClient: false });
  t.after(() => server.close());
  const accepted = deferred<BinaryPeerTransport>();
  server.of(DEVICE_PAIRING_WEBSOCKET_NAMESPACE).on('connection', (socket) => {
    // The token comes from the key both sides agreed on, so a connection from anyone else does not
    // settle the promise.
    if (socket.handshake.auth.token === derivePairingWebSocketToken(confirmKey))
      accepted.resolve(wrapSocketIOAsBinaryPeer(socket));
  });
  await once(httpServer.listen(port, '127.0.0.1'), 'listening');
  const urls = [deadPort, port].map((each) => `ws://127.0.0.1:${each}`);
  const { endpointNonce } = signals;
  // WebRTC is offered too, yet the source has to choose the WebSocket: its own createWebRtcSession
  // fails the test if it is called.
  const payload = { endpointNonce, webrtc: true, websocket: { urls } };
  signals.send({ kind: 'transport-options', payload });
  const remoteNonce = (await signals.receive('transport-options')).payload.endpointNonce;
  await signals.receive('transport-choice');

  // Names the address that was really used, here the second, as the first has no listener.
  const identity = { transport: 'ws', transportBinding: urls[1]! } as const;
  const channel = new PairingChannel(ceremony, await accepted.promise, identity);
  const introduction = { device: new Device(), presentation: {}, confirmKey, remoteNonce };
  await confirmPeer(ceremony, signals, channel, introduction);
  await source.reach('waiting-for-approval');
});

test('an install that went wrong is rolled back, and never shown as a plain success', async (t) => {
  // The install works but ends in another account, which the source can tell from the device that
  // is reported back.
  const otherAccount = await twoDevices(t, { becomes: new Device() });
  // The commit itself fails, after the install had looked right. Whatever part of the 999
  // characters ends up in a state still has to pass the schema.
  const lockedKeychain = await twoDevices(t, {
    commit: () => Promise.reject(new Error('x'.repeat(999))),
  });
  for (const { source, destination, steps, meet } of [otherAccount, lockedKeychain]) {
    await meet();
    source.controller.approve(source.sessionId());
    await destination.reach('error');
    assert.deepEqual(steps, ['sealed', 'rolled back']);
  }
  // The source knows that the first install went wrong and reports an error. In the second case it
  // has already accepted the device and cannot know about the commit, so it completes with a
  // notice.
  assert.match((await otherAccount.source.reach('error')).error ?? '', /did not sign in/);
  assert.equal((await lockedKeychain.source.reach('complete')).notice, TEXTS.unconfirmed);
});

test('wherever the line is cut, neither device says that the new one is signed in when it may not be', async (t) => {
  // In the order they are sent, which the index checks below depend on: a new message has to be
  // added at its own place and the limits moved.
  const messages = ['device', 'confirmation', 'credentials', 'receipt', 'accepted', 'complete'];
  for (const [index, message] of messages.entries()) {
    const cutOff: CreateWebRtcSession = async (input) => {
      const session = await createWebRtcSession(input);
      const { peer } = session;
      const send = peer.send.bind(peer);
      // Destroys the connection in place of sending the chosen message. Both devices are wrapped
      // this way, so it does not matter which of them sends it.
      peer.send = (bytes) =>
        Buffer.from(bytes).includes(`"type":"${message}"`) ? peer.destroy() : send(bytes);
      return session;
    };
    const { source, destination, steps, showCode } = await twoDevices(t, {
      source: { createWebRtcSession: cutOff },
      destination: { createWebRtcSession: cutOff },
    });
    await source.controller.startSource(await showCode());
    // Cut at 'device' or 'confirmation', the ceremony ends before anybody is asked. From
    // 'credentials' on, the source has to approve first.
    if (index > 1) {
      await source.reach('waiting-for-approval');
      source.controller.approve(source.sessionId());
    }
    // Without the last message the destination is signed in already, so it alone succeeds here. At
    // 'accepted' it has not committed and must end in an error.
    const isSignedIn = message === 'complete';
    await destination.reach(isSignedIn ? 'complete' : 'error');
    assert.equal(steps.at(-1) === 'committed', isSignedIn, message);
    // Cut at 'receipt' (index 3) the source fails, as it never heard of an install. Cut at
    // 'accepted' (4) or 'complete' (5) it cannot tell whether the other side went on, so it
    // completes with the notice and not as a plain success.
    const { notice } = await source.reach(index > 3 ? 'complete' : 'error');
    assert.equal(notice, index > 3 ? TEXTS.unconfirmed : undefined);
  }
});

test("credentials that are not the confirmed device's own are not installed", async (t) => {
  // A well-formed user id and key that belong to neither device. This function notes no 'sealed',
  // so the empty steps at the end mean that nothing was committed or rolled back.
  const getCredentials = () => ({ userId: new Device().userId, secretKey: newKeys().secretKey });
  const { source, destination, steps, meet } = await twoDevices(t, { source: { getCredentials } });
  await meet();
  source.controller.approve(source.sessionId());
  assert.match((await destination.reach('error')).error ?? '', /not the other device's own/);
  assert.deepEqual(steps, []);
});

test('an approval after the expiry sends nothing, though no timer has fired', async (t) => {
  const { source, destination, steps, meet } = await twoDevices(t);
  await meet();
  // Moves the clock to the moment of expiry but leaves the timers real, so the one that would end
  // the ceremony has not fired. The approval has to look at the time itself.
  t.mock.timers.enable({ apis: ['Date'], now: source.state().expiresAt });
  source.controller.approve(source.sessionId());
  for (const each of [source, destination])
    assert.equal((await each.reach('error')).error, TEXTS.expired);
  assert.deepEqual(steps, []);
});

test('a failure stays on either device, whoever reads it late, and a code expires', async (t) => {
  // Finds nobody, so the source fails on its own while the destination goes on showing its code.
  const { source, destination, showCode } = await twoDevices(t, {
    signallers: { findLocalSignallers: async () => {} },
  });
  // Comes before the code is made, so that the expiry timer is already a mocked one.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  await source.controller.startSource(await showCode());
  // setImmediate is not mocked, so this lets work that is already due finish before the clock
  // moves.
  await new Promise(setImmediate);
  // The code lasts 300 seconds: still shown at 299, expired one second later. The extra hour after
  // that shows that no later timer clears either error.
  t.mock.timers.tick(299_000);
  assert.equal(destination.state().phase, 'showing-code');
  t.mock.timers.tick(1000);
  await new Promise(setImmediate);
  t.mock.timers.tick(3_600_000);
  assert.deepEqual(
    [source.state().error, destination.state().error],
    [TEXTS.noRoom, TEXTS.expired],
  );
});

test('a success is taken away after ten seconds', async (t) => {
  const { source, meet } = await twoDevices(t);
  await meet();
  // Mocked after the meeting, which still needs real timers, and before the approval, so the one
  // that removes the success is under the test's control.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  source.controller.approve(source.sessionId());
  await source.reach('complete');
  t.mock.timers.tick(10_000);
  assert.equal(source.state().phase, 'idle');
});

test("a neighbour can make no room at a device's own signaller, and gets one try at its code", async (t) => {
  const { destination, port, showCode } = await twoDevices(t);
  // parseInt stops at the first dash, so a code such as '7-aardvark-...' gives the room number 7.
  const nameplate = Number.parseInt(await showCode(), 10);
  const link = await connectToSignaller(`http://127.0.0.1:${port}`);
  t.after(() => link.dispose());
  const created = await link.request(EVENTS.createRoom, {
    version: 3,
    expiresAt: Date.now() + 9000,
  });
  assert.deepEqual(created, { ok: false, code: 'forbidden' });
  await link.request(EVENTS.joinRoom, { version: 3, nameplate });
  // A share that the key exchange refuses. It ends the destination's ceremony, so a stranger who
  // joins the room cannot go on guessing.
  const pake = { kind: 'pake', payload: { share: 'A'.repeat(43) } };
  await link.request(EVENTS.signal, {
    version: 3,
    nameplate,
    senderRole: 'source',
    sequence: 1,
    ...pake,
  });
  assert.equal((await destination.reach('error')).error, 'CPace received a low-order point');
});

test('programs that take every connection and say nothing do not hide the new device', async (t) => {
  // Accepts connections and never answers. They are destroyed after the test, because close()
  // alone would wait for them to end.
  const silent = createTcpServer((tcp) => t.after(() => tcp.destroy()));
  t.after(() => silent.close());
  await once(silent.listen(0, '127.0.0.1'), 'listening');
  const devices = await twoDevices(t, {
    signallers: {
      async findLocalSignallers(_, onFound) {
        // The real signaller comes last, behind 200 addresses that never answer, so a source that
        // waited for each in turn would not get there in time.
        const ports = [...Array(200).fill(Object(silent.address()).port), devices.port];
        for (const port of ports) onFound(`http://127.0.0.1:${port}`);
      },
    },
  });
  await devices.pair();
});

test('a signaller that sends rubbish is left, and the failure told in words', async (t) => {
  const httpServer = createServer();
  const server = new Server(httpServer, { path: SIGNALING_PATH, serveClient: false });
  t.after(() => server.close());
  server.of(SIGNALING_NAMESPACE).on('connection', (socket) => {
    socket.on(EVENTS.joinRoom, (_, answer) => {
      // Sends malformed signals ahead of the answer to the join, so they arrive while the source
      // is still entering the room. The good answer then makes this look like the right signaller.
      for (let count = 0; count < 100; count++) socket.emit(EVENTS.signal, [[], [], []]);
      answer({ ok: true, expiresAt: Date.now() + 60_000 });
    });
  });
  await once(httpServer.listen(0, '127.0.0.1'), 'listening');
  const { source } = await twoDevices(t, {
    signallers: { defaultServiceOrigin: `http://127.0.0.1:${Object(httpServer.address()).port}` },
  });
  await source.controller.startSource('7-aardvark-adroitness-absurd');
  assert.equal((await source.reach('error')).error, TEXTS.unexpected);
  // The source has to hang up as well as report the failure.
  await eventually(() => assert.equal(server.engine.clientsCount, 0));
});

test('a signaller that alters what it passes on ends the ceremony before anybody is asked', async (t) => {
  const guess = parsePairingCode('7-aardvark-adroitness-absurd');
  const { share } = startPairingPake('source', guess, 'http://localhost');
  // Swaps the fingerprint in the offer for another of the proper length: 31 times 'AB:' and a last
  // 'AB' make 32 bytes, as SHA-256 has. The offer stays well formed, so it is the authentication
  // that has to notice.
  const ownCertificate = (sdp: string) => sdp.replace(/(?<=sha-256 )\S+/, `${'AB:'.repeat(31)}AB`);
  const lies: ((signal: PairingSignal) => object)[] = [
    (it) => (it.kind === 'pake' ? { ...it, payload: { share } } : it),
    (it) =>
      it.kind === 'offer'
        ? { ...it, payload: { ...it.payload, sdp: ownCertificate(it.payload.sdp) } }
        : it,
  ];
  // Taken before the method is mocked. Read afterwards, it would be the mock, which would then
  // call itself without end.
  const { answer } = PairingSignaller.prototype;
  const answering = t.mock.method(PairingSignaller.prototype, 'answer');
  for (const alter of lies) {
    // Alters signals alone and passes other requests on as they are, so the devices still meet in
    // a room and the ceremony gets as far as the lie.
    answering.mock.mockImplementation(function (this: PairingSignaller, visitor, event, request) {
      const passed = event === EVENTS.signal ? alter(request as PairingSignal) : request;
      return answer.call(this, visitor, event, passed);
    });
    const { source, destination, steps, showCode } = await twoDevices(t);
    await source.controller.startSource(await showCode());
    assert.match((await destination.reach('error')).error ?? '', /authentication failed/);
    // The source never learns of a remote device, so its user has nobody to approve, and the
    // secret stays where it is.
    assert.deepEqual([(await source.reach('error')).remoteDevice, steps], [undefined, []]);
  }
});
