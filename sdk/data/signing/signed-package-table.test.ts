/*
 * Saves, updates and re-signs rows of a votes table and checks what is stored, under which id, and
 * what is refused. Each test opens its own person and table. Expected ids are built from the
 * literal text they derive from, which pins that format: another text would give existing rows
 * other ids.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foundGroup, openPerson } from '../../../test/support/people';
import { votesTable } from '../../../test/support/signed-table';
import { newKeys } from '../../crypto/keys';
import { signedByKey } from '../../crypto/signatures';
import type { Row } from '../../orm/types';
import { deterministicPeerId, newid } from '../../util/ids';
import { SignedPackageTable } from './signed-package-table';
import { signedPackageRowForStorage } from './signed-row-form';

async function openVotes(signedKey?: string[]) {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  return { ann, voter: ann.userId, group, votes: votesTable(group, signedKey) };
}

test('a row is signed in exactly the form in which the store gives it back', async () => {
  const { ann, voter, group, votes } = await openVotes();
  const at = new Date(5);
  const details = { at, bytes: Uint8Array.of(1), nested: { empty: null } };
  // The note column turns other types into text, so 5 comes back as '5' and true as '1'. Null and
  // undeclared fields vanish, weight falls back to 1, and the caller's own `signedIdSeed` and
  // `signedAt` are overruled. The last pair comes back unchanged, nested dates included.
  const givenAndStored: [Row, Row][] = [
    [{ note: 5 }, { note: '5' }],
    [{ note: true }, { note: '1' }],
    [{ note: { b: 1 } }, { note: '{"b":1}' }],
    [{ note: at }, { note: '1970-01-01T00:00:00.005Z' }],
    [{ note: null, weight: null, undeclared: 1, signedIdSeed: 'mine', signedAt: 1 }, {}],
    [
      { at, details, tags: [5, at], weight: 0.1 },
      { at, details, tags: [5, at], weight: 0.1 },
    ],
  ];
  for (const [given, expected] of givenAndStored) {
    const seed = newid();
    const saved = await votes.save({ voteId: seed, voter, poll: 'p', ...given });
    // The new id given in `voteId` serves only as the seed; the row's own id is made from table,
    // owner and seed. So the row must be looked up under another id than the one passed in.
    const voteId = deterministicPeerId('000s', `["signed-row/1","Votes","${voter}","${seed}"]`);
    const stored = (await votes.get(voteId))!;
    assert.deepEqual(stored, {
      ...{ voteId, voter, poll: 'p', weight: 1, ...expected },
      signature: saved.signature,
      signedAt: saved.signedAt,
      signedContextId: group.groupId,
      signedTableId: votes.metaData.tableId,
      signedIdSeed: seed,
    });
    assert.equal(signedByKey(stored), ann.keys.publicKey);
    // Putting a stored row into storage form again must change nothing, or the signature would no
    // longer match the row that is read back.
    assert.deepEqual(signedPackageRowForStorage(votes.metaData, stored), stored);
  }
});

test('a row is found again by its id or its seed, and keeps the required fields not given', async () => {
  const { ann, voter, votes } = await openVotes();
  const first = await votes.insert({ voter, poll: 'p', weight: 3, note: 'gone' });
  await votes.update({ voteId: first.voteId, voter });
  // The seed is no row's id, but it leads to the same derived id, so this changes the first row
  // instead of adding one.
  await votes.save({ voteId: first.signedIdSeed, voter, poll: 'q' });
  const [row, ...others] = await votes.list();
  assert.deepEqual([row?.poll, row?.weight, row?.note, others], ['q', 3, undefined, []]);
  assert.equal(signedByKey(row!), ann.keys.publicKey);
  assert.ok(Number(row?.signedAt) > Number(first.signedAt));
});

test('key fields name the row, and cannot change', async () => {
  const { voter, votes } = await openVotes(['poll', 'weight']);
  const { voteId, signedIdSeed } = await votes.save({ voter, poll: 'p"', weight: 2 });
  const key = `["signed-row/1","Votes","${voter}",["p\\"",2]]`;
  assert.deepEqual([voteId, signedIdSeed], [deterministicPeerId('000s', key), undefined]);
  const refusals: [Row, RegExp][] = [
    [{ voteId, poll: 'q' }, /has other key fields \(poll, weight\); a row's key can't change/],
    [{ voteId: '000s'.padEnd(25, '0'), poll: 'q', weight: 2 }, /isn't the row its owner and key/],
    [{ weight: 2 }, /Table Votes: key field "poll" must have a value/],
  ];
  // The first row is on record, and its new poll would yield another id. The second id is not on
  // record and differs from the one that 'q' and 2 yield. The third lacks a key field, so no id
  // can be made.
  for (const [row, message] of refusals)
    await assert.rejects(votes.save({ voter, ...row }), message);
  await votes.save({ voter, poll: 'p"', weight: 2 });
  await votes.save({ voter, poll: 'q', weight: 2 });
  assert.equal(await votes.count(), 2);
});

test('without key fields there is one row for each owner', async () => {
  const { personal, userId: voter } = await openPerson();
  // An empty key list still counts as a key, made of the owner alone, so 'q' replaces 'p'. Outside
  // a group, the signed context is the user's own id.
  const votes = votesTable(personal, []);
  for (const poll of ['p', 'q']) await votes.save({ voter, poll });
  const rows = await votes.list();
  assert.deepEqual(
    rows.map((row) => [row.poll, row.signedContextId]),
    [['q', voter]],
  );
});

test('what cannot be signed is not stored', async () => {
  const { voter, votes } = await openVotes();
  // Goes to the data source directly, past the owner check, to put another member's row on record.
  const theirs = await votes.dataSource.save({ voteId: newid(), voter: newid(), poll: 'p' });
  const refusals: [Row, RegExp][] = [
    [{ voter: undefined }, /Write not authorized: Votes_\w+: .* "voter" names nobody, not \w+$/],
    [{ voter: theirs.voter }, /only the row's owner writes it/],
    [{ voteId: theirs.voteId }, /the row on record belongs to another member/],
    [{ voteId: '000s'.padEnd(25, '0') }, /isn't a row of Votes_\w+ on this device/],
    [{ poll: 'half \ud83d' }, /Field "poll" must contain well-formed Unicode/],
    [{ details: { deep: [{ '\udc00': 1 }] } }, /Field "details" must contain well-formed Unicode/],
    [{ weight: 'heavy' }, /Expected number/],
  ];
  for (const [changes, message] of refusals) {
    await assert.rejects(votes.save({ voter, poll: 'p', ...changes }), message);
  }
  await assert.rejects(votes.save({ voter, poll: 'p' }, { weakInsert: true }), /take weakInsert/);
  await assert.rejects(votes.delete(theirs), /aren't deleted; the owner marks them instead/);
  assert.equal(await votes.count(), 1);
});

test('re-signing takes only the row as it is on record', async () => {
  const { voter, votes } = await openVotes();
  const { secretKey } = newKeys();
  const stale = await votes.save({ voter, poll: 'p' });
  const current = await votes.save({ ...stale, poll: 'q' });
  // The second save changed the signature, so the stale copy fails at once. The next call has the
  // right signature and fails on its content.
  await assert.rejects(SignedPackageTable.resign(votes, stale, secretKey), /changed before it/);
  await assert.rejects(
    SignedPackageTable.resign(votes, { ...current, signedContextId: newid() }, secretKey),
    /would change the row's content/,
  );
});
