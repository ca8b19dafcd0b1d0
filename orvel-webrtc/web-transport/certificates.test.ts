/*
 * Checks against real files in a scratch folder that a certificate follows from the key and the
 * week alone, and that an unreadable key file gives way to a usable one.
 */
import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import { certificateOfWeek, loadOrCreateKey, weekOf } from './certificates';

const DAY_MS = 86_400_000;

test('on any day the certificate is sound, as short-lived as browsers ask, and was announced the week before', () => {
  const file = join(scratchFolder(), 'webtransport.key');
  // Fifteen days in a row cross two week turns, whatever day the test runs on.
  for (let now = Date.now(), day = 0; day < 15; day++, now += DAY_MS) {
    const announced = certificateOfWeek(loadOrCreateKey(file), weekOf(now - 7 * DAY_MS) + 1);
    const { pem, hash } = certificateOfWeek(loadOrCreateKey(file), weekOf(now));
    assert.equal(hash, announced.hash);

    const certificate = new X509Certificate(pem);
    const [from, to] = [Date.parse(certificate.validFrom), Date.parse(certificate.validTo)];
    assert.ok(certificate.verify(certificate.publicKey));
    // Seven days and a margin of three at each end make 13, which is under 14.
    assert.ok(from < now - DAY_MS && now + DAY_MS < to && to - from < 14 * DAY_MS);
  }
});

test('a damaged key file is replaced by one that only its owner reads', () => {
  const file = join(scratchFolder(), 'webtransport.key');
  writeFileSync(file, 'cut short', { mode: 0o644 });
  const key = loadOrCreateKey(file);
  assert.equal(statSync(file).mode & 0o777, 0o600);
  // The second load must read back the same key, not make another.
  assert.ok(key.equals(loadOrCreateKey(file)));
});
