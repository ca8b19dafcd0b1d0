/*
 * Drives binary peer sockets over in-memory transports: a connected pair for whole conversations,
 * or a lone socket that is fed handmade frames. The first byte of a frame gives its kind: 0, 1 and
 * 2 are a complete call message, a start and a continuation, 16, 17 and 18 are the same for
 * streams, and 32 is a sealed frame. Tests look at what the transport was given, fire its events,
 * or set its buffered amount to play a peer that reads slowly. Where time matters, the clock is
 * mocked.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { decode } from '@msgpack/msgpack';
import { captureConsole } from '../../../test/support/console';
import { eventually } from '../../../test/support/eventually';
import { MemoryTransport, transportPair } from '../../../test/support/links';
import { CONTRACT_REQUEST_CHANNEL } from '../../contracts/channels';
import { txDecode } from '../../crypto/payload';
import { nextTurn } from '../../util/timers';
import { createBinaryPeerSocket } from './binary-peer-socket';
import { uint32ToBytes as u32 } from './frames';
import type { PeerSocket } from './peer-socket';
import {
  type BinaryPeerReceiveLimits,
  HANDSHAKE_BYTES,
  STRANGER_ALLOWANCE,
} from './receive-limits';

const MIB = 1024 * 1024;
/**
 * The 65,536 bytes of a small frame, less the 17 that sealing adds: the leading type byte and the
 * 16-byte Poly1305 tag.
 */
const WRTC_FRAME = 65_519;

const bytesOf = (length: number) => new Uint8Array(randomBytes(length));
/**
 * What one end sends with, the other must receive with, so a pair is armed with `keys(1, 2)` on
 * one side and `keys(2, 1)` on the other.
 */
const keys = (send: number, receive: number) => ({
  sendKey: new Uint8Array(32).fill(send),
  receiveKey: new Uint8Array(32).fill(receive),
});

function socketPair(protocol = 'wrtc') {
  const [leftWire, rightWire] = transportPair();
  const left = createBinaryPeerSocket('id', leftWire, protocol);
  const right = createBinaryPeerSocket('id', rightWire, protocol);
  right.on('echo', (args, reply) => reply(undefined, args));
  return { left, right, leftWire, rightWire };
}

function loneSocket(limits?: Partial<BinaryPeerReceiveLimits>) {
  const wire = new MemoryTransport();
  const socket = createBinaryPeerSocket('id', wire, 'ws', limits);
  const feed = (...frames: (readonly number[])[]) => {
    for (const frame of frames) wire.fire('data', Uint8Array.from(frame));
  };
  return { wire, socket, feed };
}

function call(socket: PeerSocket, name: string, args?: unknown): Promise<unknown> {
  return new Promise((resolve, reject) => {
    socket.emit(name, args, (error, result) => (error ? reject(error) : resolve(result)));
  });
}

test('a call travels as its header length, a MessagePack header and a payload', () => {
  const { wire, socket } = loneSocket();
  socket.emit('add', [1, 2], () => {});
  const frame = Buffer.from(wire.sent[0]!);
  // Byte 0 is the frame type and bytes 1 to 4 hold the header length, so the header starts at 5
  // and the payload follows it directly.
  const headerEnd = 5 + frame.readUInt32BE(1);
  const { callbackId, ...header } = decode(frame.subarray(5, headerEnd)) as Record<string, string>;
  assert.deepEqual(
    [frame[0], header, callbackId?.length],
    [0, { type: 'call', eventName: 'add' }, 25],
  );
  assert.deepEqual(txDecode(frame.subarray(headerEnd)), [1, 2]);
});

test('values, bytes and streams of every size arrive whole and at once, sealed', async () => {
  const { left, right, leftWire } = socketPair();
  left.armFrameCipher(keys(1, 2));
  right.armFrameCipher(keys(2, 1));
  const values = [undefined, [new Date(5), null], bytesOf(0), bytesOf(200_000), [bytesOf(150_000)]];
  // A complete stream frame spends three bytes on its type, the id length and a one-letter id. So
  // `a` just fits into one frame and `b` is a byte too long. The other two try an id of two bytes
  // and an empty id with an empty message.
  const streams = {
    a: bytesOf(WRTC_FRAME - 3),
    b: bytesOf(WRTC_FRAME - 2),
    é: bytesOf(300_000),
    '': bytesOf(0),
  };
  const received: Record<string, Uint8Array> = {};
  const sends = Object.entries(streams).map(([id, bytes]) => {
    // The handler is registered before its stream is sent, so that no message can arrive unheard.
    right.onRawBytes(id, (message) => Object.assign(received, { [id]: message }));
    return left.sendRawBytes(id, bytes);
  });
  assert.deepEqual(await Promise.all(values.map((value) => call(left, 'echo', value))), values);
  await Promise.all(sends);
  await eventually(() => assert.deepEqual(received, streams));
  assert.ok(leftWire.sent.every((frame) => frame[0] === 32 && frame.length <= 65_536));
  assert.equal(left.stats.bytesSent, right.stats.bytesReceived);
});

