/*
 * Loads packages that probe, flood, stall or exhaust their worker, and checks that the host keeps
 * control and other packages keep answering. One isolate with lowered limits serves most tests:
 * `prober` evaluates strings of code inside its sandbox, and `bystander` is an ordinary package
 * whose answers and process id show whether trouble has spread. `loadEscaped` puts another script
 * in the place of the worker's, so that code meets only the limits of the bare process and of the
 * host. The table of misbehaving tools near the end gives each its own package, whose process must
 * die for the stated reason and be replaced on the next call.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import '../sdk';
import { PersistentVars, packageScopedPersistentVarName } from '../sdk/data';
import { rpcServerCalls } from '../sdk/events/rpc';
import { errorMessage } from '../sdk/util/errors';
import { deterministicPvarId, newid } from '../sdk/util/ids';
import { fieldOf } from '../test/support/contracts';
import { eventually } from '../test/support/eventually';
import {
  contextTool,
  type GuestTool,
  guestPackage,
  type Untyped,
} from '../test/support/guest-packages';
import {
  installOptions,
  isProcessAlive,
  openIsolate,
  storelessRuntimeOptions,
} from '../test/support/isolate';
import { startProgram } from '../test/support/program';
import type { commands } from '../test/support/programs/looping-host';
import { walkSandbox } from '../test/support/sandbox-walk';
import { scratchFolder } from '../test/support/scratch';
import { testUserContext } from '../test/support/user-context';
import { workerScriptPath } from '../test/support/worker-script';
import { SANDBOX_GLOBAL_NAMES } from '../worker/sandbox/globals';
import { createIsolatedPackageRuntimeFactory } from './factory';

const { userDataContext: dataContext } = await testUserContext({ isSingleton: true });
// Small, so that the attacks reach them soon, and far above what an honest call needs.
const limits = {
  maxHeapMegabytes: 64,
  maxResidentBytes: 400 * 1024 ** 2,
  maxUnreadBytes: 10 * 1024 ** 2,
  maxUnhandledChars: 20 * 1024 ** 2,
  maxSubscriptions: 20,
  maxVariables: 30,
  maxWaitingChanges: 20,
  drainTimeoutMs: 0,
};
/**
 * The factory lays given limits over its defaults, so any limit not named above keeps its usual
 * value.
 */
const isolate = await openIsolate(dataContext, { limits });
after(() => isolate.runtime.dispose());

/**
 * Both packages below declare a table of this same name, which is what makes the test of their
 * separation meaningful.
 */
const tables = [{ name: 'notes', primaryKeyName: 'id', fields: [fieldOf('id', { type: 'id' })] }];
const bystanding = guestPackage({
  tools: { ctx: contextTool, echo: (input) => input },
  manifest: { tables },
});
const bystander = await isolate.load(bystanding);
const probing = guestPackage({
  tools: {
    ctx: contextTool,
    // Wraps the text in an async function, so a body can use `await`, `return` and `ctx`. An error
    // in it, even one of syntax, comes back as a rejected call.
    evaluate: (body, ctx) => Function('ctx', `return (async () => { ${body} })()`)(ctx),
  },
  manifest: { tables },
});
const prober = await isolate.load(probing);
const evaluate = (body: string) => prober.run('evaluate', body);

