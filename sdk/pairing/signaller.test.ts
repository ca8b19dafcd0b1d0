/*
 * Runs PairingSignaller in memory, with plain objects as visitors in place of sockets. visit makes
 * one visitor and records the events sent to it; openRoom builds on it to give a room with its
 * destination seated and a source that has yet to join. The tests then drive requests through ask
 * and compare the resulting codes. Where lifetimes or limits by time matter, mocked clocks are set
 * before the signaller is made, so that its timers run on them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newToken } from '../crypto/keys';
import { DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS } from './constants';
import { PairingSignaller } from './signaller';

/**
 * Each visitor gets a random address unless one is given, so the limits by address do not add up
 * across visitors by accident.
 */
function visit(signaller: PairingSignaller, address = newToken(), mayCreateRoom = true) {
  const heard: string[] = [];
  const visitor = { address, mayCreateRoom, emit: (event: string) => void heard.push(event) };
  const answer = (event: string, request?: object) =>
    signaller.answer(visitor, event, { version: 3, ...request });
  // Reduces an answer to 'ok' or its refusal code, so that one assertion can compare either.
  const ask = (event: string, request?: object) => {
    const given = answer(event, request);
    return given.ok ? 'ok' : given.code;
  };
  return { heard, answer, ask, leave: () => signaller.leave(visitor) };
}

/**
 * Asks for 400,000 ms, more than the five minutes after which the first test expects the room to
 * be gone; that test thus also shows that the signaller shortens the wish.
 */
function openRoom(signaller = new PairingSignaller()) {
  const destination = visit(signaller);
  const created = destination.answer(EVENTS.createRoom, { expiresAt: Date.now() + 400_000 });
  assert.ok(created.ok);
  return { signaller, destination, nameplate: created.nameplate, source: visit(signaller) };
}

test('a room holds two, and is gone when either leaves or after five minutes', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  // Each ending takes another path to the same close: a lost connection, a request, and the room's
  // timer.
  const endings: ((room: ReturnType<typeof openRoom>) => unknown)[] = [
    ({ source }) => source.leave(),
    ({ source, nameplate }) => source.ask(EVENTS.deleteRoom, { nameplate }),
    () => context.mock.timers.tick(300_000),
  ];
  for (const end of endings) {
    const room = openRoom();
    const { signaller, source, destination, nameplate } = room;
    assert.equal(source.ask(EVENTS.joinRoom, { nameplate }), 'ok');
    // These two visitors are new and hold no seat. The first finds the source's seat taken; the
    // second may not delete a room that it is not in.
    assert.equal(visit(signaller).ask(EVENTS.joinRoom, { nameplate }), 'occupied');
    assert.equal(visit(signaller).ask(EVENTS.deleteRoom, { nameplate }), 'forbidden');
    end(room);
    // The destination hears peerLeft in each case, since only the one who leaves is spared it, and
    // when the timer ends the room there is no leaver.
    assert.deepEqual(destination.heard, [EVENTS.peerJoined, EVENTS.peerLeft]);
    assert.equal(visit(signaller).ask(EVENTS.joinRoom, { nameplate }), 'not-found');
  }
});

test('signals pass in sequence, in the own role, and within their bounds', () => {
  const { source, destination, nameplate } = openRoom();
  source.ask(EVENTS.joinRoom, { nameplate });
  const candidate = { kind: 'candidate', payload: { candidate: 'c' } };
  const offer = (sdp: string) => ({ kind: 'offer', payload: { type: 'offer', sdp } });
  // The later members win in the spread, so a case can replace the role. The mac is just a random
  // token: the signaller checks its form, and only the other device can check its value.
  const send = (sequence: number, members: object = candidate) =>
    source.ask(EVENTS.signal, {
      nameplate,
      senderRole: 'source',
      sequence,
      mac: newToken(),
      ...members,
    });
  assert.equal(send(2), 'out-of-order');
  // The sequence is right here, so the refusal comes from the role: this visitor sits as the
  // source.
  assert.equal(send(1, { ...candidate, senderRole: 'destination' }), 'forbidden');
  assert.equal(send(1, { kind: 'other' }), 'invalid');
  // The bound is on bytes, not characters: 40,000 times 'ä' is 80,000 bytes in UTF-8.
  assert.equal(send(1, offer('ä'.repeat(40_000))), 'too-large');
  for (let sequence = 1; sequence <= 64; sequence++) assert.equal(send(sequence), 'ok');
  // The 65th candidate is refused without using up its number, so the offers below start at 65
  // again.
  assert.equal(send(65), 'rate-limited');
  // Signals other than candidates have an allowance of their own: 68 passed less 64 candidates
  // makes 4, and the next offer, 69, is refused.
  for (let sequence = 65; sequence <= 68; sequence++)
    assert.equal(send(sequence, offer('v')), 'ok');
  assert.equal(send(69, offer('v')), 'rate-limited');
  assert.equal(destination.heard.filter((event) => event === EVENTS.signal).length, 68);
});

test('a stranger can neither walk through the rooms, nor hoard them, nor fetch TURN logins', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  // Ties the monotonic clock to the mocked date, so that one tick moves both.
  context.mock.method(performance, 'now', () => Date.now());
  const { signaller, destination, nameplate } = openRoom(
    new PairingSignaller(() => [{ urls: 'stun:a' }]),
  );
  // A new visitor each time, but from the same address: reconnecting must not renew the allowance.
  const stranger = () => visit(signaller, '10.0.0.9');
  const create = (visitor = stranger(), inMs = 1000) =>
    visitor.ask(EVENTS.createRoom, { expiresAt: Date.now() + inMs });
  for (let count = 0; count < 10; count++) {
    // Nameplate 0 is no valid number, yet the attempt counts, because the signaller takes from the
    // allowance before it parses the request.
    stranger().ask(EVENTS.joinRoom, { nameplate: 0 });
    assert.equal(create(), 'ok');
  }
  assert.equal(create(), 'rate-limited');
  // The nameplate is a real one, so only the ten spent attempts stand in the way. Joins and
  // creations are counted apart, which is why ten of each fit in the loop.
  assert.equal(stranger().ask(EVENTS.joinRoom, { nameplate }), 'rate-limited');
  assert.equal(stranger().ask(EVENTS.getIceServers), 'forbidden');
  assert.equal(destination.ask(EVENTS.getIceServers), 'ok');
  // The destination already has a seat, and a visitor can hold only one at a time.
  assert.equal(create(destination), 'forbidden');
  assert.equal(create(visit(signaller, 'guest', false)), 'forbidden');
  assert.equal(create(visit(signaller), 0), 'expired');
  assert.equal(create(visit(signaller), 420_001), 'invalid');
  // A minute renews the allowance, while the room from openRoom still stands, so the same join now
  // succeeds.
  context.mock.timers.tick(60_000);
  assert.equal(stranger().ask(EVENTS.joinRoom, { nameplate }), 'ok');
});
