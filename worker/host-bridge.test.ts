// The guest's interface and the sandbox's globals. This process is frozen as a worker is.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextTurn, sleep } from '../sdk/util/timers';
import { gate } from '../test/support/gate';
import type { Untyped } from '../test/support/guest-packages';
import type { HostMember } from './bridge';
import { createHostBridge, runGuestSession } from './host-bridge';
import { SANDBOX_GLOBAL_NAMES } from './sandbox/globals';

/** A started guest, whose global `ctx` is its start hooks' context. */
async function startGuest(answer: (args: Untyped) => unknown = () => null) {
  // Each host call is logged as a pair of member and args, in the order in which the calls arrive.
  const calls: Untyped[] = [];
  const members = [
    'contract.consume',
    'contract.emit',
    'package.table',
    'package.pvar',
    'package.observable',
  ];
  // `push` returns the new length, which is at least 1, so `&&` goes on to `answer`, whose value
  // or promise becomes the host's reply.
  const record =
    (member: string): HostMember =>
    (args) =>
      calls.push([member, args]) && answer(args);
  const hostContracts = Object.fromEntries(members.map((member) => [member, record(member)]));
  const source = 'globalThis.seen = []; onWorkerStart((ctx) => { globalThis.ctx = ctx })';
  // Evaluating the source only registers the hook. The guest has no global `ctx` until `start` has
  // run it, so bodies that use `ctx` depend on the awaited start.
  const bridge = runGuestSession(source, { hostContracts });
  await bridge.start();
  return {
    bridge,
    calls,
    run: (body: string) => bridge.evalGuestAsync(body),
    operations: () => calls.map(([, { operation }]) => operation),
  };
}

test('the context sends its calls in the agreed form', async () => {
  const { run, calls } = await startGuest();
  const at = { contractId: 'c', version: 2 };
  const tool = { ...at, member: 'tool', name: 't', operation: 'run' };
  const subscription = {
    ...at,
    member: 'table',
    name: 'n',
    event: 'dataChanged',
    operation: 'subscribe',
    args: [],
  };
  // Each key is guest code, and each value the one host call that it must cause. An argument given
  // as undefined leaves `args` empty, while an explicit null is sent as `[null]`. A missing
  // payload or value goes out as null. The subscription's id is the JSON text of the five parts of
  // its address.
  const expected: Record<string, [string, object]> = {
    'callConsumedTool("c", 2, "t", undefined, { providerPackageId: "" })': [
      'contract.consume',
      { ...tool, args: [] },
    ],
    'callRemoteTool("c", 2, "d", "t", null)': [
      'contract.consume',
      { ...tool, args: [null], targetDeviceId: 'd' },
    ],
    'getConsumedObservable("c", 2, "o", { providerPackageId: "p" })': [
      'contract.consume',
      {
        ...at,
        member: 'observable',
        name: 'o',
        operation: 'get',
        args: [],
        providerPackageId: 'p',
      },
    ],
    'subscribeConsumedTableEvent("c", 2, "n", "dataChanged", () => {})': [
      'contract.consume',
      { ...subscription, subscriptionId: '["table","c",2,"n","dataChanged"]' },
    ],
    'emitContractEvent("c", 2, "e")': ['contract.emit', { ...at, eventName: 'e', payload: null }],
    'publishOwnedObservable("c", 2, "o")': [
      'package.observable',
      { ...at, name: 'o', value: null },
    ],
    'callOwnedTable("n", "count")': [
      'package.table',
      { tableName: 'n', operation: 'count', args: [] },
    ],
  };
  // The calls run one after another, since the log is compared with the expected values in order.
  for (const call of Object.keys(expected)) await run(`await ctx.${call}`);
  assert.deepEqual(calls, Object.values(expected));
  // `deviceId` can be read, yet `Object.keys` lists no name that ends in Id, so it isn't an
  // enumerable property of the frozen context.
  assert.deepEqual(
    await run(
      'return [Object.isFrozen(ctx), ctx.deviceId, Object.keys(ctx).filter((key) => /Id$/.test(key))]',
    ),
    [true, '', []],
  );
});

