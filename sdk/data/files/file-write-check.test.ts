/*
 * Checks the write rules for file rows by calling them straight on plain rows, with no table or
 * database. Most rows come from one helper that derives hash and id from the content, so a case
 * breaks one rule at a time by laying a change over a sound row. Ids from `newid()` stand for
 * legacy rows, which skip every check after the size. Refusals come in two kinds, and the delete
 * cases tell them apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hashValue } from '../../crypto/hashes';
import { newid } from '../../util/ids';
import { isWriteRefusedForGood } from '../write-check';
import { fileHashOf } from './file-hash';
import { type FileRow, fileIdFor, isCollectableFile, isRuntimeBundleFile } from './file-row';
import { checkFileWrite, fileRowProblem } from './file-write-check';

const BUNDLE = { name: `${newid()}-routes.bundle.js`, mimeType: 'application/javascript' };

/**
 * Changes passed in here go into the derived id, so the row stays valid. Changes spread over the
 * result keep the old id and so no longer match it.
 */
function fileRow(changes: { name?: string; mimeType?: string; keep?: boolean } = {}): FileRow {
  const chunkHashes = [hashValue('chunk')];
  const fileHash = fileHashOf(chunkHashes);
  const content = { name: 'a.txt', fileSize: 5, fileHash, chunkHashes, keep: true, ...changes };
  return { fileId: fileIdFor(content), ...content };
}

test('a new row is refused for the first thing that is wrong with it', () => {
  const cases: [changes: object, problem: string | undefined][] = [
    [{ keep: undefined, mimeType: '' }, undefined],
    [{ fileId: newid(), fileHash: '', chunkHashes: ['../x'] }, undefined],
    [{ fileId: newid(), fileSize: 1.5 }, "its size isn't a whole number of bytes"],
    [{ fileSize: -1 }, "its size isn't a whole number of bytes"],
    [{ fileId: newid(), fileSize: 2 ** 30 + 1 }, "it's over the 1024 MiB limit"],
    [{ name: {} }, "its name isn't text"],
    [{ mimeType: 1 }, "its MIME type isn't text"],
    [{ keep: 1 }, "keep isn't a boolean"],
    [{ chunkHashes: 'text' }, "its chunk list isn't a list of chunk hashes"],
    [{ chunkHashes: ['../'.padEnd(43, 'x')] }, "its chunk list isn't a list of chunk hashes"],
    [{ chunkHashes: undefined }, "its chunk count doesn't match its size"],
    [{ fileHash: hashValue('other') }, "its hash doesn't match its chunk list"],
    [{ keep: false }, "its id isn't derived from its content"],
    [{ keep: undefined, name: 'b.txt' }, "its id isn't derived from its content"],
  ];
  for (const [changes, problem] of cases) {
    // The row's own id is passed as its record id, so an id mismatch can't hide the problem under
    // test. That mismatch is checked separately below.
    const row = { ...fileRow(), ...changes };
    assert.equal(fileRowProblem(row, row.fileId), problem, JSON.stringify(changes));
  }
  assert.throws(() => checkFileWrite(undefined, fileRow(), newid()), {
    message: "Write not authorized: Files: the file is refused: the row's id isn't its record id",
  });
});

test('only bundles may be deleted, and only they and files not kept are collected', () => {
  // The random id replaces the derived one, and then keep false no longer makes 'a.txt'
  // collectable.
  const legacy = (name: string) => ({ ...fileRow({ name, keep: false }), fileId: newid() });
  const cases: [row: FileRow, isBundle: boolean, isCollectable: boolean][] = [
    [fileRow(), false, false],
    [{ ...fileRow(), keep: undefined }, false, false],
    [{ ...fileRow({ keep: false }), keep: undefined }, false, true],
    [fileRow({ ...BUNDLE, keep: false }), true, true],
    [fileRow(BUNDLE), false, false],
    [fileRow({ name: BUNDLE.name, keep: false }), false, true],
    [legacy('a.txt'), false, false],
    [legacy(`notes.uis.${newid()}.js`), true, true],
  ];
  for (const [row, isBundle, isCollectable] of cases) {
    assert.deepEqual([isRuntimeBundleFile(row), isCollectableFile(row)], [isBundle, isCollectable]);
    const remove = () => checkFileWrite(row, undefined, row.fileId);
    // The refusal must not be one for good while the row is stored. Only a delete that meets no
    // row under a derived id is refused for good, as the last assertion shows.
    if (isBundle) remove();
    else assert.throws(remove, (error) => !isWriteRefusedForGood(error));
  }
  checkFileWrite(undefined, undefined, newid());
  assert.throws(
    () => checkFileWrite(undefined, undefined, fileRow().fileId),
    isWriteRefusedForGood,
  );
});

test('a stored row takes only another form of itself', () => {
  const stored = fileRow({ keep: false });
  const check = (changes: object) =>
    checkFileWrite(stored, { ...stored, ...changes }, stored.fileId);
  // Leaving keep out is still the same file, because its id tells that it was derived with keep
  // false.
  check({ keep: undefined, mimeType: '' });
  for (const changes of [{ keep: true }, { chunkHashes: [] }, { name: 'b' }, { mimeType: 'a/b' }]) {
    assert.throws(() => check(changes), /a file can't change/);
  }
});
