/*
 * Runs one set of tests against both the in-memory and the host's chunk store, so that they behave
 * alike on copying, deletion, listing and bad hashes. Each store gets its clock from the test,
 * which makes storing times and cutoffs exact. A last test, for the host's storage alone, turns
 * its database back into an earlier layout and checks that reopening takes it over.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import type { ChunkStore } from '../../sdk/data/files/chunk-store';
import { FILE_COLLECTION_GRACE_MS } from '../../sdk/data/files/limits';
import { MemoryChunkStore } from '../../sdk/data/files/memory-chunk-store';
import { contentOf, testChunkStorage } from '../../test/support/files';

const makersByName: Record<string, (now: () => number) => ChunkStore> = {
  'the in-memory chunk store': (now) => new MemoryChunkStore(now),
  "the host's chunk store": (now) => testChunkStorage(now),
};

for (const [name, makeStore] of Object.entries(makersByName)) {
  describe(name, () => {
    test('keeps its own copy of the first bytes under a hash', async () => {
      const store = makeStore(() => 1);
      const bytes = contentOf(1);
      const original = bytes.slice();
      assert.deepEqual([await store.has('a'), await store.get('a')], [false, undefined]);

      // This Buffer shares memory with `bytes`, so the fill below would show in a store that kept
      // a reference.
      await store.put('a', Buffer.from(bytes.buffer));
      bytes.fill(0);
      (await store.get('a'))?.fill(1);
      // Other bytes under a known hash must not replace the first.
      await store.put('a', Uint8Array.of(2));

      assert.equal(await store.has('a'), true);
      assert.deepEqual(await store.get('a'), original);
      assert.deepEqual(await store.stats(), { count: 1, bytes: original.length });
    });

    test('deletes only listed chunks stored before the cutoff, and a second put is a new storing', async () => {
      let now = 10;
      const store = makeStore(() => now);
      for (const hash of 'abcdefgh') await store.put(hash, Uint8Array.of(1, 2, 3));
      now = 20;
      await store.put('b', Uint8Array.of(1, 2, 3));

      // Stored at 10 is not before a cutoff of 10.
      assert.equal(await store.delete(['a'], 10), 0);
      // Only a goes, counted once though listed twice: b was put again at 20.
      assert.deepEqual(store.deleteSync(['a', 'a', 'b', 'unknown'], 20), { count: 1, bytes: 3 });
      // Of the seven, a is gone and b too new, which leaves c to g. Then b and h remain, with 3
      // bytes each.
      assert.equal(await store.delete([...'abcdefg'], 20), 5);

      assert.equal(await store.get('a'), undefined);
      assert.deepEqual(await store.stats(), { count: 2, bytes: 6 });
      await store.put('a', Uint8Array.of(9));
      assert.deepEqual(await store.get('a'), Uint8Array.of(9));
    });

    test('lists pages in hash order', async () => {
      const store = makeStore(() => 7);
      for (const hash of ['b', '_', 'B', '-', '1']) await store.put(hash, Uint8Array.of(0));
      const hashes = async (options?: object) =>
        (await store.list(options)).map(({ hash }) => hash);

      // The order is that of character codes, not of a locale: '-' is 45, '1' 49, 'B' 66, '_' 95
      // and 'b' 98.
      assert.deepEqual(await hashes(), ['-', '1', 'B', '_', 'b']);
      // `after` itself is left out.
      assert.deepEqual(await hashes({ after: '1', limit: 2 }), ['B', '_']);
      assert.deepEqual(await store.list({ after: '_' }), [{ hash: 'b', size: 1, storedAt: 7 }]);
    });

    test('holds nothing under a text that could be a path', async () => {
      const store = makeStore(() => 1);
      for (const hash of ['', '../secret', 'a/b', 'a\0']) {
        await assert.rejects(store.put(hash, Uint8Array.of(1)), /Not a chunk hash/);
        // Only the put fails; reading such a text is answered like a chunk that is absent.
        assert.deepEqual([await store.has(hash), await store.get(hash)], [false, undefined]);
      }
    });
  });
}

test('a file of an earlier version is taken over, and chunks that were free there wait out their week', async () => {
  const storage = testChunkStorage(() => 0);
  await storage.put('a', Uint8Array.of(1), true);
  const earlier = await storage.database.open();
  earlier.run('ALTER TABLE LeftoverChunks RENAME COLUMN dueAt TO since', []);
  earlier.run('ALTER TABLE LeftoverChunks RENAME TO ReleasedChunks', []);
  earlier.run('CREATE VIEW LeftoverChunks AS SELECT 1', []); // in the way, so that it can't be taken over yet
  storage.database.close();
  // Chunks stay readable even while the takeover cannot succeed.
  assert.deepEqual(await storage.get('a'), Uint8Array.of(1));
  (await storage.database.open()).run('DROP VIEW LeftoverChunks', []);
  storage.database.close();

  await storage.put('b', Uint8Array.of(1), true);
  // The clock stands at 0, so b is due at once, while a, taken over with 0 as its start, is due
  // only after the full grace time.
  assert.deepEqual(await storage.leftovers.dueBy(0), ['b']);
  assert.deepEqual(await storage.leftovers.dueBy(FILE_COLLECTION_GRACE_MS), ['b', 'a']);
  // Deleting a taken-over chunk and storing it anew must both go through.
  await storage.delete(['a'], 1);
  await storage.put('a', Uint8Array.of(1), true);
});
