/*
 * Runs the application against a cloud service that the test starts and stops, and reads the
 * troubleshooter's report in three situations. The service first has a wrong TURN secret, is then
 * replaced by one with the right settings, and finally goes away, while the sidecar is missing
 * throughout. After each change the report is made again until its troubles are the expected ones,
 * in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startApp } from '../support/app';
import { serviceEnvironment, startTestService } from '../support/cloud-service';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import { scratchFolder } from '../support/scratch';
import { startTurnServer } from '../support/turn-server';
import { rerunAndCopy, troublesOf } from './screen';

/** What a device warns of that has never met another. */
const ALONE = /Known devices|Group membership|Active connections/;

test('the troubleshooter names a missing sidecar, a wrong TURN secret and a service that is down', async (t) => {
  const settings = { ...(await serviceEnvironment()), ...(await startTurnServer(t)).environment };
  // The secret comes after the spread settings, so it replaces the right one that they may hold.
  const misled = await startTestService(t, {
    ...settings,
    TURN_SECRET: 'not the one that the server knows',
  });
  const app = await startApp({
    env: { ORVEL_SERVICES_URL: misled.url, ORVEL_RESOURCES_DIR: scratchFolder() },
  });
  t.after(() => app.stop());

  /** The host takes a moment to notice that the service has come or gone. */
  function untilTroubles(...expected: string[]): Promise<string> {
    // A copied report does not change, so each try runs the troubleshooter again. The full report
    // serves as the message of a failed comparison.
    return eventually(async () => {
      const report = await rerunAndCopy(app.page);
      assert.deepEqual(
        troublesOf(report).filter((trouble) => !ALONE.test(trouble)),
        expected,
        report,
      );
      return report;
    });
  }

  await app.goTo('network-viewer');
  await app.button('Troubleshoot').click();
  await untilTroubles('WARN WebRTC sidecar (Go/Pion)', 'WARN TURN relay reachability');
  await app.see('The sidecar may have failed to start.');
  const advice = app.page.getByText('Verify that TURN_SECRET on orvel-services matches');
  await advice.waitFor();
  await app.button(/rejected the credentials \(401\)/).click();
  await advice.waitFor({ state: 'detached' });

  await misled.dispose();
  // The application was only given the first service's address, so the second has to answer at the
  // same one.
  const mended = await startTestService(t, settings);
  assert.match(
    await untilTroubles('WARN WebRTC sidecar (Go/Pion)'),
    /PASS +TURN relay reachability/,
  );

  await mended.dispose();
  const report = await untilTroubles(
    'FAIL Internet connectivity',
    'FAIL Cloud relay connection',
    'WARN WebRTC sidecar (Go/Pion)',
  );
  assert.match(report, /HTTPS request failed: .*ECONNREFUSED/);
  // The two issues are the FAIL lines. The number of warnings is left open, as it also counts
  // those that ALONE filters out.
  await app.see(/^2 issues found, \d warnings\.$/);
  await reviewScreen(app.page, 'troubleshooter-failing');
});