test('nothing of the process is in reach, and nothing shared can be changed', async () => {
  const names =
    'process require module Buffer fetch WebSocket postMessage addEventListener importScripts setImmediate WebAssembly SharedArrayBuffer';
  for (const name of names.split(' ')) {
    // Asks in three ways, since each resolves the name differently: as a free variable, as a
    // property of the global object, and from a function compiled at run time. `typeof` does not
    // throw for an undeclared name.
    const kinds = await evaluate(
      `return [typeof ${name}, typeof globalThis.${name}, Function('return typeof ${name}')()]`,
    );
    assert.deepEqual(kinds, ['undefined', 'undefined', 'undefined'], name);
  }
  // Functions of different origin: from syntax, from the platform and from the host bridge. The
  // `constructor` of any one of them could compile code outside the sandbox if it led to the outer
  // Function, so each kind has to be tried.
  const owners = [
    '(() => {})',
    '(async () => {})',
    '(function* () {})',
    'URL',
    'atob',
    'setTimeout',
    'console.log',
    'crypto.subtle.digest',
    '__orvelHostCall',
    'new AbortController().signal.constructor',
  ];
  for (const owner of owners) {
    await assert.rejects(
      evaluate(`return ${owner}.constructor('return process')()`),
      /not a valid constructor/,
      owner,
    );
  }
  await assert.rejects(evaluate(`await import('node:fs')`), /Possible import expression rejected/);
  // The comma makes this an indirect eval, which runs in the global scope. It is allowed to work
  // but must not find `process`.
  assert.equal(await evaluate(`return (0, eval)('typeof process')`), 'undefined');
  const shared = [
    'Object.prototype',
    'Array.prototype',
    'Promise.prototype',
    'JSON',
    'Math',
    'Date',
    'Date.prototype',
    'Error',
    'URL.prototype',
    'EventTarget.prototype',
    'Intl.Collator.prototype',
    'TextDecoder.prototype',
    'Float64Array.prototype',
    'crypto.subtle',
    'console',
    'setTimeout',
    '__orvelHostCall',
  ];
  // Adding a property to a frozen object throws only in strict code and is silently ignored
  // otherwise, so the check also depends on evaluated code being strict.
  for (const target of shared)
    await assert.rejects(evaluate(`${target}.spoilt = 1`), /TypeError/, target);
  // Reads the environment the process was started with from Linux's /proc; `HOME` stands for
  // whatever would have been inherited from the host.
  assert.equal(
    readFileSync(`/proc/${isolate.healthOf(probing).processId}/environ`, 'utf8').includes('HOME='),
    false,
  );
});

test('nothing that a package can get hold of leads out, or lets it change the worker', async () => {
  const walker = await isolate.load(
    guestPackage({
      tools: { walk: walkSandbox },
      toolSettings: { walk: { timeoutMs: 120_000 } },
      manifest: { tables },
    }),
  );
  const { visitedCount, ...found } = await walker.run('walk', SANDBOX_GLOBAL_NAMES);
  // A walk that broke off early would find nothing and seem to pass, so it must have visited a
  // fair number of objects.
  assert.ok(visitedCount > 5000);
  // The worker never uses these two, and to freeze them every start would load the segmenter's data.
  const unfrozen = ['segments.__proto__', 'segmentIterator.__proto__'];
  assert.deepEqual(found, { unfrozen, foreign: [], sloppy: [], evaluators: [], internals: [] });
});

test('the platform’s objects lend a package neither an internal class nor the inspector', async () => {
  // With these hooks a clone became a file handle, whose streams carry the whole file system.
  const hooks = await evaluate(`
    const classes = [URL, URLSearchParams, AbortController, AbortSignal, Event, EventTarget];
    return classes.flatMap((each) => [each, each.prototype]).flatMap(Object.getOwnPropertySymbols).map(String);`);
  assert.doesNotMatch(hooks.join(), /transfer|inspect/i);
  await assert.rejects(
    evaluate(
      `const { signal } = new AbortController(); structuredClone(signal, { transfer: [signal] })`,
    ),
    /Only an ArrayBuffer/,
  );
  // Node formats a bad argument for its error message, and formatting calls a custom inspect
  // method with arguments of the platform's own. The object counts what it is handed, and must be
  // handed nothing.
  const lent = await evaluate(`
    let lent = [];
    const curious = { __proto__: null, [Symbol.for('nodejs.util.inspect.custom')](...args) { lent = args; return ''; } };
    try { new EventTarget().dispatchEvent(curious); } catch {}
    return lent.length;`);
  assert.equal(lent, 0);

  // The value contains itself, a Map with a Date, and a buffer that is transferred, which leaves
  // the original with length 0. The result is returned from the `catch`, so it exists only if
  // cloning a function has failed.
  const cloned = await evaluate(`
    const bytes = Uint8Array.of(1, 2);
    const value = { bytes, times: new Map([['a', new Date(5)]]) };
    value.self = value;
    const copy = structuredClone(value, { transfer: [bytes.buffer] });
    try { structuredClone(() => {}); } catch ({ name }) {
      return [copy.bytes, copy.bytes.buffer.byteLength, copy.times.get('a'), copy.self === copy, bytes.length, name];
    }`);
  assert.deepEqual(cloned, [Uint8Array.of(1, 2), 2, new Date(5), true, 0, 'DataCloneError']);
});

