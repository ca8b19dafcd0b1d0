// Who may update a real host: the user's other device, but neither a fellow member nor a package.
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { AppRestartResult, AppUpdateStatus } from '../../sdk/contracts/system/app-updates';
import { appUpdatesContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openCommandLine } from '../support/command-line';
import { callOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import { newUser } from '../support/peers';
import { scratchFolder } from '../support/scratch';
import { packageHostStarter } from '../support/start-package-host';
import { providedContract } from '../support/stored-packages';

// An AppImage needs no password to install, so another device may restart it.
const appImage = join(scratchFolder(), 'Orvel.AppImage');
// A script takes the place of the image. When it is started it creates a file with its own path
// and .started at the end, which the last test looks for. The mode makes it executable.
writeFileSync(appImage, '#!/bin/sh\ntouch "$0.started"\n', { mode: 0o755 });
const user = newUser();
const hosts = await Promise.all([
  startCliHost({ user }),
  startCliHost({ user, env: { APPIMAGE: appImage } }),
  startCliHost(),
]);
// The hosts are shared by the tests of this file, so they are stopped after the last one and not
// by a single test.
after(() => Promise.all(hosts.map(({ program }) => program.stop())));
const [desk, laptop, bob] = hosts;
const deviceId = await connectHosts(desk, laptop);

test('a fellow member learns nothing of updates, and restarts nothing', async () => {
  const { groupId } = await laptop.orvel.tool<{ groupId: string }>('create-group', { name: 'A' });
  // Bob is made an Admin and connected, so neither a low role nor a missing link can be what gets
  // him refused.
  await admitHost(laptop, groupId, bob, GroupMemberRole.Admin);
  await connectHosts(bob, laptop);
  for (const tool of ['getDeviceUpdateStatus', 'installUpdateAndRestartOnDevice'])
    await assert.rejects(bob.orvel.tool(tool, { deviceId }), /Permission denied/);
});

test('a package may read the status, and no more', async (t) => {
  const host = await (await packageHostStarter())();
  t.after(() => host.stop());
  const contract = providedContract('Meddler', ['pass']);
  // The package declares the update contract among those it consumes, and its tool passes on
  // whatever call it is given. A refusal is then due to the caller being a package, not to a
  // missing declaration.
  await host.call('install', 'Meddler', {
    provides: [contract],
    consumes: [{ contractId: appUpdatesContractId, version: 1 }],
    providerSource: `registerContractTool('${contract.contractId}', 1, 'pass', ({ tool, input }, ctx) =>
      ctx.callConsumedTool('${appUpdatesContractId}', 1, tool, input));`,
  });
  const { transport } = await openCommandLine(host.home);
  const pass = (tool: string, input = {}) =>
    transport.emit(
      CONTRACT_REQUEST_CHANNEL,
      callOf(contract, 'tool pass run', { args: [{ tool, input }] }),
    );
  assert.equal(((await pass('getUpdateStatus')) as AppUpdateStatus).state, 'idle');
  for (const tool of ['checkForUpdates', 'installUpdateAndRestart'])
    await assert.rejects(pass(tool), /packages cannot call/);
  // The device id is a real one, so these calls aren't refused for want of a target.
  for (const tool of ['getDeviceUpdateStatus', 'installUpdateAndRestartOnDevice'])
    await assert.rejects(pass(tool, { deviceId }), /packages cannot call/);
});

// This has to stay the last test that needs the laptop, because the restart ends its process.
test("the user's other device is asked and restarted, but passes no call on", async () => {
  const ask = (id: string, ...options: string[]) =>
    desk.orvel.tool<AppUpdateStatus>('getDeviceUpdateStatus', { deviceId: id }, ...options);
  await eventually(async () => {
    const { remoteRestartAllowed, installNeedsElevation } = await ask(deviceId);
    assert.deepEqual([remoteRestartAllowed, installNeedsElevation], [true, undefined]);
  });
  await assert.rejects(ask(newid()), /is not reachable/);
  // Sent by way of the laptop but meant for a third device. The laptop must refuse to relay it,
  // which is a different answer from the one for an id that can't be reached.
  await assert.rejects(ask(newid(), '--device', deviceId), /is not passed on/);

  const restart = await desk.orvel.tool<AppRestartResult>('installUpdateAndRestartOnDevice', {
    deviceId,
  });
  // The laptop must report the restart to the caller and then exit in an orderly way, with code 0.
  assert.deepEqual([restart.action, await laptop.program.exited], ['restarting', 0]);
  // The exit alone doesn't show that anything was started again; the file left by the script does.
  // It may appear a little after the exit, so it is waited for.
  await eventually(() => assert.ok(existsSync(`${appImage}.started`)));
});
