// The built worker script in a real process, spoken to in bare envelopes.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { DEFAULT_LIMITS } from '../orvel-isolate/limits';
import { createLauncher, messagePipeOf } from '../orvel-isolate/process/launcher';
import { readMessages, sendMessage } from '../orvel-isolate/process/message-pipe';
import { eventually } from '../test/support/eventually';
import type { Untyped } from '../test/support/guest-packages';
import { workerScriptPath } from '../test/support/worker-script';
import { isBrowserOutput } from './protocol';

/**
 * One launcher serves the whole file, but each startWorker call gets a process of its own.
 */
const launch = createLauncher({ workerScriptPath: await workerScriptPath() }, DEFAULT_LIMITS);

async function startWorker(t: TestContext, init: object = {}) {
  const child = await launch('sandbox');
  t.after(() => child.kill('SIGKILL'));
  const inbox: Untyped[] = [];
  const pipe = messagePipeOf(child);
  readMessages(pipe, {
    maxBytes: 1e6,
    onMessage: (message) => inbox.push(message),
    onUnreadable: assert.ifError,
  });
  // Takes the oldest unread message off the inbox, so a message that a test leaves unread becomes
  // the answer to its next request.
  const next = () => eventually(() => inbox.shift() ?? assert.fail('The worker is silent'));
  // The spread comes last here, in ask and in the init below, so a test can override the version,
  // the id or the kind with a bad one.
  const send = (envelope: object) => sendMessage(pipe, { v: 1, ...envelope });
  /** Sends a request, and answers the worker's next message. */
  const ask = (envelope: object) => {
    send({ id: 'r', ...envelope });
    return next();
  };
  send({ kind: 'init', ...init });
  return { greeting: await next(), next, send, ask, pipe };
}

const response = (result: unknown) => ({ v: 1, kind: 'response', id: 'r', result });
const failure = (id: string, message: string, name = 'Error') => ({
  v: 1,
  kind: 'error',
  id,
  error: { name, message },
});

test('a conversation from start to disposal', async (t) => {
  const { greeting, ask, next, send } = await startWorker(t, {
    codecLimits: { maxChars: 200, maxDepth: 4 },
  });
  assert.deepEqual(greeting, { v: 1, kind: 'ready' });
  const source = `
    const steps = [];
    setTimeout(() => steps.push('queued'));
    onWorkerStart((ctx) => steps.push('started on ' + ctx.deviceId));
    onWorkerStop(() => console.log('stopping'));
    registerHandler('steps', (args, ctx) => [...steps, args, ctx.callerUserId]);
    registerHandler('ask', (_, ctx) => ctx.connectToDevice('far').catch((error) => error.message));
    registerHandler('then', () => __orvelHostCall('then', 'null'));
    registerHandler('where', () => new Error().stack.split('\\n')[1]);
    registerHandler('large', () => 'x'.repeat(200));`;
  // The source is longer than maxChars and is still taken, for the limit is on wire values. The
  // answer comes after the start hooks, so the next invoke finds both steps.
  assert.deepEqual(
    await ask({ kind: 'eval', source, deviceId: 'here', filename: 'a\nb.js' }),
    response(null),
  );
  const invoke = (member: string, rest?: object) => ask({ kind: 'invoke', member, ...rest });
  assert.deepEqual(
    await invoke('steps', { callerUserId: 'ada' }),
    response(['queued', 'started on here', null, 'ada']),
  );
  assert.match((await invoke('where')).result, /a_b\.js:9/);
  assert.deepEqual(
    await invoke('large'),
    failure('r', 'Wire value exceeds max chars of 200', 'TypeError'),
  );
  // The session's proxy gives undefined for "then", so this fails inside the worker and no
  // hostCall envelope is posted.
  assert.deepEqual(
    await invoke('then'),
    failure('r', 'Error: Host contract member not granted: then'),
  );

  const call = {
    v: 1,
    kind: 'hostCall',
    member: 'device.connect',
    args: { deviceId: 'far' },
    invocationId: 'r',
  };
  // The invoke stays open until its host call is answered; the ping and the stray response in
  // between must not disturb it.
  assert.deepEqual(await invoke('ask'), { ...call, id: 'hc1' });
  assert.deepEqual(await ask({ kind: 'ping' }), response(null));
  send({ kind: 'response', id: 'nobody waits' });
  // The envelope's own id replaces "r", so this settles hc1 and the next message is the invoke's
  // result. One "Error: " comes from wireErrorToError, the other is added on the way to the
  // package.
  assert.deepEqual(await ask(failure('hc1', 'denied')), response('Error: Error: denied'));
  await invoke('ask');
  // An error envelope without an error still rejects the waiting call, with the message "unknown".
  assert.deepEqual(await ask({ kind: 'error', id: 'hc2' }), response('Error: Error: unknown'));

  // Leaves a third host call waiting, so that disposal has something to reject.
  await invoke('ask');
  assert.equal((await ask({ kind: 'dispose' })).line, 'stopping');
  // Disposal and the rejected invoke are answered by separate promise chains, so the set leaves
  // their order open.
  assert.deepEqual(
    new Set([(await next()).result, (await next()).result]),
    new Set([null, 'Error: Worker bridge disposed']),
  );
  // The first request after disposal gets a new bridge, in which nothing is registered.
  assert.deepEqual(await invoke('steps'), failure('r', 'No handler registered: steps'));
  const failingHook = 'onWorkerStart(() => { throw "boom" })';
  assert.deepEqual(await ask({ kind: 'eval', source: failingHook }), failure('r', 'boom'));
});

