/*
 * Tests the feed against a real table, with a view that merely collects each change into a state
 * object. Reads and live events arrive asynchronously, so the tests poll with `eventually` before
 * they compare exact lists.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { type ConsoleLog, ConsoleLogs } from '../../../sdk/logging/console-logs-table';
import { newid } from '../../../sdk/util/ids';
import { eventually } from '../../../test/support/eventually';
import { gate } from '../../../test/support/gate';
import { logRow } from '../../../test/support/log-rows';
import { testUserContext } from '../../../test/support/user-context';
import { LogFeed, type LogFeedState } from './log-feed';
import type { LogQuery } from './log-query';

await testUserContext({ isSingleton: true });
const table = await ConsoleLogs();

/** Each test writes under a process name of its own, and so sees its own rows only. */
function scene(context: TestContext) {
  const process = newid();
  return {
    write: (log: Partial<ConsoleLog>) => table.insert(logRow({ process, ...log })),
    open(query: Partial<LogQuery> = {}, wantedRowCount = 1000) {
      const state: Partial<LogFeedState> = {};
      const feed = new LogFeed(
        table,
        { level: 'all', process, searchText: '', ...query },
        {
          // The default of 1000 is more than any test writes, so the feed pages on by itself to
          // the oldest row unless a test passes a smaller number.
          wantedRowCount: () => wantedRowCount,
          show: (change) => Object.assign(state, change),
          beforeLiveRow() {},
        },
      );
      // Ends the subscription after the test, since the table is shared and later tests write to
      // it.
      context.after(() => feed.dispose());
      return { feed, state, messages: () => state.rows?.map(({ message }) => message) };
    },
  };
}

const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => String(from + index));

test('pages bring every row of a burst once, though its ids are not in the order of its times', async (context) => {
  const { write, open } = scene(context);
  const now = Date.now();
  // Ids in descending order, given to rows of ascending time, so that sorting or paging by id
  // alone would give a wrong list.
  const falling = numbers(0, 120).map(newid).sort().reverse();
  for (const [index, logId] of falling.entries()) {
    // Steps of 1/200 ms put all 120 rows within 0.6 ms. They arrive in pages of 50, 50 and 20, and
    // a fourth, empty page marks the end.
    await write({ logId, timestamp: now + index / 200, message: String(index) });
  }
  const { state, messages } = open();
  await eventually(() => assert.ok(state.hasReachedOldest));
  assert.deepEqual(messages(), numbers(0, 120));
});

test('older pages come only when asked for, and a late live row neither hides them nor grows a long list', async (context) => {
  const { write, open } = scene(context);
  const start = Date.now() - 1000;
  for (const message of numbers(2, 132))
    await write({ timestamp: start + Number(message), message });
  // One page of 50 already exceeds the 20 rows wanted, so loading stops at message 82.
  const { feed, state, messages } = open({}, 20);
  await eventually(() => assert.deepEqual(messages(), numbers(82, 132)));

  // With exactly 50 rows shown, this older row still joins the list. It makes 51, so the next one,
  // older still, is left for paging and changes only the total.
  await write({ timestamp: start + 1, message: '1' });
  await write({ timestamp: start, message: '0' });
  await eventually(() => assert.equal(state.total, 132));
  assert.deepEqual(messages(), ['1', ...numbers(82, 132)]);

  // Paging goes on from message 82, the last paged row, and not from the live row "1". Otherwise 2
  // to 81 would be skipped. "1" comes again in a page and must not appear twice.
  while (!state.hasReachedOldest) await feed.loadOlder();
  assert.deepEqual(messages(), numbers(0, 132));
});

test('stored and live rows pass the same filter, and only inserts change the list', async (context) => {
  const { write, open } = scene(context);
  // Only the last row matches the query below: the first lacks a word, the second has another
  // level and the third another process. The last shows that neither case nor the order of words
  // matters.
  async function writeMixture(mark: string) {
    await write({ level: 'warn', message: `${mark} disk only` });
    await write({ level: 'log', message: `${mark} disk full` });
    await write({ level: 'warn', message: `${mark} disk full`, process: 'another' });
    return write({ level: 'warn', message: `${mark} FULL is the Disk` });
  }
  await writeMixture('stored');
  const { state, messages } = open({ level: 'warn', searchText: 'disk  full ' });
  const blank = open({ searchText: '   ' });
  await eventually(() => assert.ok(state.hasReachedOldest));
  const live = await writeMixture('live');
  // The blank search matches three rows of each mixture, all but the one of the other process,
  // hence 6.
  await eventually(() => assert.deepEqual([state.total, blank.state.rows?.length], [2, 6]));

  // Deleting lowers the total, but the row stays in the list.
  await table.delete(live.logId);
  await eventually(() => assert.equal(state.total, 1));
  assert.deepEqual(messages(), ['stored FULL is the Disk', 'live FULL is the Disk']);
});

test('a page that fails is not the end of the list, and one that outlives its feed is dropped', async (context) => {
  const { write, open } = scene(context);
  const row = await write({ message: 'kept' });
  // Must be in place before the feed opens, because its constructor already starts the first read.
  const { mock } = context.mock.method(table, 'list');
  mock.mockImplementationOnce(() => Promise.reject('store is busy'));
  const { feed, state, messages } = open();
  await eventually(() => assert.equal(state.isLoadingOlder, false));
  // One call so far: a failed page is not retried unasked.
  assert.deepEqual([state.hasReachedOldest, mock.callCount()], [false, 1]);

  // The gate holds the second page back until the feed is disposed, and only then lets it through.
  const page = gate<ConsoleLog[]>();
  mock.mockImplementationOnce(() => page.opened);
  const loading = feed.loadOlder();
  feed.dispose();
  page.open([row]);
  await loading;
  // The rows stay as the constructor showed them, and the late page sets off no third read.
  assert.deepEqual([messages(), mock.callCount()], [[], 2]);
});
