/*
 * Compares how long the People page takes to open with 2,000 people and with 10, and how many
 * table calls it sends to the host. One app serves both measurements: people are added through its
 * host, then the page is opened nine times and the medians are kept. A listener on the page's
 * websocket raises a shared counter, which is set to zero before each opening.
 */
import type { InvitesHost } from '../test/invites/host';
import { type App, startApp } from '../test/support/app';
import { median, report } from './measure';

const FEW = 10;
const MANY = 2000;
const ROUNDS = 9;

const app = await startApp<InvitesHost>({ entry: 'test/invites/host.ts' });
try {
  let callCount = 0;
  app.page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      if (payload.includes('tableMethodCall')) callCount++;
    }),
  );
  // The listener hears of sockets opened after it was added, so the page has to load again and
  // connect anew.
  await app.reload();
  const groupId = await app.host.call('createGroup', 'Everybody');

  /** Half of them are contacts, and half known through the group. */
  const measureAfterAdding = async (count: number) => {
    // The count in the name keeps the two batches apart. It must be even, as half goes to each
    // addPeople call.
    const names = Array.from({ length: count / 2 }, (_, index) => `Person ${count} ${index}`);
    await app.goTo('identity/activity');
    await app.host.call('addPeople', names);
    await app.host.call('addPeople', names, groupId);
    const times: number[] = [];
    const calls: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Leaving People first takes its list off the screen; otherwise timeOpening could find a row
      // of the round before.
      await app.goTo('identity/activity');
      await app.see('No invites need attention.');
      callCount = 0;
      times.push(await timeOpening(app));
      calls.push(callCount);
    }
    return { ms: median(times), calls: median(calls) };
  };
  const few = await measureAfterAdding(FEW);
  // People of the first batch stay, so 1,990 more make 2,000.
  const many = await measureAfterAdding(MANY - FEW);
  const name = `opening People: ${MANY} people against ${FEW}`;
  report({ name, oursMs: many.ms, bareMs: few.ms, aim: 5 });
  process.stdout.write(`  table calls to the host: ${many.calls} against ${few.calls}\n`);
} finally {
  await app.stop();
}

/** From the change of route to the frame that shows the first person. */
function timeOpening({ page }: App<InvitesHost>): Promise<number> {
  // Runs inside the page, so calls between the processes are not timed. The list is looked for
  // once a frame, and the timeout after it lets that frame be painted before the clock is read.
  return page.evaluate(`(async () => {
    const start = performance.now();
    OrvelUI.mainContentPath('identity/people');
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('a.list-group-item'));
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  })()`);
}
