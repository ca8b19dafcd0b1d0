/*
 * Checks that finishing the welcome is enough to get a user registered, whether the service is
 * away, slow or refusing at that moment. Each test sets up registerOnceReached on a fresh device
 * and then compares two records: the device's registration status, empty until it succeeds, and
 * the key that the service's registry holds for the user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registrationStatusOf, welcomeStatusOf } from '../../sdk/data/settings/app-settings';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { Refusal } from '../../sdk/util/errors';
import { startTestService } from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { gate } from '../../test/support/gate';
import { openDevice } from '../../test/support/network';
import { installEncryptData } from '../store/secrets';
import { register, registerOnceReached } from './registration';

for (const isWithinReach of [false, true]) {
  const place = isWithinReach ? 'beside' : 'without';
  test(`whoever finished the welcome ${place} the service is registered without asking`, async (t) => {
    captureConsole(t);
    const service = await startTestService(t);
    const { userId, keys, userContext, connectionManager } = await openDevice(t, 'Ann');
    const { cloudServer } = connectionManager;
    installEncryptData(() => keys.secretKey);
    registerOnceReached(userContext, cloudServer);
    cloudServer.start(service.url);
    await cloudServer.reach();
    // Yields a getter, not a value, so later calls see the status change.
    const registeredAt = await registrationStatusOf(userContext).loadingPromise;
    // Reaching the service is not enough: nothing is registered before the welcome is finished.
    assert.deepEqual([service.registry.keyOf(userId), registeredAt()], [undefined, '']);

    // Drops the connection just before the welcome ends, so registration has to wait until the
    // service is reached again.
    if (!isWithinReach) cloudServer.current?.dispose();
    await updateVariable(welcomeStatusOf(userContext), () => true);
    await eventually(() => assert.notEqual(registeredAt(), ''));
    assert.equal(service.registry.keyOf(userId), keys.publicKey);
  });
}

test('an answer that comes too late for the person who waits still registers them', async (t) => {
  captureConsole(t);
  const service = await startTestService(t);
  const { userId, keys, userContext, connectionManager } = await openDevice(t, 'Ann');
  const { cloudServer } = connectionManager;
  installEncryptData(() => keys.secretKey);
  const { letters } = service;
  // Bound before the mock replaces it, so that the held call can still go on to the real method.
  const forward = letters.forward.bind(letters);
  const answer = gate();
  t.mock.method(letters, 'forward', async (...mail: Parameters<typeof forward>) => {
    await answer.opened;
    return forward(...mail);
  });
  await updateVariable(welcomeStatusOf(userContext), () => true);
  registerOnceReached(userContext, cloudServer);
  cloudServer.start(service.url);

  // The caller stops waiting while the service still holds the request. That request is not
  // withdrawn, and once the gate opens its answer counts.
  await assert.rejects(register(userContext, cloudServer), /did not answer/);
  const registeredAt = await registrationStatusOf(userContext).loadingPromise;
  assert.equal(registeredAt(), '');
  answer.open();
  await eventually(() => assert.notEqual(registeredAt(), ''));
  assert.equal(service.registry.keyOf(userId), keys.publicKey);
});

test('whoever the service refuses for now is registered by a later try over the same connection', async (t) => {
  const readConsole = captureConsole(t);
  const service = await startTestService(t);
  const { userId, keys, userContext, connectionManager } = await openDevice(t, 'Ann');
  const { cloudServer } = connectionManager;
  installEncryptData(() => keys.secretKey);
  // Refuses the first attempt only; later ones reach the real registry.
  t.mock.method(
    service.registry,
    'register',
    () => {
      throw new Refusal('Too many requests; try again later');
    },
    { times: 1 },
  );
  await updateVariable(welcomeStatusOf(userContext), () => true);
  registerOnceReached(userContext, cloudServer);
  cloudServer.start(service.url);
  const connection = await cloudServer.reach();

  await eventually(() => assert.equal(service.registry.keyOf(userId), keys.publicKey));
  assert.match(readConsole(), /Could not register .*: Too many requests/);
  // Still the same connection, so the second try did not depend on a reconnect.
  assert.equal(cloudServer.current, connection);
});