test('a message that cannot be read is reported, and the worker serves on', async (t) => {
  const { ask, pipe, next } = await startWorker(t);
  const faults: [object, string][] = [
    [{ v: '1' }, 'Unsupported isolation protocol version: 1'],
    [{}, 'Isolation envelope missing kind'],
    [{ kind: 'init' }, 'Unknown isolation envelope kind: init'],
    [{ kind: 'eval' }, 'eval envelope requires string id and source'],
    [{ kind: 'eval', source: '', filename: 1 }, 'eval filename must be a string when present'],
    [
      { kind: 'invoke', member: 'a', callerUserId: null },
      'invoke callerUserId must be a string when present',
    ],
    [{ kind: 'invoke', member: 'a', args: new Set() }, 'Wire value rejects non-plain objects'],
    [{ kind: 'hostCall' }, 'hostCall envelope requires string id and member'],
    [{ kind: 'ping', id: 1 }, 'ping envelope requires string id'],
  ];
  // Parsing fails before the request is accepted, so the error bears the id for unhandled faults
  // and not "r".
  for (const [envelope, message] of faults) {
    assert.deepEqual(await ask(envelope), failure('__worker_unhandled', message));
  }
  // Sent without the helper, whose spread would turn the array into an object.
  sendMessage(pipe, []);
  assert.equal((await next()).error.message, 'Isolation envelope must be a plain object');
  assert.deepEqual(await ask({ kind: 'ping' }), response(null));
});

test('a bad first message is refused', async (t) => {
  const faults: [object, string][] = [
    [{ kind: 'ping' }, 'Expected browser worker init'],
    [{ codecLimits: { maxChars: 0, maxDepth: 1 } }, 'Invalid worker codec limits'],
  ];
  // Only a worker's first message is read as init, so each fault needs a new worker.
  for (const [init, message] of faults) {
    assert.deepEqual((await startWorker(t, init)).greeting, failure('__worker_init', message));
  }
});

test("the package's console arrives line by line, cut to size", async (t) => {
  const { send, next } = await startWorker(t);
  // Each key is a statement, and its value the lines expected of it, in the order of the run. A
  // call's text is limited to 16000 characters, and then each line to 8192: of 20000 letters, 8192
  // are shown and 7808 counted. In the next case 15985 letters, the line break, one "y" and the 13
  // characters of the truncation mark make 16000.
  const linesByStatement: Record<string, string[]> = {
    'console.log("a\\r\\nb")': ['stdout a', 'stdout b'],
    'console.warn("", 1, { a: [1] }, () => {}, 1n)': ['stderr 1 {"a":[1]} [Function anonymous] 1'],
    'console.info({ a: 1n }, new Proxy({}, { getPrototypeOf() { throw 1 } }))': [
      'stdout [object Object] [unprintable]',
    ],
    'console.trace("here")': ['stdout Trace: here'],
    'console.assert(1, "no"); console.assert(0, "yes")': ['stderr Assertion failed: yes'],
    'console.count(); console.countReset(); console.count(); console.count()': [1, 1, 2].map(
      (n) => `stdout default: ${n}`,
    ),
    'console.error(Object.assign(new RangeError("far"), { stack: "" }))': [
      'stderr RangeError: far',
    ],
    'console.log("x".repeat(20000))': [`stdout ${'x'.repeat(8192)}… (7808 more characters)`],
    'console.log("x".repeat(15985) + "\\n" + "y".repeat(99))': [
      `stdout ${'x'.repeat(8192)}… (7793 more characters)`,
      'stdout y… (truncated)',
    ],
    'queueMicrotask(() => { throw "early" }); setTimeout(async () => { throw "late" })': [
      'stderr Uncaught early',
      'stderr Uncaught late',
    ],
  };
  send({ kind: 'eval', id: 'r', source: Object.keys(linesByStatement).join(';\n') });
  for (const line of Object.values(linesByStatement).flat()) {
    const output = await next();
    assert.ok(isBrowserOutput(output));
    assert.equal(`${output.stream} ${output.line}`, line);
  }
});
