/*
 * Tests the log feed hook against the actual console logs table: paging, live rows, filtering and
 * a failed read. A scene writes rows and opens the hook on them; its until repeats an expectation,
 * settling the hook before each try and, when scrolling, asking for an older page each time. The
 * user context is set up before the table is opened, and all tests share that table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { type ConsoleLog, ConsoleLogs } from '../../../sdk/logging/console-logs-table';
import { newid } from '../../../sdk/util/ids';
import { renderHook, settle } from '../../../test/support/dom';
import { eventually } from '../../../test/support/eventually';
import { logRow } from '../../../test/support/log-rows';
import { testUserContext } from '../../../test/support/user-context';
import type { LogQuery } from './log-query';
import { useLogFeed } from './use-log-feed';

await testUserContext({ isSingleton: true });
const table = await ConsoleLogs();

/** Each test writes under a process name of its own, and so sees its own rows only. */
function scene() {
  const process = newid();
  return {
    async write(members: Partial<ConsoleLog>) {
      const log = logRow({ process, ...members });
      await act(async () => void (await table.insert(log)));
      return log;
    },
    async open(query: Partial<LogQuery> = {}) {
      const hook = await renderHook(
        useLogFeed,
        { level: 'all', process, searchText: '', ...query },
        ignore,
      );
      return {
        /** Waits until the list says so, and asks for older pages meanwhile if it `isScrolling`. */
        until: (expect: () => void, isScrolling = false) =>
          eventually(async () => {
            await settle(() => isScrolling && hook.current.loadOlder());
            expect();
          }),
        get feed() {
          return hook.current;
        },
        messages: () => hook.current.rows.map(({ message }) => message).toReversed(),
      };
    },
  };
}

const ignore = () => {};
/**
 * The upper bound is left out: numbers(2, 5) gives "2", "3" and "4".
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => String(from + index));

test('pages bring every row of a burst once, though its ids are not in the order of its times', async () => {
  const { write, open } = scene();
  const now = Date.now();
  // Ids fall while times rise by 0.005ms a row, so all 120 lie within 0.6ms. At 50 rows a page
  // they take three pages.
  const falling = numbers(0, 120).map(newid).sort().reverse();
  for (const [index, logId] of falling.entries()) {
    await write({ logId, timestamp: now + index / 200, message: String(index) });
  }
  const list = await open();
  await list.until(() => assert.equal(list.feed.status, 'ended'), true);
  assert.deepEqual(list.messages(), numbers(0, 120));
});

test('older pages come only when asked for, and a late live row neither hides them nor grows a long list', async () => {
  const { write, open } = scene();
  const start = Date.now() - 1000;
  for (const message of numbers(2, 132))
    await write({ timestamp: start + Number(message), message });
  const list = await open();
  // One page holds 50 rows, so the newest, 82 to 131, show without scrolling.
  await list.until(() => assert.deepEqual(list.messages(), numbers(82, 132)));

  await write({ timestamp: start + 1, message: '1' });
  await write({ timestamp: start, message: '0' });
  await list.until(() => assert.equal(list.feed.total, 132));
  // Row "1" finds exactly 50 rows, not yet a long list, and is added. Row "0" then finds 51, all
  // newer than itself, and is only counted.
  assert.deepEqual(list.messages(), ['1', ...numbers(82, 132)]);

  await list.until(() => assert.equal(list.feed.status, 'ended'), true);
  // Row "1" comes again with an older page, yet is listed once.
  assert.deepEqual(list.messages(), numbers(0, 132));
});

test('stored and live rows pass the same filter, and only inserts change the list', async () => {
  const { write, open } = scene();
  async function writeMixture(mark: string) {
    await write({ level: 'warn', message: `${mark} disk only` });
    await write({ level: 'log', message: `${mark} disk full` });
    await write({ level: 'warn', message: `${mark} disk full`, process: 'another' });
    return write({ level: 'warn', message: `${mark} FULL is the Disk` });
  }
  await writeMixture('stored');
  const list = await open({ level: 'warn', searchText: 'disk  full ' });
  const blank = await open({ searchText: '   ' });
  await list.until(() => assert.equal(list.feed.status, 'ended'));
  const live = await writeMixture('live');
  // Each mixture has one warn row with both words under this process, so two in total. The blank
  // search takes three from each, leaving out the row of the other process.
  await list.until(() => assert.deepEqual([list.feed.total, blank.feed.rows.length], [2, 6]));

  await table.delete(live.logId);
  await list.until(() => assert.equal(list.feed.total, 1));
  // A delete lowers the total but leaves the row in the list.
  assert.deepEqual(list.messages(), ['stored FULL is the Disk', 'live FULL is the Disk']);
});

test('a page that fails is not the end of the list', async (context) => {
  const { write, open } = scene();
  await write({ message: 'kept' });
  context.mock.method(console, 'error', ignore);
  const { mock } = context.mock.method(table, 'list');
  // Only the first read fails; later calls reach the real method.
  mock.mockImplementationOnce(() => Promise.reject('store is busy'));
  const list = await open();
  await list.until(() => assert.equal(list.feed.status, 'failed'));
  // A single call shows that the feed does not retry by itself; the next read waits for scrolling.
  assert.equal(mock.callCount(), 1);
  await list.until(() => assert.deepEqual(list.messages(), ['kept']), true);
});
