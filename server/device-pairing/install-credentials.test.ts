/*
 * Checks that installCredentials reserves the store, boots on a record that is not stored yet, and
 * writes it only when the returned commit is called. The fake host keeps the booted record, counts
 * restarts, and runs a hook in the middle of the boot, through which a test can cancel or fail it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Device } from '../../sdk/device-links/device';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import { MemoryKeychain } from '../../test/support/keyring';
import { CredentialStore } from '../credentials/credential-store';
import { installCredentials } from './install-credentials';

const device = new Device();
const credentials = { userId: device.userId, secretKey: device.keys.secretKey };

function newHost(duringBoot = (_: AbortController) => {}) {
  const abort = new AbortController();
  const host = {
    abort,
    store: new CredentialStore(new MemoryKeychain(), {}),
    restarts: 0,
    booted: undefined as CredentialRecord | undefined,
    async boot(record: CredentialRecord) {
      host.booted = record;
      duringBoot(abort);
      return device.getDeviceInfo().contents;
    },
    restart: () => void host.restarts++,
    install: () => installCredentials(host, credentials, abort.signal),
  };
  return host;
}

test('the record that was booted is stored at the commit alone, and a rollback removes it', async () => {
  const host = newHost();
  const install = await host.install();
  assert.equal(await host.store.getUserId(), undefined);
  // The first install still holds the reservation. This second one fails before its own rollback
  // exists, so it neither frees the store nor adds a restart.
  await assert.rejects(host.install(), /already in progress/);
  await install.commit(host.abort.signal);
  assert.equal(await host.store.getDbSecret(), host.booted?.dbSecret);
  assert.equal(host.restarts, 0);
  await install.rollback();
  assert.deepEqual([await host.store.getUserId(), host.restarts], [undefined, 1]);
});

test('a failure frees the store, and restarts only if the runtime was touched', async () => {
  const canceledEarly = newHost();
  canceledEarly.abort.abort();
  // The first host is canceled before isRuntimeTouched is set, so its rollback restarts nothing.
  // The others are canceled or fail once the boot has begun, which costs one restart.
  for (const [host, message, restarts] of [
    [canceledEarly, /was canceled/, 0],
    [newHost((abort) => abort.abort()), /was canceled/, 1],
    [newHost(() => assert.fail('The disk is full')), /The disk is full/, 1],
  ] as const) {
    await assert.rejects(host.install(), message);
    assert.equal(host.restarts, restarts);
    await host.store.reserveCredentialInstall(); // fails while reserved or signed in
  }
});