test('a wrong argument is refused at once', async () => {
  // The refusals must be thrown synchronously: `assert.throws` around `evalGuest` would not see a
  // rejected promise. A string as `message` has to match the whole text.
  const { bridge, calls } = await startGuest();
  const refusals = {
    'registerHandler(1)': 'handler name must be a string',
    'registerContractTool("c", NaN)': 'version must be a number',
    'registerContractTool("c", 1, "t")': 'handler must be a function',
    'onWorkerStop()': 'onWorkerStop expects a function',
    '__orvelInvoke("m", "null", null)': 'invocationId must be a string',
    'ctx.setOwnedPersistentVar("user", "a")': 'Value contains non-JSON type: undefined',
    'ctx.subscribeConsumedTableEvent("c", 1, "n", "saved")': "Unsupported table event 'saved'",
    'ctx.subscribeConsumedEvent("c", 1, "e")': 'handler must be a function',
    'ctx.watchOwnedPersistentVar()': 'scope must be a string',
    'setTimeout("code")': 'Timer callback must be a function',
    'TextDecoder.prototype.decode.call({})': 'decode called on a value that is not a TextDecoder',
  };
  for (const [call, message] of Object.entries(refusals))
    assert.throws(() => bridge.evalGuest(call), { message });
  // The empty log shows that the arguments are checked before anything is sent to the host.
  assert.deepEqual(calls, []);
});

test('subscribers of one event share a subscription, and a delivery waits for them all', async () => {
  const { bridge, run, operations } = await startGuest();
  // The name is `notify:` and the subscription key, whose last part is null because only a table's
  // event fills it.
  const deliver = () => bridge.invoke('notify:["event","c",1,"e",null]', 'rang');
  // The first callback throws and the second records the payload 20 ms later, so a delivery that
  // stopped at the first failure would leave `seen` empty.
  await run(`globalThis.ends = await Promise.all([
    () => { throw new Error('first fails') },
    (payload) => new Promise((resolve) => setTimeout(resolve, 20)).then(() => seen.push(payload)),
  ].map((callback) => ctx.subscribeConsumedEvent('c', 1, 'e', callback)))`);
  // The rejection arrives only once both callbacks have settled, which is why the next line can
  // already find 'rang' in `seen`.
  await assert.rejects(deliver, /first fails/);
  // Ending the first registration twice must count once. The second call finds nothing to delete
  // and must not end the subscription that the other callback still uses.
  assert.deepEqual(await run('ends[0](); ends[0](); return seen'), ['rang']);
  assert.equal(await deliver(), null);
  assert.deepEqual(operations(), ['subscribe']);
  // The last callback to leave closes the topic and sends the single unsubscribe. Its handler goes
  // too, so a further delivery finds none.
  await run('await ends[1](); await ends[1]()');
  assert.deepEqual(operations(), ['subscribe', 'unsubscribe']);
  await assert.rejects(deliver, /No handler registered/);
});

test('a subscription that is refused or given up meanwhile fails, and can be made again', async () => {
  // The counter goes from 1 to 0 with the first host call, so that one is rejected and the later
  // ones are answered.
  let refusals = 1;
  const { run, operations } = await startGuest(
    () => refusals-- > 0 && Promise.reject(new Error('not here')),
  );
  const subscribe = `ctx.subscribeConsumedEvent('c', 1, 'e', () => {})`;
  // Both calls wait on the same entry, so one refused request fails them both and the log gains
  // one 'subscribe', not two.
  const both = `return (await Promise.allSettled([${subscribe}, ${subscribe}])).map((each) => each.reason.message)`;
  assert.deepEqual(await run(both), ['Error: not here', 'Error: not here']);
  // The second call joins the open entry but is still waiting when `end` runs in the same turn. No
  // other callback is registered by then, so `end` closes the entry, and the second call finds it
  // gone when it resumes.
  const overtaken = `const end = await ${subscribe}; const second = ${subscribe}; end(); await second`;
  await assert.rejects(run(overtaken), /Consumed event subscription was cancelled/);
  assert.deepEqual(operations(), ['subscribe', 'subscribe', 'unsubscribe']);
});

