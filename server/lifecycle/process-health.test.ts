/*
 * Checks the watchers for crashed pages, hung pages and a sleeping machine against clocks that the
 * tests move. Events are emitted by hand, and the outcome is read from a load count or from the
 * list of changes heard.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextTurn } from '../../sdk/util/timers';
import { FakeWindow } from '../../test/support/fake-desktop';
import { Session } from '../desktop/browser/devtools-pipe';
import { StandingPage } from '../desktop/browser/hidden-page';
import { watchPower } from '../desktop/system/power';
import { watchForHangs } from '../desktop/window/hang-watch';
import { watchWindow } from './process-health';

test('a crashing page is reloaded three times in any ten minutes, a clean exit never', (t) => {
  t.mock.method(console, 'log', () => {});
  t.mock.method(console, 'error', () => {});
  const window = new FakeWindow();
  let minute = 0;
  watchWindow(
    window,
    () => window.load(),
    () => minute * 60_000,
  );
  // In minute 9 the reloads of minutes 0, 5 and 6 use up the limit. By minute 11 the first has
  // expired, and the refused crash of minute 9 was not counted, so a fourth load follows. In
  // minute 12 those of 5, 6 and 11 fill it again.
  const ends: [minute: number, reason: string, loads: number][] = [
    [0, 'clean-exit', 0],
    [0, 'crashed', 1],
    [5, 'killed', 2],
    [6, 'crashed', 3],
    [9, 'crashed', 3],
    [11, 'crashed', 4],
    [12, 'crashed', 4],
  ];
  for (const [at, reason, loads] of ends) {
    minute = at;
    window.emit('pageGone', { reason, exitCode: 1 });
    assert.equal(window.loadCount, loads, `${reason} in minute ${at}`);
  }
});

test('a silent page counts as hung, unless it is waiting for the user', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let answer = () => {};
  const session = new Session(() => new Promise<never>(() => {}));
  // Keeps the latest request open until answer is called, which is how the page is made silent.
  t.mock.method(session, 'send', () => new Promise((resolve) => (answer = () => resolve({}))));
  const changes: string[] = [];
  watchForHangs({ session, state: 'loaded' }, (change) => changes.push(change));

  const dialog = { frameId: '', url: '', message: '', hasBrowserHandler: true };
  session.emit('Page.javascriptDialogOpening', { ...dialog, type: 'alert' });
  t.mock.timers.tick(60_000);
  assert.deepEqual(changes, []);
  session.emit('Page.javascriptDialogClosed', { frameId: '', result: true, userInput: '' });
  t.mock.timers.tick(60_000);
  answer();
  await nextTurn();
  assert.deepEqual(changes, ['unresponsive', 'responsive']);
});

test('a gap in time is told as a sleep and a wake', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  t.mock.method(Date, 'now', () => now);
  const heard: string[] = [];
  watchPower(new StandingPage(() => undefined))
    .on('suspend', () => heard.push('suspend'))
    .on('resume', () => heard.push('resume'));
  // The loop assigns now before each tick. The step of 13 seconds to 18,000 passes unnoticed,
  // while the 582 seconds to 600,000 give the one pair.
  for (now of [5000, 18_000, 600_000, 605_000]) t.mock.timers.tick(5000);
  assert.deepEqual(heard, ['suspend', 'resume']);
});