test('a message is split exactly where the frame size says', async () => {
  const { left, leftWire } = socketPair();
  const framesFor = async (length: number) => {
    await call(left, 'echo', bytesOf(length));
    // Emptying the list of sent frames lets the next measurement start afresh. The echoes travel
    // over the other wire and do not show up here.
    return leftWire.sent.splice(0).map((frame) => [frame[0], frame.length]);
  };
  const emptyFrameBytes = (await framesFor(0))[0]![1]!;
  // With one byte more, the message without its type byte is as long as a whole frame. The start
  // frame spends 9 bytes on type, id and size, so 9 bytes of the message are left over for a
  // continuation, which adds 5 for type and id.
  assert.deepEqual(await framesFor(WRTC_FRAME - emptyFrameBytes), [[0, WRTC_FRAME]]);
  assert.deepEqual(await framesFor(WRTC_FRAME - emptyFrameBytes + 1), [
    [1, WRTC_FRAME],
    [2, 5 + 9],
  ]);
});

test('a violation closes the socket and fails its calls', async (t) => {
  const logged = captureConsole(t);
  const limits = {
    maxRpcMessageBytes: 100,
    maxStreamMessageBytes: 90,
    maxInFlightReassemblyBytes: 150,
    maxConcurrentReassemblies: 2,
  };
  // Both helpers end in one byte of content, which counts towards the declared size.
  const rpcStart = (id: number, size: number) => [1, ...u32(id), ...u32(size), 7];
  const streamStart = (size: number) => [17, 1, 115, ...u32(size), 7];
  // The limits are small so that a few bytes can break them. A start that declares 1 byte but
  // brings 2 is invalid, and one that declares 2 is overrun by a continuation of 2 more. Calls and
  // streams share the limits on reassembly: two may run at once, and 100 and 51 bytes are each
  // allowed but together exceed 150.
  const cases = [
    ['complete RPC exceeds the message-size limit', [0, ...bytesOf(101)]],
    ['complete stream message exceeds the message-size limit', [16, 0, ...bytesOf(91)]],
    ['invalid or duplicate RPC start frame', [1, ...u32(1), ...u32(0)]],
    ['invalid or duplicate RPC start frame', [...rpcStart(1, 1), 7]],
    ['invalid or duplicate RPC start frame', rpcStart(1, 5), rpcStart(1, 5)],
    ['invalid or duplicate stream start frame', streamStart(5), streamStart(5)],
    ['RPC 1 exceeds the message-size limit', rpcStart(1, 2 ** 32 - 1)],
    ['stream s exceeds the message-size limit', streamStart(91)],
    ['RPC 1 continuation exceeds declared size', rpcStart(1, 2), [2, ...u32(1), 7, 7]],
    ['stream s continuation exceeds declared size', streamStart(2), [18, 1, 115, 7, 7]],
    ['too many concurrent message reassemblies', rpcStart(1, 5), streamStart(5), rpcStart(2, 5)],
    ['aggregate reassembly memory limit exceeded', rpcStart(1, 100), streamStart(51)],
    ['unknown frame type 9', [9]],
    ['sealed frame received before frame cipher was armed', [32, ...bytesOf(20)]],
    ['plaintext frame received after frame cipher was armed', [16, 0]],
    ['sealed frame failed authentication', [32, ...bytesOf(20)]],
  ] as const;
  for (const [reason, ...frames] of cases) {
    const { wire, socket, feed } = loneSocket(limits);
    // Only the last two cases need a cipher. The same kind of sealed frame gives another reason
    // without one.
    if (/after frame cipher|authentication/.test(reason)) socket.armFrameCipher(keys(1, 2));
    const pending = call(socket, 'anything');
    feed(...frames);
    // The log grows over all the cases, so only its end belongs to this one.
    assert.ok(
      logged().endsWith(`Closing ws peer after binary protocol violation: ${reason}`),
      reason,
    );
    assert.deepEqual(
      [socket.connected, socket.frameCipherArmed, wire.isDestroyed],
      [false, false, true],
    );
    // Closing must settle the call that was already waiting, and a call made afterwards must fail
    // rather than wait for an answer.
    await assert.rejects(pending, /connection has been closed/);
    await assert.rejects(call(socket, 'later'), /connection has been closed/);
  }
});

