import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registrationStatusOf, welcomeStatusOf } from '../../sdk/data/settings/app-settings';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { startTestService } from '../../test/support/cloud-service';
import { captureConsole } from '../../test/support/console';
import { eventually } from '../../test/support/eventually';
import { openDevice } from '../../test/support/network';
import { installEncryptData } from '../store/secrets';
import { registerOnceReached } from './registration';

test('whoever finished the welcome without a network is registered once the service is reached', async (t) => {
  captureConsole(t);
  const service = await startTestService(t);
  const { userId, keys, userContext, connectionManager } = await openDevice(t, 'Ann');
  const { cloudServer } = connectionManager;
  installEncryptData(() => keys.secretKey);
  registerOnceReached(userContext, cloudServer);
  cloudServer.start(service.url);
  await cloudServer.reach();
  const registeredAt = await registrationStatusOf(userContext).loadingPromise;
  assert.deepEqual([service.accounts.keyOf(userId), registeredAt()], [undefined, '']);

  await updateVariable(welcomeStatusOf(userContext), () => true);
  cloudServer.current?.dispose();
  await eventually(() => assert.notEqual(registeredAt(), ''));
  assert.equal(service.accounts.keyOf(userId), keys.publicKey);
});