test('a table watch hears what comes before the host has answered, and a variable watch does not', async () => {
  // The host's answers to both watches hang on this gate, which gives the test a span in which
  // they are asked for but not confirmed.
  const { opened, open } = gate();
  const { bridge, run } = await startGuest(() => opened);
  const watching = run(`await Promise.all([
    ctx.watchOwnedTable('n', (...args) => seen.push(args)),
    ctx.watchOwnedPersistentVar('user', 'v', (...args) => seen.push(args)),
  ])`);
  await nextTurn();
  // Both handlers exist already, so neither invocation fails. Only the table's callback is
  // registered before the answer; the variable's handler runs with no callback to call.
  await bridge.invoke('table:["n"]', { op: 'insert' });
  await bridge.invoke('pvar:["user","v"]');
  open();
  await watching;
  assert.deepEqual(await run('return seen'), [[{ op: 'insert' }]]);
  // A variable's callback is called without arguments, whatever the payload, so the second entry
  // in `seen` is an empty list.
  await bridge.invoke('pvar:["user","v"]', 'ignored');
  assert.deepEqual(await run('return seen[1]'), []);
});

test('stop hooks run only after a start, and disposal ends timers and host calls', async () => {
  const seen: string[] = [];
  const bridge = createHostBridge(
    { hostContracts: {} },
    { note: (text: string) => seen.push(text) },
  );
  // This hook belongs to a guest that hasn't started. The stop must skip it, and the stop after
  // the real start must not bring it back.
  bridge.evalGuest('onWorkerStop(() => note("dropped"))');
  await bridge.stop();
  // The first hook throws, yet the second must still run and `stop` must still resolve.
  bridge.evalGuest('onWorkerStop(() => { throw 1 }); onWorkerStop(() => note("stopped"))');
  await bridge.start();
  await bridge.stop();
  // Every plain object inherits `constructor`, so the refusal shows that only a member listed in
  // `hostContracts` itself counts as granted.
  await assert.rejects(
    bridge.evalGuestAsync('await __orvelHostCall("constructor", "1")'),
    /not granted/,
  );
  // The guest's global is kept to try its functions after disposal. No tick can come before
  // `dispose`, as both lines run in the same turn.
  const leftover: Untyped = bridge.evalGuest(`setInterval(note, 1, 'tick'); globalThis`);
  bridge.dispose();
  assert.equal(
    leftover.setTimeout(() => seen.push('late')),
    0,
  );
  await assert.rejects(leftover.__orvelHostCall('a', '1'), { message: 'Bridge disposed' });
  await assert.rejects(bridge.invoke('a'), { message: 'Bridge disposed' });
  // Long enough for the 1 ms interval to show itself if it had survived. `seen` must lack
  // 'dropped', 'tick' and 'late' alike.
  await sleep(10);
  assert.deepEqual(seen, ['stopped']);
});

test('the bootstrap works on after the package has deleted its globals', async () => {
  const { bridge } = await startGuest((args) => args.record);
  // `Reflect`'s functions and the global object are put in constants first, because the loop
  // deletes the names by which they are found. `__orvelInvoke` stays, since the host's invocation
  // needs it.
  bridge.evalGuest(`
    registerHandler('save', (row, ctx) => ctx.watchOwnedTable('n', () => {}).catch(() => {}).then(() => ctx.saveOwnedTableRecord('n', row)));
    const { deleteProperty, ownKeys } = Reflect, all = globalThis;
    for (const name of ownKeys(all)) if (name !== '__orvelInvoke') deleteProperty(all, name);`);
  // The row crosses the border four times: in with the invocation, out with the save, back as the
  // answer and out as the result. Its own `toString` is an array, so turning the row into a string
  // would throw.
  const row = { at: new Date(1), bytes: new Uint8Array(2), toString: [1.5] };
  assert.deepEqual(await bridge.invoke('save', row), row);
  // The bridge picks up the replaced function, so it can't rely on the guest's result and has to
  // check it.
  bridge.evalGuest('this.__orvelInvoke = () => 5');
  await assert.rejects(bridge.invoke('save'), {
    message: 'Guest invoke must return a wire payload',
  });
  await assert.rejects(bridge.start(), { message: 'Guest __orvelStart is not available' });
});