test('short, stray, undecodable and forbidden frames leave the socket open', (t) => {
  const logged = captureConsole(t);
  const { socket, feed } = loneSocket();
  const heard = t.mock.fn();
  socket.onRawBytes('s', heard);
  // These are dropped without a word: they are too short for the fields their type requires, or
  // continue a message that was never started.
  feed(
    [],
    [1, 0, 0],
    [1, ...u32(1), 0],
    [2, ...u32(8), 1],
    [16],
    [16, 5, 1],
    [17, 1, 115, 0],
    [18, 1, 115, 1],
  );
  assert.equal(logged(), '');
  // The type byte is good but the header cannot be read, so each of these is logged once.
  feed([0, 0], [0, ...u32(5), 0xdd, 0x01, 0xc9, 0xc3, 0x80]);
  assert.equal(logged().match(/Error parsing ws frame:/g)?.length, 2);
  socket.setPlaintextStreamsAllowed(false);
  // This frame is well formed and has a listener, so the ban on plaintext streams is all that
  // keeps it from being heard.
  feed([16, 1, 115, 1]);
  assert.deepEqual([socket.connected, heard.mock.callCount()], [true, 0]);
});

test('frames that are announced but never sent take no memory, and time out', (t) => {
  const logged = captureConsole(t);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { socket, feed } = loneSocket();
  const before = process.memoryUsage().arrayBuffers;
  feed([1, ...u32(1), ...u32(256 * MIB), 7], [17, 1, 115, ...u32(256 * MIB), 7]);
  // Together 512 MiB are announced and two bytes sent. Memory must therefore grow with what
  // arrives and not with the declared size.
  assert.ok(process.memoryUsage().arrayBuffers - before < MIB);
  t.mock.timers.tick(29_999);
  assert.ok(socket.connected);
  t.mock.timers.tick(1);
  assert.match(logged(), /violation: RPC 1 reassembly timed out$/);
  assert.ok(!socket.connected);
});

test('a message may take a slow line minutes, as long as it goes on', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { socket, feed } = loneSocket();
  const heard = t.mock.fn();
  socket.onRawBytes('s', heard);
  feed([17, 1, 115, ...u32(5), 1]);
  // Every piece comes a millisecond before the 30 seconds are up and starts them anew, so the
  // message takes 119,996 ms in all.
  for (const byte of [2, 3, 4, 5]) {
    t.mock.timers.tick(29_999);
    feed([18, 1, 115, byte]);
  }
  assert.deepEqual(heard.mock.calls[0]?.arguments, [Uint8Array.of(1, 2, 3, 4, 5)]);
  // Twice the time limit passes after the last piece, which shows that a finished message leaves
  // no timer behind.
  t.mock.timers.tick(60_000);
  assert.ok(socket.connected);
});

test('a stranger may send only so much, in bytes and in messages', (t) => {
  const logged = captureConsole(t);
  const floods = [
    { hasKey: false, count: STRANGER_ALLOWANCE.messages, frame: Uint8Array.of(16, 0) },
    { hasKey: false, count: 8, frame: new Uint8Array(HANDSHAKE_BYTES / 8).fill(16) },
    { hasKey: true, count: 8, frame: new Uint8Array(STRANGER_ALLOWANCE.bytes / 8).fill(16) },
  ];
  for (const { hasKey, count, frame } of floods) {
    const { wire, socket } = loneSocket();
    socket.expectHandshake();
    // The first round is sent as the user's own device and must not count. The second uses up the
    // stranger's allowance to the last message or byte, which is still permitted, and one more
    // frame then closes the socket.
    for (const isStranger of [false, true]) {
      socket.limitPayloadsBy(() => (isStranger ? 'stranger' : 'self'));
      // Once keys are armed the larger allowance applies; before that, only the bytes of a
      // handshake.
      if (isStranger && hasKey) socket.armFrameCipher(keys(1, 2));
      for (let sent = 0; sent < count; sent++) wire.fire('data', frame);
    }
    assert.ok(socket.connected);
    wire.fire('data', frame);
    assert.ok(!socket.connected);
    assert.match(logged(), /violation: a stranger sent more than is allowed$/);
  }
});

