// Opening a long list of an app that was made from the template, against a short one.
import type { PackageResult } from '../sdk/contracts/system/packages-shape';
import type { JourneyCommands } from '../test/packages/journey-host';
import { startApp } from '../test/support/app';
import { authorEnvironment } from '../test/support/author-host';
import { startNpmRegistry } from '../test/support/npm-registry';
import { OrvelCli } from '../test/support/orvel-cli';
import { report, takeTurns } from './measure';

const FEW = 500;
/**
 * A hundred times the short list, while the aim below allows only twice its time: opening should
 * hardly depend on the length.
 */
const MANY = 50_000;

const registry = await startNpmRegistry();
const { ORVEL_RESOURCES_DIR = '' } = await authorEnvironment();
const app = await startApp<JourneyCommands>({
  entry: 'test/packages/journey-host.ts',
  env: { ...registry.environment, ORVEL_RESOURCES_DIR, SHELL: '/bin/sh' },
});
try {
  const orvel = new OrvelCli(app.host.home);
  const listOf = async (size: number) => {
    const [created] = await orvel.json<PackageResult>('packages', 'create', `List of ${size}`);
    const { packageId = '' } = created ?? {};
    // The list is made and filled once, before any timing. Only the function returned below runs
    // in each round.
    await app.host.call('fillList', packageId, size);
    // Goes to another page first and waits until it shows, so that every opening starts from the
    // same place. Neither step is in the answered time.
    return async () => {
      await app.goTo('identity/activity');
      await app.see('No invites need attention.');
      return timeOpening(packageId);
    };
  };
  const [openLong, openShort] = [await listOf(MANY), await listOf(FEW)];
  // Both packages exist by now, so the page that is timed has loaded with the two of them in
  // place.
  await app.reload();
  const timing = await takeTurns(openLong, openShort, 9);
  report({ name: `opening the template's list: ${MANY} rows against ${FEW}`, ...timing, aim: 2 });
} finally {
  await app.stop();
  registry.close();
}

/** From the change of route to the frame that shows the first item and the count of the open ones. */
function timeOpening(packageId: string): Promise<number> {
  // Runs inside the page and looks once per frame. An item counts only if it is really visible,
  // and the text with the count must be there too, so a half-drawn list does not stop the clock.
  // The last timeout lets the frame be painted first.
  return app.page.evaluate(`(async () => {
    const start = performance.now();
    OrvelUI.mainContentPath('package-nav/${packageId}/app');
    const isShown = () => [...document.querySelectorAll('li.list-group-item')].some((item) =>
      item.checkVisibility() && /Item/.test(item.innerText)) && / to go/.test(document.body.innerText);
    do await new Promise(requestAnimationFrame);
    while (!isShown());
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  })()`);
}