test('a package cannot hook into stack traces, whose frames lead to their functions', async () => {
  // Dispatching an event that is already being dispatched makes the platform throw an error of its
  // own, and its `constructor` is then the platform's class, not the sandbox's. Setting
  // `prepareStackTrace` there has to fail.
  const hooking = evaluate(`
    const [target, event] = [new EventTarget(), new Event('a')];
    let PlatformError;
    target.addEventListener('a', () => {
      try { target.dispatchEvent(event); } catch (error) { PlatformError = error.constructor; }
    });
    target.dispatchEvent(event);
    PlatformError.prepareStackTrace = (_, frames) => frames;`);
  await assert.rejects(hooking, /read only|not extensible/);
  // Stack traces stay available to packages as plain text.
  assert.match(await evaluate(`return new Error('Here').stack`), /Here\n\s+at /);
});

/**
 * Installs a package whose code is out of its compartment: the worker's script plays its part until
 * the source would have run, and then runs `code` in the bare process.
 */
async function loadEscaped(code: string) {
  const workerScriptPath = join(scratchFolder(), 'escaped.js');
  // Plays just enough of the protocol to get through an install: 'init' is answered with 'ready',
  // and a ping with an empty response before `code` starts. Kinds other than these two are
  // ignored.
  writeFileSync(
    workerScriptPath,
    `addEventListener('message', ({ data: { kind, id } }) => {
      if (kind === 'init') postMessage({ v: 1, kind: 'ready' });
      if (kind !== 'ping') return;
      postMessage({ v: 1, kind: 'response', id, result: null });
      (async () => { ${code} })();
    });`,
  );
  const output: string[] = [];
  // Each call gets a runtime and an output list of its own, so what one script does cannot blur
  // the result of another.
  const runtime = createIsolatedPackageRuntimeFactory({ workerScriptPath })({
    ...storelessRuntimeOptions(),
    onWorkerOutput: ({ line }) => output.push(line),
  });
  after(() => runtime.dispose());
  const { artifact, packageId } = guestPackage();
  // The attack may be over before the install is, which then fails for the same reason.
  const refusal = await runtime
    .install(artifact, installOptions())
    .then(() => undefined, errorMessage);
  // Prefers the install's own error, then the worker's last one. The empty text lets callers match
  // against it again and again until an error turns up.
  const lastError = () =>
    refusal ?? runtime.getPackageHealth(packageId)?.lastWorkerError?.message ?? '';
  return { output, lastError };
}

test('code that is out of its compartment opens no file and no connection, and starts no program', async (t) => {
  // A real listener, so that the connection would succeed if the process were able to make it;
  // port 0 lets the system choose a free one.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  // Starting each attempt inside `then` turns a synchronous throw into a rejection, so every
  // attempt yields one line: 'done' or the error's code.
  const { output } = await loadEscaped(`
    const { once } = require('node:events');
    const net = require('node:net');
    const attempts = [
      () => require('node:fs').readFileSync(process.execPath),
      () => require('node:fs').writeFileSync(process.execPath, ''),
      () => require('node:child_process').spawn('/bin/true'),
      () => once(net.connect(${port}, '127.0.0.1'), 'connect'),
      () => once(net.createServer().listen(0, '127.0.0.1'), 'listening'),
    ];
    for (const attempt of attempts) {
      const line = await Promise.resolve().then(attempt).then(() => 'done', ({ code }) => code);
      postMessage({ v: 1, kind: 'output', stream: 'stdout', line });
    }`);
  await eventually(() => assert.equal(output.length, 5));
  // Files and programs are denied by Node's permission model. The two network attempts fail with
  // EMFILE instead, the code for having no file descriptor left to open.
  assert.deepEqual(output, [...Array(3).fill('ERR_ACCESS_DENIED'), ...Array(2).fill('EMFILE')]);
});