test('senders wait for room, in order, and are woken when the link closes', async () => {
  const { wire, socket } = loneSocket();
  // This is above the high mark of 4 MiB for `ws`, so both sends have to wait. A `drain` event
  // alone does not release them while the amount stays this high.
  wire.bufferedAmount = 5 * MIB;
  const sends = [1, 2].map((byte) => socket.sendRawBytes('', Uint8Array.of(byte)));
  wire.fire('drain');
  assert.equal(wire.sent.length, 0);
  // This is the low mark, at which sending goes on. The third message is sent only now and must
  // still come last.
  wire.bufferedAmount = 2 * MIB;
  await Promise.all([...sends, socket.sendRawBytes('', Uint8Array.of(3))]);
  // The stream id is empty, so the content follows right after the type and the id length.
  assert.deepEqual(
    wire.sent.map((frame) => frame[2]),
    [1, 2, 3],
  );

  socket.armFrameCipher(keys(1, 2));
  wire.bufferedAmount = 5 * MIB;
  const stuck = socket.sendRawBytes('', bytesOf(2 * MIB));
  wire.fire('close');
  // The waiting sender is released without an error, but its message never reaches the wire, which
  // still holds three frames.
  await stuck;
  assert.equal(wire.sent.length, 3);
});

test('whoever else asks for ever more and reads nothing is cut off before the memory is full', async (t) => {
  captureConsole(t);
  for (const [sender, isCutOff] of [
    ['member', true],
    ['self', false],
  ] as const) {
    const { left, right, rightWire } = socketPair();
    right.limitPayloadsBy(() => sender);
    rightWire.bufferedAmount = 257 * MIB;
    let isAsked = false;
    right.on('ask', (_, reply) => {
      void reply(undefined, 'more');
      // Set after the reply was handed over, so that the check below does not look too early.
      isAsked = true;
    });
    left.emit('ask', [], () => {});
    await eventually(() => assert.ok(isAsked));
    assert.equal(right.wasOverloaded, isCutOff);
    right.disconnect();
  }
});

test('an edit gets past files on a slow line, and files fill a fast one, though the system takes all at once', async (t) => {
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const sendOver = async (bytesPerSecond: number) => {
    const { left, right, leftWire, rightWire } = socketPair('ws');
    const underWay: Uint8Array[] = [];
    // Sent frames are held here and the buffered amount does not grow, so the socket cannot learn
    // from the transport how slow the line is. It has to find out by itself.
    t.mock.method(leftWire, 'send', (message: Uint8Array) => void underWay.push(message));
    const arrived: string[] = [];
    right.on('ping', (_, reply) => void reply(undefined));
    for (const name of ['file', 'edit']) right.on(name, () => arrived.push(name));

    left.measureLine();
    let [room, mostUnderWay] = [0, 0];
    for (let step = 0; arrived.length < 9; step++) {
      if (step === 5)
        for (let count = 0; count < 8; count++) left.emit('file', bytesOf(MIB), () => {});
      if (step === 10) left.emit('edit', [], () => {});
      const bytes = underWay.reduce((sum, { length }) => sum + length, 0);
      mostUnderWay = Math.max(mostUnderWay, bytes);
      now += 10;
      // A step is 10 ms, so it adds a hundredth of the bytes per second: 500 on the slow line and
      // about 1 MiB on the fast one. Room is capped at what is under way, so an idle line saves up
      // nothing, while a large frame can gather room over many steps.
      room = Math.min(room + bytesPerSecond / 100, bytes);
      while (underWay[0] && underWay[0].length <= room) {
        room -= underWay[0].length;
        rightWire.fire('data', underWay.shift()!);
      }
      await nextTurn();
      await nextTurn();
    }
    return { mostUnderWay, first: arrived[0] };
  };
  const slow = await sendOver(50_000);
  // At 50,000 bytes a second this is a delay of five seconds, against nearly three minutes for the
  // 8 MiB of files that were sent first.
  assert.ok(slow.mostUnderWay < 250_000, `${slow.mostUnderWay} bytes were ahead of an edit`);
  assert.equal(slow.first, 'edit');
  const { mostUnderWay } = await sendOver(100 * MIB);
  assert.ok(mostUnderWay > 3 * MIB, `a fast line was given only ${mostUnderWay} bytes at once`);
});

