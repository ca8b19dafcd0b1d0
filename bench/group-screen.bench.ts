// Opening a large group's page in the real window, against a small one's.
import type { GroupsHost } from '../test/groups/host';
import { startApp } from '../test/support/app';
import { report, takeTurns } from './measure';

const FEW = 10;
const MANY = 1000;
const ROUNDS = 9;

const app = await startApp<GroupsHost>({ entry: 'test/groups/host.ts' });
try {
  // Counts the frames the page sends that mention a table call. It is shared by both groups, which
  // works because openings never overlap.
  let callCount = 0;
  const callCountsBySize = new Map<number, number>();
  app.page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      if (payload.includes('tableMethodCall')) callCount++;
    }),
  );

  const groupOf = async (size: number) => {
    const groupId = await app.host.call('createGroup', `${size} members`);
    const names = Array.from({ length: size - 1 }, (_, index) => `Member ${index}`);
    await app.host.call('addMembers', groupId, names);
    // Leaves for another page first, outside the clock, so that each opening is a real change of
    // route and no member of the last group is still on screen. The count is set to zero only
    // then, and the map keeps that of the latest round.
    return async () => {
      await app.goTo('identity/activity');
      await app.see('No invites need attention.');
      callCount = 0;
      const ms = await timeOpening(groupId);
      callCountsBySize.set(size, callCount);
      return ms;
    };
  };
  const [openLarge, openSmall] = [await groupOf(MANY), await groupOf(FEW)];
  // Playwright tells of a websocket when it is opened, so the page has to load again for the
  // listener above to see its frames.
  await app.reload();
  const timing = await takeTurns(openLarge, openSmall, ROUNDS);
  report({ name: `opening a group: ${MANY} members against ${FEW}`, ...timing, aim: 5 });
  const [manyCalls, fewCalls] = [MANY, FEW].map((size) => callCountsBySize.get(size));
  process.stdout.write(`  table calls to the host: ${manyCalls} against ${fewCalls}\n`);
} finally {
  await app.stop();
}

/** From the change of route to the frame that shows the first member. */
function timeOpening(groupId: string): Promise<number> {
  // Runs in the page, so the test's own round trips are not counted. Frame callbacks run before
  // the browser paints; the timeout at the end lets that paint happen before the clock is read.
  return app.page.evaluate(`(async () => {
    const start = performance.now();
    OrvelUI.mainContentPath('identity/groups/${groupId}');
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('fieldset.list-group-item'));
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  })()`);
}
