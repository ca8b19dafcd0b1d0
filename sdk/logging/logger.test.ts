/*
 * Tests the logger, the console proxy and the table's cleanup together against a real table. The
 * tests share one user context, made in the first, and the rows stay from test to test, so their
 * order matters: the cleanup test reuses the row that the first one stored. Most tests log under a
 * source of their own to find their rows again. What would reach the terminal through
 * `savedConsole` is gathered in `printed`.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { eventually } from '../../test/support/eventually';
import { testUserContext } from '../../test/support/user-context';
import { newid } from '../util/ids';
import { savedConsole } from '../util/saved-console';
import { nextTurn } from '../util/timers';
import { ConsoleLogs, ConsoleLogsTable, LOG_LEVELS } from './console-logs-table';
import { restoreConsole, setupConsoleLogsProxy } from './console-proxy';
import { Logger } from './logger';

const printed: unknown[][] = [];
for (const level of LOG_LEVELS) {
  mock.method(savedConsole, level, (...args: unknown[]) => printed.push(args));
}
mock.method(console, 'log', () => {});
// The first cleanup comes at a random time, and would add its own lines to those of a test.
mock.method(ConsoleLogsTable.prototype, 'initializeLogCleanup', async () => {});

/**
 * Waits until the logger has left its queueing phase, so that the lines of a test are written
 * directly, without the pauses of a flush.
 */
async function readyLogger(...args: ConstructorParameters<typeof Logger>): Promise<Logger> {
  const logger = new Logger(...args);
  await eventually(() => assert.ok(!logger.waitingForConsoleLogsTable));
  return logger;
}

/**
 * Retries until the number of rows is exact, as the logger writes without letting its caller wait.
 */
function rowsOf(source: string, count: number) {
  return eventually(async () => {
    const rows = await (await ConsoleLogs()).list({ source }, { sortBy: ['timestamp'] });
    assert.equal(rows.length, count);
    return rows;
  });
}

test('lines from before sign-in wait, a thousand at most', async () => {
  const [early, flooded] = [new Logger('early'), new Logger('flooded')];
  early.log('first');
  for (let line = 0; line <= 1000; line++) flooded.writeLog('log', [line]);
  // Taking the lines out also keeps them from being written once the context exists.
  assert.equal(flooded.pendingLogs.splice(0).length, 1000);
  assert.match(String(printed.at(-1)), /Pending log queue is full/);
  await testUserContext({ isSingleton: true });
  assert.equal((await rowsOf('early', 1))[0]?.message, 'first');
});

test('arguments become a message and a context', async () => {
  // Words up to the first object join the message. One object left over is the context as it
  // stands; more values, as in the third case, become an array. An object in first place appears
  // in both.
  const cases: [args: unknown[], message: string, context?: unknown][] = [
    [['a', 1, null, new Date(0)], 'a 1 null 1970-01-01T00:00:00.000Z'],
    [['b', { x: 1 }], 'b', { x: 1 }],
    [['c', 1, { x: 1 }, 2], 'c 1', [{ x: 1 }, 2]],
    [['d', [1]], 'd', [1]],
    [[42], '42'],
    [[{ x: 1 }], '{"x":1}', { x: 1 }],
    [[], ''],
  ];
  for (const [args, message, context] of cases) {
    // A new source for each case, so that exactly one row is found.
    const logger = await readyLogger(newid());
    logger.info(...args);
    const [row] = await rowsOf(logger.source, 1);
    assert.deepEqual([row?.message, row?.context], [message, context]);
  }
});

test('whatever is logged, the line is kept', async () => {
  const logger = await readyLogger('odd');
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  const values = [new Error('boom'), cycle, new Map([[1, 2]]), new Set([1]), Buffer.from('x'), 1n];
  for (const value of values) logger.warn('odd', value);
  const [failure] = await rowsOf('odd', values.length);
  // `Object` turns a missing context into an empty object, so the assertion fails instead of the
  // property access.
  assert.match(Object(failure?.context).stack, /boom/);
});

test('a line is kept ten times in five seconds, whatever stands in front of it', async (t) => {
  const logger = await readyLogger('loop');
  // Mocks the date alone; real timers still drive the waiting.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const forms = ['boom', '[tag] boom', '[a] 2026-01-02T03:04:05.678Z ERROR: [b] boom '];
  // All three forms reduce to "boom", and the number is a separate argument that the repeat check
  // does not see. Ten of the twelve lines are kept.
  for (let line = 0; line < 12; line++) logger.log(forms[line % 3], line);
  // At exactly 5000 the old count would still hold. One more millisecond expires it, and the next
  // line becomes the eleventh row.
  t.mock.timers.tick(5001);
  logger.log('boom', 'later');
  assert.ok((await rowsOf('loop', 11)).some(({ message }) => message === 'boom later'));
});

test("of a package's endless output the newest lines are kept", async () => {
  const logger = await readyLogger('endless', { process: 'worker' });
  for (let line = 0; line < 12; line++) logger.log(`${line}`.padEnd(1_000_000, '.'));
  await eventually(async () => {
    const rows = await (await ConsoleLogs()).list({ source: 'endless' }, { sortBy: ['timestamp'] });
    const lines = rows.map(({ message }) => Number.parseInt(message, 10));
    assert.deepEqual(lines, [5, 6, 7, 8, 9, 10, 11]);
  });
});

test("the console is kept as rows, and shows only other processes' rows", async (t) => {
  t.after(restoreConsole);
  await nextTurn(); // Node prints its warning about mock timers through the console
  setupConsoleLogsProxy('host');
  const worker = await readyLogger('package', { process: 'worker' });
  printed.length = 0;
  // Named, so that the stored stack can be checked to begin at the code that logged.
  (function failingCode() {
    console.error('own');
  })();
  worker.writeLog('error', ['of a worker']);
  assert.match((await rowsOf('host', 1))[0]!.stackTrace!, /^\s+at failingCode/);
  const [row] = await rowsOf('package', 1);
  assert.deepEqual([row?.process, row?.stackTrace], ['worker', undefined]);
  await (await ConsoleLogs()).insert({ ...row!, logId: '', process: 'ui', processInstanceId: 'w' });
  // "own" comes from the logger's direct print and is not echoed. The worker's row carries this
  // process's instance id and stays silent; its copy with another id is echoed.
  assert.deepEqual(printed, [['own'], ['\u001b[35m[ui]\u001b[0m', 'of a worker']]);
});

test('a cleanup deletes the rows below its cutoff, and a cutoff of now all', async () => {
  const table = await ConsoleLogs();
  const [row] = await rowsOf('early', 1);
  await table.insert({ ...row!, logId: '', timestamp: Date.now() - 7_200_000 });
  // An hour back is far outside the clear-all slack, so this deletes by timestamp: the
  // two-hour-old copy goes and the recent row stays.
  await table.deleteOldLogs(Date.now() - 3_600_000);
  assert.deepEqual(await table.list({ source: 'early' }), [row]);
  await table.deleteOldLogs(Date.now());
  assert.equal(await table.count(), 0);
});

test('clearing makes no line fail, not even its own', async (t) => {
  t.after(restoreConsole);
  setupConsoleLogsProxy('clearing');
  await readyLogger('any');
  printed.length = 0;
  await (await ConsoleLogs()).deleteOldLogs(Date.now());
  // The rows of the clearing's own lines are written without being awaited; a failed write gets a
  // turn to show up in `printed`.
  await nextTurn();
  assert.deepEqual(printed, [
    ['clearing all console logs via drop+recreate'],
    ['cleared all console logs'],
  ]);
});