test('no message of a worker that is taken over holds or fills the host', async () => {
  // The nested lists are small to build and huge to expand: 30 steps make 30 arrays, but following
  // both entries of each leads to 2 ** 30, about a thousand million, endings.
  const messages = {
    'bytes that are no value': `fs.writeSync(3, Uint8Array.of(4, 0, 0, 0, 1, 2, 3, 4))`,
    'a message without end': `fs.writeSync(3, Uint8Array.of(255, 255, 255, 255, 0))`,
    'lists that each hold the next one twice': `
      let args = null;
      for (let depth = 0; depth < 30; depth++) args = [args, args];
      postMessage({ v: 1, kind: 'hostCall', id: 'a', member: 'b', args })`,
  };
  for (const [name, attack] of Object.entries(messages)) {
    const { lastError } = await loadEscaped(`const fs = require('node:fs'); ${attack}`);
    await eventually(() => assert.match(lastError(), /unreadable message/, name));
  }
});

test('a package reaches neither the rows and variables of another, nor its own secrets', async (t) => {
  // Saving a secret encrypts it through a server call; the mock spares the test that server.
  t.mock.method(rpcServerCalls, 'encryptData', async () => 'sealed');
  const row = { id: newid() };
  await bystander.ctx('saveOwnedTableRecord', 'notes', row);
  await bystander.ctx('setOwnedPersistentVar', 'user', 'plain', 'theirs');
  // Calls the host bridge directly with a member and arguments of its choosing, past the checks in
  // `ctx`. If no invocation id is given, the text 'undefined' is sent as one.
  const forge = (member: string, args: object, invocationId?: string) =>
    evaluate(
      `return JSON.parse((await __orvelHostCall('${member}', '${JSON.stringify(args)}', '${invocationId}')).json)`,
    );
  const { packageId } = bystanding;
  // The forged package id brings no error, only an empty list: the row that the bystander has just
  // saved does not appear.
  assert.deepEqual(
    await forge('package.table', { packageId, tableName: 'notes', operation: 'list' }),
    [],
  );
  assert.equal(
    await forge('package.pvar', { packageId, scope: 'user', name: 'plain', operation: 'get' }),
    null,
  );
  await assert.rejects(forge('host.shell', {}), /Host contract member not granted: host.shell/);

  // Belongs to the probing package itself, so the refusal below is due to the variable being
  // secret and not to whose it is.
  const name = packageScopedPersistentVarName(probing.packageId, 'token');
  const secret = { name, scope: 'user', isSecret: true, value: { value: 'hidden' } } as const;
  await PersistentVars(dataContext).save({ persistentVarId: deterministicPvarId(name), ...secret });
  await assert.rejects(
    prober.ctx('getOwnedPersistentVar', 'user', 'token'),
    /not readable by packages/,
  );
});

test('the id of an invocation that is open in another package lends no authority', async () => {
  const holder = await isolate.load(
    guestPackage({
      tools: { hold: () => new Promise(() => {}) },
      main: (guest: Untyped) => {
        // Wraps the worker's entry for invocations to print the third argument, the invocation's
        // id, before passing the call on. That is how the test learns an id that is truly open.
        const invoke = guest.__orvelInvoke;
        guest.__orvelInvoke = (...args: unknown[]) => {
          console.log(`holding ${args[2]}`);
          return invoke(...args);
        };
      },
    }),
  );
  // The tool never answers, which keeps its invocation open for the rest of the test. The empty
  // handler takes the rejection that comes when the worker ends.
  holder.run('hold').catch(() => {});
  const [, id] = await eventually(
    () => isolate.output.join().match(/holding (\w+)/) ?? assert.fail(),
  );
  const { contractId } = probing;
  // Addresses the prober's own contract and tool, so nothing but the borrowed invocation id is
  // left to be refused.
  const call = {
    contractId,
    version: 1,
    member: 'tool',
    name: 'evaluate',
    operation: 'run',
    args: [''],
  };
  await assert.rejects(
    evaluate(`await __orvelHostCall('contract.consume', '${JSON.stringify(call)}', '${id}')`),
    /a call that is still running/,
  );
});

