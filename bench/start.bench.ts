// From the start of the host's process to a page that can be used, against the same browser with
// the same flags painting an empty window. Both have been run before, so their profiles exist.
import { Browser } from '../server/desktop/browser/browser';
import type { JourneyCommands } from '../test/journey/host';
import { hostEnvironment, windowEnvironment } from '../test/support/application';
import { openCommandLine } from '../test/support/command-line';
import { eventually } from '../test/support/eventually';
import { startKeyring } from '../test/support/keyring';
import { newUser } from '../test/support/peers';
import { startProgram } from '../test/support/program';
import { enterScratchHome, scratchFolder } from '../test/support/scratch';
import { report, takeTurns } from './measure';

const ROUNDS = 3;
const AIM = 2;
const AIM_WITH_TABS = 2.5;
const APPS =
  'search network-viewer data-explorer peer-types variables tools packages identity settings console-logs';

// The page tells the time, so that neither the asking nor the stopping is counted.
const FIRST_PAINT = `new Promise((resolve) => {
  const observer = new PerformanceObserver((paints) =>
    resolve(performance.timeOrigin + paints.getEntries()[0].startTime));
  observer.observe({ type: 'paint', buffered: true });
})`;
/**
 * Gives the page's clock at the first animation frame in which the selector matches. The selector
 * is pasted between single quotes, so it must not contain one itself.
 */
const firstFrameWith = (selector: string) => `new Promise((resolve) => {
  const look = () =>
    document.querySelector('${selector}') ? resolve(Date.now()) : requestAnimationFrame(look);
  requestAnimationFrame(look);
})`;

enterScratchHome();
// The three sources are awaited one after the other, and where two set the same variable the later
// one wins. Programs started below depend on these values.
Object.assign(
  process.env,
  await windowEnvironment(),
  await hostEnvironment(),
  await startKeyring(),
);
/**
 * One home and one profile serve all the launches, so what one launch stores is there for the
 * next.
 */
const [home, bareProfile] = [scratchFolder(), scratchFolder()];
const launch = () =>
  startProgram<JourneyCommands>('test/journey/host.ts', { home, isShippedBuild: true });

// Has to come before signIn, which leaves an account in the same home. The second comparison in
// turn needs the tabs that signIn opens.
await compare('start to the first-run screen', 'main button', AIM);
await signIn();
await compare(
  'start to the rows of the last of ten restored tabs',
  '[role=log] tbody tr',
  AIM_WITH_TABS,
);

async function compare(name: string, selector: string, aim: number): Promise<void> {
  const timing = await takeTurns(() => timeApplication(selector), timeBareBrowser, ROUNDS);
  report({ name, ...timing, aim });
}

/**
 * The start is read from this process's clock and the end from the page's, both in milliseconds
 * since the epoch. Stopping comes after the end was taken and does not count.
 */
async function timeApplication(selector: string): Promise<number> {
  const start = Date.now();
  const app = await launch();
  await app.call('whenLoaded');
  const end = Number(await app.call('run', firstFrameWith(selector)));
  await app.stop();
  return end - start;
}

async function timeBareBrowser(): Promise<number> {
  const start = Date.now();
  const browser = await Browser.start(bareProfile);
  const session = await browser.pipe.attach(browser.windowTargetId);
  // The time origin plus the paint's start time is a wall-clock time, so it can be set against
  // Date.now(). A paint 180 ms after the origin counts as origin + 180, however late the script
  // asks, because the observer also gets buffered entries.
  const end = Number(await eventually(() => session.evaluate(FIRST_PAINT)));
  await browser.close();
  return end - start;
}

async function signIn(): Promise<void> {
  const app = await launch();
  const { userId, keys } = newUser();
  // The command line signs in while the application runs, and finds it through the shared home.
  // The page is reloaded afterwards.
  await (await openCommandLine(home)).identity.signIn({ userId, secretKey: keys.secretKey });
  await app.call('whenLoaded');
  await app.call('run', 'location.reload()');
  await app.call('click', 'Skip for now');
  // Ten paths are opened in order, and console-logs is the last. Its rows are what the second
  // comparison waits for.
  for (const path of APPS.split(' ')) await app.call('run', `OrvelUI.goToTabPath('${path}')`);
  // The writes have to be finished before the application stops, or the next launch could miss
  // some of the tabs.
  await app.call('run', 'OrvelSDK.waitForVariableWrites()');
  await app.stop();
}