test('ordinary code runs in the sandbox as it does outside', async () => {
  const { run } = await startGuest();
  const missing = await run(
    `return ${JSON.stringify(SANDBOX_GLOBAL_NAMES)}.filter((name) => !(name in self))`,
  );
  // `Float16Array` may be missing only where the platform itself lacks it.
  assert.deepEqual(missing, 'Float16Array' in globalThis ? [] : ['Float16Array']);
  // `Fault` and `named` assign properties whose namesakes on the built-in prototypes are frozen,
  // which plain freezing would forbid. The interval passes 2 on each tick, so `count` goes 2, 4
  // and the second tick resolves with 4. `clearTimeout` must also end an interval, ignore an
  // unknown id and stop the first timer, which leaves `seen` empty.
  const results = await run(`
    class Fault extends Error { constructor() { super('m'); this.name = 'Fault'; } }
    const named = {};
    named.toString = () => 'own';
    const controller = new AbortController();
    controller.abort();
    clearTimeout(setTimeout(() => seen.push('cancelled')));
    clearTimeout(999);
    const ticks = await new Promise((resolve) => {
      let count = 0;
      const id = setInterval((step) => (count += step) === 4 && resolve(count) + clearTimeout(id), 'soon', 2);
    });
    return [
      String(new Fault()), String(named), controller.signal.reason.name, ticks, seen,
      Date.now() > 1e12 && performance.now() > 0 && Math.random() !== Math.random(),
      new URL('/a?b=c', 'https://d.example').searchParams.get('b'),
      new TextDecoder('utf-8', { fatal: true }).decode(new TextEncoder().encode('é')),
      new Intl.NumberFormat('de').format(1234.5),
    ]`);
  assert.deepEqual(results, ['Fault: m', 'own', 'AbortError', 4, [], true, 'c', 'é', '1.234,5']);
});

test('a package uses keys without ever holding one', async () => {
  const { run } = await startGuest();
  // Each side combines its own private key with the other's public one, so both derive the same
  // AES key and `bob` can unwrap what `ada` wrapped. Decrypting 7 with the received key proves the
  // whole chain.
  const results = await run(`
    const { subtle } = crypto;
    const pair = () => subtle.generateKey({ name: 'ECDH', namedCurve: 'P-256' }, false, ['deriveKey']);
    const [ada, bob] = [await pair(), await pair()];
    const aes = { name: 'AES-GCM', length: 128, iv: crypto.getRandomValues(new Uint8Array(12)) };
    const agree = (own, other) => subtle.deriveKey({ name: 'ECDH', public: other.publicKey }, own.privateKey, aes, false, ['wrapKey', 'unwrapKey']);
    const key = await subtle.generateKey(aes, true, ['encrypt']);
    const sealed = await subtle.encrypt(aes, key, new Uint8Array([7]));
    const wrapped = await subtle.wrapKey('raw', key, await agree(ada, bob), aes);
    const received = await subtle.unwrapKey('raw', wrapped, await agree(bob, ada), aes, aes, false, ['decrypt']);
    key.algorithm.name = 'changed';
    return [
      new Uint8Array(await subtle.decrypt(aes, received, sealed)), String(key), { ...key, [Symbol.toStringTag]: 'Object' },
      Object.getPrototypeOf(key) === Object.prototype,
      await subtle.encrypt(aes, { ...key }, sealed).catch((error) => error.message),
    ]`);
  // The algorithm still reads AES-GCM after the guest's assignment, which changed only a copy. The
  // spread record has the same fields but isn't the registered object, so it is refused.
  assert.deepEqual(results, [
    new Uint8Array([7]),
    '[object CryptoKey]',
    {
      type: 'secret',
      extractable: true,
      algorithm: { name: 'AES-GCM', length: 128 },
      usages: ['encrypt'],
    },
    true,
    'Expected a CryptoKey created by this sandbox',
  ]);
});