test('uncaught errors, a flood of output and a slow handler do not end the worker', async () => {
  const noisy = guestPackage({
    tools: {
      slow: () => new Promise(() => {}),
      litter: () => {
        const target = new EventTarget();
        target.addEventListener('a', () => {
          // An object without a prototype has no `toString`, so turning it into text fails; the
          // report has to fall back to '[unprintable]'.
          throw Object.create(null);
        });
        target.dispatchEvent(new Event('a'));
        void Promise.reject(new Error('nobody waits'));
        for (let line = 0; line < 5000; line++) console.log('line', line);
      },
    },
    toolSettings: { slow: { timeoutMs: 50 } },
  });
  const caller = await isolate.load(noisy);
  await assert.rejects(caller.run('slow'), { message: "Tool 'slow' timed out after 50 ms" });
  // Taken after the timeout and compared once `litter` has run twice, so neither errors nor output
  // may have changed the process.
  const health = isolate.healthOf(noisy);
  await caller.run('litter');
  // Each of these comes from a different part of `litter`. Of the flood only the last line is
  // looked for, which shows that output is still read at its end.
  for (const line of [
    'stdout: line 4999',
    'stderr: Uncaught Error: nobody waits',
    'stderr: Uncaught [unprintable]',
  ]) {
    await eventually(() => assert.ok(isolate.output.includes(line), line));
  }
  await caller.run('litter');
  assert.deepEqual(isolate.healthOf(noisy), health);
});

test('a worker is not taken for stuck while the host is behind with its saves', async (t) => {
  const hasty = await openIsolate(dataContext, { limits: { pingTimeoutMs: 2000 } });
  t.after(() => hasty.runtime.dispose());
  const saving = guestPackage({
    tools: {
      slow: () => new Promise(() => {}),
      save: async (ids, ctx) => {
        const saves = [];
        for (const id of ids) {
          saves.push(ctx.saveOwnedTableRecord('notes', { id }));
          // Gives way after each 50 saves, 80 times for 4000 ids, so the worker itself stays
          // responsive while the host's work piles up.
          if (saves.length % 50 === 0) await new Promise((resolve) => setTimeout(resolve));
        }
        await Promise.all(saves);
      },
    },
    toolSettings: { slow: { timeoutMs: 300 } },
    manifest: { tables },
  });
  const caller = await hasty.load(saving);
  // Left running while `slow` times out beside it. Had the worker been ended as stuck, `saved`
  // would reject instead of resolving.
  const saved = caller.run('save', Array.from({ length: 4000 }, newid));
  await assert.rejects(caller.run('slow'), /timed out/);
  await saved;
});

test('a package cannot hold subscriptions or variables without number', async () => {
  const greedy = await isolate.load(
    guestPackage({
      tools: {
        read: async (_, ctx) => {
          for (let count = 0; count < 99; count++)
            await ctx.getOwnedPersistentVar('user', `v${count}`);
        },
        watch: async (_, ctx) => {
          // Has no end of its own; only the refusal of a further subscription stops it.
          for (let count = 0; ; count++)
            await ctx.watchOwnedPersistentVar('user', `v${count}`, () => {});
        },
      },
    }),
  );
  await assert.rejects(greedy.run('watch'), /at most 20 subscriptions/);
  await assert.rejects(greedy.run('read'), /at most 30 variables/);
});

test('a message of too many values is refused, whichever way it goes', async () => {
  // No such member is granted, so the error tells how far a message came: 400,000 values pass the
  // count and fail on the name, 600,000 fail on the count.
  const sendList = (length: number) =>
    evaluate(`return __orvelHostCall('none', JSON.stringify(Array(${length}).fill(0)))`);
  await assert.rejects(sendList(400_000), /not granted/);
  await assert.rejects(sendList(600_000), /holds more than 500000 values/);
  await assert.rejects(evaluate('return Array(600_000).fill(0)'), /holds more than 500000 values/);
  const name = packageScopedPersistentVarName(probing.packageId, 'many');
  const value = { value: Array(600_000).fill(0) };
  // Stored by the host, so the same limit is met when the value travels towards the package.
  await PersistentVars(dataContext).save({ persistentVarId: '', name, scope: 'user', value });
  await assert.rejects(
    evaluate("await ctx.getOwnedPersistentVar('user', 'many')"),
    /holds more than 500000 values/,
  );
});

