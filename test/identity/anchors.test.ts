/*
 * Replaces a service by one that has no records of the account and checks that the account can
 * still be recovered there. The device registers again at the new service and shows a notice until
 * its email is bound once more; then a fresh host, with the device killed, recovers the key. The
 * same steps run for a new address and for an emptied store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serviceEnvironment, startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { newUser } from '../support/peers';
import { Host, startWorld } from './world';

for (const [change, newSettings] of [
  ['moved to another address', ['ORVEL_SERVICES_URL', 'ORVEL_SERVICES_PORT']],
  ['lost its records', ['ORVEL_SERVICES_DIR']],
] as const)
  test(`a service that has ${change} recovers the account once the email is bound again`, async (t) => {
    const world = await startWorld(t);
    const ada = newUser();
    const { userId } = ada;
    const device = await Host.start(t, world.env, ada);
    await world.bindEmail(device.identity, userId);
    await world.service.dispose();
    // Just the listed settings come from this second environment. A moved service thus keeps its
    // directory, and one that lost its records keeps its address.
    const other = await serviceEnvironment();
    const { url: ORVEL_SERVICES_URL } = await startTestService(t, {
      ...world.service.environment,
      ...Object.fromEntries(newSettings.map((name) => [name, other[name]])),
    });
    device.setEnvironment({ ORVEL_SERVICES_URL });
    await device.restart();
    await eventually(() => device.identity.registerWithOrvelServices());

    assert.deepEqual(await device.identity.getRecoveryEmail(), {});
    const fresh = await Host.start(t, { ...world.env, ORVEL_SERVICES_URL });
    const hasNotice = async () => {
      const { notifications } = await device.notifications.listNotifications({ activeOnly: true });
      return notifications.some(({ title }) => title.startsWith('Your recovery email'));
    };
    const before = world.service.url;
    // Holds only for the moved service: until the email is bound again, both recovery and rotation
    // must be refused with the address on record.
    if (before !== ORVEL_SERVICES_URL) {
      await assert.rejects(fresh.identity.recoverKey({ userId }), RegExp(`On record: ${before}`));
      await assert.rejects(device.identity.rotateKey(), RegExp(`on record .* ${before}`));
    }
    await eventually(async () => assert.ok(await hasNotice()));
    await world.bindEmail(device.identity, userId);
    assert.deepEqual(await device.identity.getRecoveryEmail(), { email: world.emailOf(userId) });
    await device.restart(); // or an hour later
    await eventually(async () => assert.equal(await hasNotice(), false));
    // The device is down from here, so the recovery has no help from it.
    await device.program.stop('SIGKILL');
    await world.openSession(fresh.identity, userId);
    assert.equal((await fresh.identity.recoverKey({ userId })).committed, true);
  });
