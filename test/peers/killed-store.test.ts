/*
 * Kills a separate writer program with SIGKILL while it saves or pulls 10,000 rows, restarts it on
 * the same folder and audits what the store holds. Each round depends on the one before, because
 * the folder and the running row count carry over. The first test allows a bulk to be present
 * whole or absent; the second lets a pull be cut short five times and then finish.
 */
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startProgram } from '../support/program';
import type { BulkWriter } from '../support/programs/bulk-writer';
import { scratchFolder } from '../support/scratch';

const BULK_SIZE = 10_000;
/** One for each row, and one for every fifty changes. */
const STATEMENTS = BULK_SIZE + BULK_SIZE / 50;

const start = (home: string) =>
  startProgram<BulkWriter>('test/support/programs/bulk-writer.ts', { home });
/**
 * Rows, changes and matches must all equal one number, so a row without its change, or with two,
 * fails the audit.
 */
const whole = (rows: number) => ({ rows, changes: rows, matches: rows, integrity: 'ok' });

test('a bulk that is killed is there whole or not at all, and each row has its one change', async () => {
  const home = scratchFolder();
  let program = await start(home);
  let rows = 0;
  async function restartAndAudit(allowedGains: number[], when: string) {
    // Waiting for the exit keeps two programs from sharing the folder, and the signal proves that
    // the program was killed rather than ended by itself.
    assert.equal(await program.exited, 'SIGKILL');
    program = await start(home);
    const audit = await program.call('auditWriter');
    assert.deepEqual(audit, whole(audit.rows), when);
    assert.ok(allowedGains.includes(audit.rows - rows), `${audit.rows - rows} rows more, ${when}`);
    rows = audit.rows;
  }

  await program.call('startBulk');
  const begun = performance.now();
  await program.call('isSaved');
  const bulkMs = performance.now() - begun;
  await program.stop('SIGKILL');
  await restartAndAudit([BULK_SIZE], 'killed after the save had answered');

  // The upper bound of `randomInt` is exclusive, so the random case falls strictly between the
  // second statement and the last.
  for (const statement of [2, randomInt(3, STATEMENTS), STATEMENTS]) {
    await program.call('startBulk', statement);
    await restartAndAudit([0], `killed at statement ${statement}`);
  }
  // From outside, a kill may also fall into the commit or the checkpoint of the log.
  for (const share of [0.5, 0.8, 0.95, 1.1]) {
    await program.call('startBulk');
    // If a bulk took 200 ms, the kills come after about 100, 160, 190 and 220 ms, so both outcomes
    // are allowed.
    await sleep(bulkMs * share);
    await program.stop('SIGKILL');
    await restartAndAudit([0, BULK_SIZE], `killed after ${share} of a bulk's time`);
  }
  await program.stop();
});

test('a pull that is killed again and again goes on, and loses and doubles nothing', async () => {
  const home = scratchFolder();
  let program = await start(home);
  await program.call('startBulk');
  await program.call('isSaved');
  for (let kills = 0; kills < 5; kills++) {
    // At most 2,039, so five kills add up to 10,195 statements at most, fewer than the 10,200 of a
    // bulk.
    const statement = randomInt(1, STATEMENTS / 5);
    await assert.rejects(program.call('pull', statement), /has ended/);
    program = await start(home);
    const audit = await program.call('auditReader');
    assert.deepEqual(audit, whole(audit.rows), `killed at statement ${statement}`);
  }
  await program.call('pull');
  assert.deepEqual(await program.call('auditReader'), whole(BULK_SIZE));
  const [ofWriter, ofReader] = await program.call('digests');
  const ofNotes = (digest: typeof ofWriter) => digest?.find(({ count }) => count === BULK_SIZE);
  assert.deepEqual(ofNotes(ofReader), ofNotes(ofWriter));
  await program.stop();
});