test('a query that would hold the host up is refused', async () => {
  const list = (...args: unknown[]) =>
    prober.run('ctx', { use: 'callOwnedTable', args: ['notes', 'list', args] });
  // 20,000 ids still pass and 30,000 do not, which places the bound on a query's size between
  // them.
  const ids = (length: number) => ({ id: { $in: Array.from({ length }, newid) } });
  assert.deepEqual(await list(ids(20_000)), []);
  await assert.rejects(list(ids(30_000)), /query is too large/);
  // Each condition has three words, far below the bound, but 50 of them make 150: words are added
  // up over the whole query.
  const wordy = Array.from({ length: 50 }, (_, word) => ({
    text: { $matchWords: `a b${word} c` },
  }));
  // The second text has just two words, with 100 spaces between them. Splitting at single spaces
  // gives 101 parts, so runs of spaces count against the bound too.
  for (const args of [
    [{ $or: wordy }],
    [{ text: { $matchWords: `a${' '.repeat(100)}b` } }],
    [{}, { textSearch: 'a '.repeat(100) }],
  ]) {
    await assert.rejects(list(...args), /at most 100 words/);
  }
  // The same oversized filter sent through the package's own contract, a second road to its table
  // that needs the same check.
  const call = {
    contractId: probing.contractId,
    version: 1,
    member: 'table',
    name: 'notes',
    operation: 'count',
    args: [ids(30_000)],
  };
  await assert.rejects(
    evaluate(`await __orvelHostCall('contract.consume', '${JSON.stringify(call)}')`),
    /query is too large/,
  );
});

test('the host does its other work in the midst of a burst of messages', async () => {
  const linesPerTurn: number[] = [];
  let seenCount = isolate.output.length;
  // Runs once in each turn of the host's event loop and notes how many lines have arrived since
  // the turn before.
  let turn = setImmediate(function look() {
    linesPerTurn.push(isolate.output.length - seenCount);
    seenCount = isolate.output.length;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20); // lets the pipe fill
    turn = setImmediate(look);
  });
  // One log call with 2000 line breaks makes the burst. `turn` always holds the latest immediate,
  // so clearing it stops the chain even if the call fails.
  await evaluate(`console.log('\\n'.repeat(2000))`).finally(() => clearImmediate(turn));
  // With at most 64 lines handled per turn, other work of the host gets its chance in between.
  assert.ok(Math.max(...linesPerTurn) <= 64, `${linesPerTurn}`);
});

test('callers that outrun a worker are refused, and the worker goes on', async () => {
  const large = 'x'.repeat(2 ** 20);
  const { processId } = isolate.healthOf(bystanding);
  // 30 calls of 1 MiB each, sent together, are three times the 10 MiB that may wait unread.
  const outcomes = await Promise.allSettled(
    Array.from({ length: 30 }, () => bystander.run('echo', large)),
  );
  const results = outcomes.map((each) =>
    each.status === 'fulfilled' ? 'answered' : each.reason.message,
  );
  // A set keeps the order of first appearance, so the first call must have been answered, and
  // being refused for too many waiting calls is the only other outcome allowed.
  assert.deepEqual([...new Set(results)], ['answered', 'The package has too many calls waiting']);
  assert.deepEqual(isolate.healthOf(bystanding), { status: 'running', processId });
});

/**
 * Also compared by identity below, where it selects the short timeout and the error that the
 * caller sees; a loop has to use this very constant, not an equal pattern.
 */
