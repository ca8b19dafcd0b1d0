/*
 * Compares two stores over 12,000 notes, enough for the counting to take more than one slice, with
 * a few changes withheld from the pull, and checks that just the settled ones that still matter
 * are found and repaired.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_ID, newid } from '../../../sdk/util/ids';
import { NOTES, notesMetaData } from '../../../test/support/notes-table';
import { changesOf, SyncedStore } from '../../../test/support/synced-stores';
import { changesToBytes } from '../exchange/protocol';

test('among many changes the few that are missing are found and fetched', async () => {
  // The clock of a runs two hours behind while the rows are saved, which puts them beyond the hour
  // that a change needs to count as settled. Back at 0, the next note is too young to be reported.
  let offsetMs = -2 * 3_600_000;
  const a = await SyncedStore.open({ storeOptions: { now: () => Date.now() + offsetMs } });
  const b = await SyncedStore.open();
  const [notesOfA, notesOfB] = [await a.table(notesMetaData()), await b.table(notesMetaData())];
  const rows = Array.from({ length: 12_000 }, () => ({ noteId: newid(), title: 'a' }));
  await notesOfA.bulkSave(rows);
  offsetMs = 0;
  const young = await notesOfA.save({ noteId: newid(), title: 'may be on its way' });
  const lostIds = [rows[0]!, rows[7000]!, rows[11_999]!].map(({ noteId }) => noteId);
  const overruledId = rows[5]!.noteId;
  const hidden = [...lostIds, overruledId, young.noteId];
  await b.pullFrom(a, async (_name, _request, pass) => {
    const answer = await pass();
    const shown = changesOf(answer).filter(({ recordId }) => !hidden.includes(recordId));
    return { ...answer, changes: changesToBytes(shown) };
  });
  // This later change overrules the one that b did not receive, so its id is not expected among
  // the missing.
  await notesOfB.save({ noteId: overruledId, title: 'later' });

  // Counted in slices, it must come to what the one query gives.
  const { table } = a.sync.store.log;
  for (const grouping of [{}, { prefixLength: 9 }, { prefixLength: 11 }, { prefixLength: 12 }]) {
    const request = { before: MAX_ID, tableName: NOTES, ...grouping };
    assert.deepEqual(
      (await a.sync.countChanges(request)).counts,
      await table.countChanges(request),
    );
  }

  const peer = a.asPeerOf(b);
  const gap = await b.sync.findGap(peer);
  assert.deepEqual(gap.missing.map(({ recordId }) => recordId).sort(), lostIds.sort());
  assert.deepEqual([gap.missingCount, gap.truncated], [3, false]);
  assert.equal(await b.sync.repairGap(peer), 3);
  // The 12,000 are 11,996 notes pulled, 3 repaired and 1 saved by b itself; the young one is still
  // absent.
  assert.deepEqual(
    [(await b.sync.findGap(peer)).missingCount, await notesOfB.count()],
    [0, 12_000],
  );
});
