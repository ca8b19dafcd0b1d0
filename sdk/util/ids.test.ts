/*
 * Checks that ids carry a readable time, stay unique, and are refused when dated too far ahead.
 * Tests that depend on the time run on a mocked `Date`, so the limits can be hit to the
 * millisecond. The random source is swapped for one test and put back after it, and derived ids
 * are compared with fixed texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cryptoRandomString,
  deterministicGroupMemberId,
  deterministicPeerId,
  deterministicPvarId,
  deterministicTableId,
  idFromKey,
  idRandNums,
  idTime,
  isid,
  MAX_ID,
  MIN_ID,
  newDeviceId,
  newid,
  newUserId,
} from './ids';
import { setPRNG } from './random-bytes';

const NOW = 1_800_000_000_000;
const idAt = (time: number) => time.toString(36).padStart(10, '0').padEnd(25, 'x');

test('ids of one millisecond share their time and nothing else', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: NOW });
  const ids = Array.from({ length: 2000 }, newid);
  assert.equal(new Set(ids).size, ids.length);
  assert.ok(ids.every((id) => /^[0-9a-z]{25}$/.test(id) && idTime(id) === NOW));
  // Digits 10 to 17 are `00000010`, which is 36, and digits 18 to 24 are `000000z`, which is 35.
  assert.deepEqual(idRandNums('zzzzzzzzzz00000010000000z'), [36, 35]);
});

test('an id has 25 letters or digits and lies less than five minutes ahead', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: NOW });
  for (const id of [MIN_ID, idAt(NOW).toUpperCase(), idAt(NOW + 299_999)]) assert.ok(isid(id), id);
  const short = MIN_ID.slice(1);
  // `MAX_ID` has the right form but a time far ahead; `undefined` is tested as the text it
  // converts to.
  for (const id of [MAX_ID, idAt(NOW + 300_000), short, `${MIN_ID}0`, `${short}_`, undefined]) {
    assert.ok(!isid(id), id);
  }
});

test('an account made under a clock years ahead has ids that are valid once it is right', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 2 * NOW });
  const userId = newUserId();
  const ids = [userId, newDeviceId(userId), newUserId()];
  t.mock.timers.setTime(NOW);
  assert.ok(ids.every(isid));
  assert.equal(new Set(ids).size, ids.length);
});

test('random digits skip the bytes that would bias them', (t) => {
  // Of the first draw only 251 counts, as 251 % 36 = 35 gives `z`; later 36 and 37 give `0` and
  // `1`.
  const draws = [[252, 255, 251], [253, 36], [37]];
  setPRNG((bytes) => bytes.fill(254).set(draws.shift()!));
  t.after(() => setPRNG());
  assert.equal(cryptoRandomString(3), 'z01');
});

test('derived ids are the ones other devices derive', () => {
  assert.equal(deterministicPvarId('abc'), '000pvar05vhh3pe6ot71uwtdi');
  assert.equal(idFromKey('abc'), '000key005vhh3pe6ot71uwtdi');
  assert.equal(deterministicTableId('abc'), '000tbl005vhh3pe6ot71uwtdi');
  assert.equal(deterministicGroupMemberId('g', 'u'), deterministicPeerId('000gmbr0', 'g:u'));
});