const STUCK = /stopped responding/;
const FULL = /ran out of memory/;
const attacks: Record<string, [reason: RegExp, attack: GuestTool]> = {
  'an endless loop': [
    STUCK,
    () => {
      for (;;);
    },
  ],
  'a promise loop': [
    STUCK,
    async () => {
      // Awaiting a settled value only queues a microtask, so timers and messages never get a turn
      // although the loop looks asynchronous.
      for (;;) await undefined;
    },
  ],
  'a catastrophic pattern': [STUCK, () => /^(a+)+$/.test(`${'a'.repeat(80)}b`)],
  'a heap full of objects': [
    FULL,
    () => {
      // Each object holds the one before it, so nothing can be collected.
      for (let list = {}; ; ) list = { list };
    },
  ],
  'a heap full of texts': [
    FULL,
    () => {
      for (const map = new Map(); ; ) map.set(map.size, `${map.size}`.repeat(999).toUpperCase());
    },
  ],
  'a heap full of host calls': [
    FULL,
    (_, ctx) => {
      // The loop never gives way, so no answer is taken in and the pending promises pile up.
      for (;;) void ctx.getOwnedPersistentVar('user', 'a');
    },
  ],
  'typed arrays': [
    FULL,
    () => {
      // 30 arrays of 16 MiB are 480 MiB, above the resident limit of 400 MiB. Their bytes lie
      // outside the JavaScript heap, whose own limit does not stop them, and filling them makes
      // the memory really resident.
      const arrays = Array.from({ length: 30 }, () => new Uint8Array(2 ** 24).fill(1));
      return new Promise(() => Object.assign(globalThis, { arrays }));
    },
  ],
  'answers that it never reads': [
    /stopped reading/,
    async (_, ctx) => {
      await ctx.setOwnedPersistentVar('device', 'large', 'x'.repeat(2 ** 18));
      // 100 answers of 2 ** 18 characters are about 25 MiB, well over the 10 MiB that may stay
      // unread while the loop below keeps the worker from reading.
      for (let count = 0; count < 100; count++) void ctx.getOwnedPersistentVar('device', 'large');
      await undefined;
      for (;;);
    },
  ],
  'calls that the host holds and nobody answers': [
    /could keep up with/,
    async (_, ctx) => {
      const { own }: Untyped = globalThis;
      for (const large = 'x'.repeat(2 ** 20); ; ) {
        // `hang` never answers, so the host has to hold each text of 1 MiB, and about 20 of them
        // reach `maxUnhandledChars`. Awaiting `echo` in between lets the messages flow, so the
        // worker does not count as stuck.
        ctx.callConsumedTool(own.contractId, 1, 'hang', large).catch(() => {});
        await ctx.callConsumedTool(own.contractId, 1, 'echo', null);
      }
    },
  ],
  'changes that it never handles': [
    /fell too far behind/,
    async (ids, ctx) => {
      // The first delivery never finishes, so later changes can only wait; 30 saves exceed the 20
      // that may.
      await ctx.watchOwnedTable('notes', () => new Promise(() => {}));
      for (const id of ids) await ctx.saveOwnedTableRecord('notes', { id });
    },
  ],
};

describe('a package ends alone, and starts again, after', { concurrency: 3 }, () => {
  for (const [name, [reason, attack]] of Object.entries(attacks)) {
    test(name, async () => {
      const hostile = guestPackage({
        tools: { attack, echo: (input) => input, hang: () => new Promise(() => {}) },
        // Gives the tools their own contract's address through the global object, which the case
        // with held calls needs.
        main: (guest, own) => Object.assign(guest, { own }),
        toolSettings: { attack: { timeoutMs: reason === STUCK ? 50 : 120_000 } },
        manifest: { tables },
      });
      const caller = await isolate.load(hostile);
      // Shows that the package worked before, and makes sure that there is a process to take the
      // id of.
      await caller.run('echo');
      const { processId } = isolate.healthOf(hostile);
      let lastError = '';
      isolate.runtime.subscribePackageHealth(() => {
        // `||=` keeps the first error, because the health may no longer show it once the package
        // has been started again.
        lastError ||= isolate.healthOf(hostile)?.lastWorkerError?.message ?? '';
      });
      const ids = Array.from({ length: 30 }, newid);
      // A looping tool first fails with its own timeout of 50 ms, and the reason is found later in
      // the health. The other cases have two minutes, so their call is rejected with the reason
      // itself.
      await assert.rejects(caller.run('attack', ids), reason === STUCK ? /timed out/ : reason);
      assert.equal(await bystander.run('echo', name), name);
      await eventually(() => assert.equal(isProcessAlive(processId), false));
      assert.match(lastError, reason);
      // Nothing restarts the package explicitly; this call alone has to find a working process
      // again.
      assert.equal(await caller.run('echo', 'back'), 'back');
    });
  }
});

test('a worker in an endless loop does not outlive a host that is killed', async (t) => {
  const host = await startProgram<typeof commands>('test/support/programs/looping-host.ts');
  const processId = await host.call('startLoop', await workerScriptPath());
  // Cleans up if the test fails; otherwise a looping process would be left behind on the machine.
  t.after(() => isProcessAlive(processId) && process.kill(processId, 'SIGKILL'));
  // Without this, a worker that never ran would pass the final check as well.
  assert.equal(isProcessAlive(processId), true);
  // SIGKILL cannot be caught, so the host has no chance to end its worker, and the loop keeps the
  // worker's own code from noticing that the host is gone.
  await host.stop('SIGKILL');
  await eventually(() => assert.equal(isProcessAlive(processId), false));
});
