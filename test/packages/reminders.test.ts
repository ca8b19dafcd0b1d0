// One person's reminders on two computers: real hosts, one of which was off when a reminder came due.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import type { ContractVersion } from '../../sdk/contracts/types';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import { notificationsContractId, schedulerContractId } from '../../sdk/system/ids';
import { openCommandLine } from '../support/command-line';
import { callOf } from '../support/contracts';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { newUser } from '../support/peers';
import { scratchFolder } from '../support/scratch';
import { type PackageHost, packageHostStarter } from '../support/start-package-host';
import { providedContract, type TestBuild } from '../support/stored-packages';

/**
 * `take` and `plan` are called from outside through the command line, while `remind` is meant for
 * the scheduler, which gets its name from `plan`.
 */
const pills = providedContract('Pills', ['take', 'plan', 'remind']);
const scheduler = { contractId: schedulerContractId, version: 1 };
const notifications = { contractId: notificationsContractId, version: 1 };
/**
 * A job from `plan` is due at the moment it is made, so a running scheduler has no time to wait
 * out. `remind` looks into Doses when it runs, not when it was planned, so its title shows what
 * the device knew by then: with a stored Iron dose it is 'Iron was taken', without one 'Iron is
 * due'.
 */
const build: TestBuild = {
  provides: [pills],
  consumes: [scheduler, notifications],
  tables: [
    {
      name: 'Doses',
      primaryKeyName: 'id',
      fields: [
        { name: 'id', type: 'id' },
        { name: 'pill', type: 'string' },
      ],
    },
  ],
  providerSource: `
    const pills = '${pills.contractId}';
    registerContractTool(pills, 1, 'take', (dose, ctx) => ctx.saveOwnedTableRecord('Doses', dose));
    registerContractTool(pills, 1, 'plan', (payload, ctx) =>
      ctx.callConsumedTool('${schedulerContractId}', 1, 'schedule',
        { at: Date.now(), contractId: pills, version: 1, toolName: 'remind', payload }));
    registerContractTool(pills, 1, 'remind', async ({ pill }, ctx) => {
      const isTaken = (await ctx.listOwnedTableRecords('Doses')).some((dose) => dose.pill === pill);
      const title = pill + (isTaken ? ' was taken' : ' is due');
      await ctx.callConsumedTool('${notificationsContractId}', 1, 'notify', { level: 'loud', title });
    });`,
};

/** A started host, with the ways in which the command-line tool reaches it. */
async function reach(host: PackageHost) {
  const { transport } = await openCommandLine(host.home);
  const run = (contract: ContractVersion, toolName: string, input = {}) => {
    const call = callOf(contract, `tool ${toolName} run`, { args: [input] });
    return transport.emit(CONTRACT_REQUEST_CHANNEL, call);
  };
  return {
    host,
    take: (pill: string) => run(pills, 'take', { pill }),
    remind: (pill: string) => run(pills, 'plan', { pill }),
    // Compares the whole list, so a reminder too many or a doubled one fails as well as a missing
    // one. The rows are sorted first, so `titles` must be given in sorted order.
    untilReminded: (titles: string[]) =>
      eventually(async () => {
        const answer = await run(notifications, 'listNotifications');
        const { notifications: rows } = answer as { notifications: NotificationRow[] };
        assert.deepEqual(rows.map(({ title }) => title).sort(), titles);
      }),
  };
}

/** Keeps waits of some seconds from ending by themselves, however long the other host takes to start. */
function withoutLongWaits(): Record<string, string> {
  const script = join(scratchFolder(), 'without-long-waits.cjs');
  // Takes the real `setTimeout` out first, as the replacement would otherwise call itself. A delay
  // of 5000 ms or more becomes 2147483647 ms, about 24.8 days. That is the longest delay a Node
  // timer takes, and a larger one would fire almost at once. A delay of 4999 ms stays as it is.
  writeFileSync(
    script,
    `const { setTimeout } = globalThis;
     globalThis.setTimeout = (work, delayMs, ...args) =>
       setTimeout(work, delayMs >= 5000 ? 2 ** 31 - 1 : delayMs, ...args);`,
  );
  return { NODE_OPTIONS: `--require=${script}` };
}

test('a missed reminder waits until another device has told what was done there, if one is on', async (t) => {
  const user = newUser();
  // The laptop gets the same port at each start, because the test gives its address to the tablet
  // only once.
  const SOCKET_SERVER_PORT = String(await freePort());
  const [startTabletHost, startLaptopHost] = await Promise.all([
    packageHostStarter(user),
    packageHostStarter(user),
  ]);
  const startTablet = async (settings = {}) => reach(await startTabletHost(settings));
  const startLaptop = async () => reach(await startLaptopHost({ SOCKET_SERVER_PORT }));
  let [tablet, laptop] = await Promise.all([startTablet(), startLaptop()]);
  // Reads both variables when the test ends, so it stops the hosts of the last restart and not the
  // first ones.
  t.after(() => Promise.all([tablet.host.stop(), laptop.host.stop()]));
  await tablet.host.call('install', 'Pills', build);
  await eventually(() => tablet.host.call('connect', `http://127.0.0.1:${SOCKET_SERVER_PORT}`));
  // Fails until the package has come over from the tablet. A dose stored twice by a repeat would
  // do no harm, as `remind` asks only whether there is some dose.
  await eventually(() => laptop.take('Zinc'));

  // Stops the scheduler before planning, or the reminder would be carried out at once instead of
  // being missed. It leaves the tablet off, so the caller has to start it again.
  async function missReminder(pill: string): Promise<void> {
    await tablet.host.call('stopScheduler');
    await tablet.remind(pill);
    await tablet.host.stop();
  }
  await missReminder('Iron');
  // The dose is taken while the tablet is off, and then the laptop goes off too. The tablet thus
  // starts with an overdue reminder and without the row that answers it.
  await laptop.take('Iron');
  await laptop.host.stop();
  tablet = await startTablet(withoutLongWaits());
  await tablet.remind('Zinc');
  await tablet.untilReminded(['Zinc was taken']); // what comes due by now waits for nobody
  // Only now can the tablet learn of the Iron dose. A title of 'Iron is due' would mean that it
  // had not waited for the laptop's rows.
  laptop = await startLaptop();
  await tablet.untilReminded(['Iron was taken', 'Zinc was taken']);

  await missReminder('Salt');
  await laptop.host.stop();
  // Starts with ordinary timers and with the laptop off, so here the wait has to end without an
  // answer. Nobody has stored a Salt dose, hence 'is due'.
  tablet = await startTablet();
  await tablet.untilReminded(['Iron was taken', 'Salt is due', 'Zinc was taken']);
});