test('two devices that send each other files over a slow line at once get on with both', async (t) => {
  const { left, right, leftWire, rightWire } = socketPair('ws');
  // Both directions share one queue of deliveries.
  const underWay: (() => void)[] = [];
  for (const [from, to] of [
    [leftWire, rightWire],
    [rightWire, leftWire],
  ] as const) {
    t.mock.method(from, 'send', (message: Uint8Array) => {
      underWay.push(() => to.fire('data', message));
    });
  }
  let arrived = 0;
  for (const socket of [left, right]) {
    socket.on('ping', (_, reply) => void reply(undefined));
    socket.on('file', () => arrived++);
    socket.measureLine?.();
  }
  const deliver = async () => {
    while (underWay.length > 0) {
      for (const arrive of underWay.splice(0)) arrive();
      await nextTurn();
    }
  };
  // Lets the measuring finish before the files are sent.
  await deliver();
  for (const socket of [left, right]) socket.emit('file', bytesOf(MIB), () => {});
  // `deliver` stops as soon as nothing is under way, so the calls need a turn to put their first
  // frames on the wire. For the same reason, two ends waiting for each other would fail the count
  // below rather than hang.
  await nextTurn();
  await deliver();
  assert.equal(arrived, 2);
});

test('callers hear of missing and failing handlers, and of their own mistakes', async (t) => {
  captureConsole(t);
  const { left, right, leftWire } = socketPair();
  right.on('boom', () => assert.fail('it broke'));
  const failureOf = (name: string) => call(left, name).catch((error) => error);
  assert.equal(await failureOf('nobody'), 'No handler registered for event: nobody');
  assert.equal(await failureOf(''), 'RPC call did not include an event name');
  assert.equal(await failureOf('boom'), 'it broke');
  // Each letter takes two bytes in UTF-8, and the length of an id has to fit into one byte.
  await assert.rejects(
    left.sendRawBytes('é'.repeat(128), bytesOf(1)),
    /Stream ID too long: 256 bytes \(max 255\)/,
  );
  // Three calls went out. The stream with the overlong id was refused before anything was sent.
  assert.equal(leftWire.sent.length, 3);
  assert.throws(
    () => loneSocket({ reassemblyTimeoutMs: 0 }),
    /Invalid binary peer receive limit reassemblyTimeoutMs: 0/,
  );
});

test('a tool of another person may answer with a long table, and takes none that is too long for it', async (t) => {
  captureConsole(t);
  const staysAwake = setInterval(() => {}, 1000); // a pause in reading keeps no process alive
  t.after(() => clearInterval(staysAwake));
  const { left, right } = socketPair();
  for (const socket of [left, right]) socket.limitPayloadsBy(() => 'member');
  // With four keys and four values a row, this comes to 80,000 entries even without counting the
  // rows, which is over the 65,536 named in the refusal.
  const table = Array.from({ length: 10_000 }, (_, id) => ({ id, name: 'a', price: 1, stock: 2 }));
  right.on(CONTRACT_REQUEST_CHANNEL, (args, reply) => reply(undefined, args ? 'taken' : table));
  assert.deepEqual(await call(left, CONTRACT_REQUEST_CHANNEL), table);
  // The table that passed as an answer is refused as an argument. On this channel only the call
  // fails, and the next one is served; on `echo` the same table closes the connection.
  await assert.rejects(
    call(left, CONTRACT_REQUEST_CHANNEL, table).catch((text) => Promise.reject(new Error(text))),
    /more than 65536 values/,
  );
  assert.equal(await call(left, CONTRACT_REQUEST_CHANNEL, [1]), 'taken');
  await assert.rejects(call(left, 'echo', table), /closed/);
  assert.ok(right.wasOverloaded);
});

test('held calls wait for their handler, but only sealed ones', async (t) => {
  captureConsole(t);
  const running = setInterval(() => {}, 1000); // a queue's rest keeps no process alive
  t.after(() => clearInterval(running));
  const { left, right } = socketPair('ws');
  const release = right.holdUnknownCalls();
  // The hold is already in force, but this call is not sealed, so it is refused at once.
  await assert.rejects(call(left, 'late'), /No handler registered/);
  left.armFrameCipher(keys(1, 2));
  right.armFrameCipher(keys(2, 1));
  const answer = call(left, 'late');
  // Gives the call time to arrive while it still has no handler. Otherwise it might find one at
  // once and never be held.
  await nextTurn();
  right.on('late', (_, reply) => reply(undefined, 'here'));
  release();
  assert.equal(await answer, 'here');
});
