/*
 * Drives the exit path through a fake desktop and checks how quits, signals and an exit handler
 * lead to an ending. In setUp, mock timers let the shutdown limits pass by a tick, and a gate in
 * place of disposeIsolatedRuntimes lets each test decide when the runtimes stop, if ever. The
 * endings of the fake app show what got through, and in which order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import inspector from 'node:inspector';
import { type TestContext, test } from 'node:test';
import { schedulerOf } from '../../orvel-device/scheduler/scheduler';
import { nextTurn } from '../../sdk/util/timers';
import { installFakeDesktop } from '../../test/support/fake-desktop';
import { gate } from '../../test/support/gate';
import { testUserContext } from '../../test/support/user-context';
import { createExitPath } from './exit-path';

/**
 * stopRuntimes finds this context through peekUserContext. Without one it would return at once,
 * and no runtime would be asked to stop.
 */
const userContext = await testUserContext({ isSingleton: true });

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Each setUp adds its own signal listeners to the process. One left over from an earlier test
  // would answer the SIGTERM that is emitted further down.
  t.after(() => void process.removeAllListeners('SIGTERM'));
  const { app } = installFakeDesktop();
  const exitPath = createExitPath();
  exitPath.installAppShutdownHandlers();
  const { opened: stopped, open: letRuntimesStop } = gate();
  const stops = t.mock.method(userContext, 'disposeIsolatedRuntimes', () => stopped).mock;
  const errors = t.mock.method(console, 'error', () => {}).mock;
  return { app, ...exitPath, letRuntimesStop, stops, errors };
}

test('no signal opens a debugging port', async (t) => {
  setUp(t);
  // Signal listeners do not keep Node's event loop alive, so a real interval does it during the
  // wait. Only setTimeout is mocked.
  const keepRunning = setInterval(() => {}, 1000);
  t.after(() => {
    clearInterval(keepRunning);
    process.removeAllListeners('SIGUSR1');
  });
  // Sent second, SIGUSR2 serves as the marker that SIGUSR1 has had its turn.
  const laterSignal = once(process, 'SIGUSR2');
  process.kill(process.pid, 'SIGUSR1');
  process.kill(process.pid, 'SIGUSR2');
  await laterSignal;
  assert.equal(inspector.url(), undefined);
});

test('many requests make one exit, which relaunches only after the runtimes have stopped', async (t) => {
  const { app, quitApp, letRuntimesStop, stops } = setUp(t);
  t.mock.method(console, 'log', () => {});
  app.quit();
  // The exit has already begun, yet this still counts: the relaunch flag is read after the
  // shutdown, and the plain quitApp below cannot take it back.
  quitApp({ relaunch: true });
  quitApp();
  process.emit('SIGTERM');
  await nextTurn();
  assert.deepEqual(app.endings, []);
  letRuntimesStop();
  await nextTurn();
  assert.deepEqual(app.endings, ['relaunch', 'quit']);
  assert.equal(stops.callCount(), 1);
});

test('runtimes that never stop are given up on after ten seconds', async (t) => {
  const { app, errors } = setUp(t);
  app.quit();
  await nextTurn();
  t.mock.timers.tick(9999);
  await nextTurn();
  assert.deepEqual(app.endings, []);
  t.mock.timers.tick(1);
  await nextTurn();
  assert.deepEqual(app.endings, ['quit']);
  assert.match(String(errors.calls.at(-1)?.arguments), /Failed to stop all.*Timed out while/);
});

test('the runtimes stop after the scheduler, which gets five seconds', async (t) => {
  const { app, errors, stops, letRuntimesStop } = setUp(t);
  t.mock.method(schedulerOf(userContext), 'dispose', () => gate().opened);
  letRuntimesStop();
  app.quit();
  // No turn is needed before this tick, since quitting reaches the scheduler's timeout without an
  // await on the way.
  t.mock.timers.tick(4999);
  await nextTurn();
  assert.equal(stops.callCount(), 0);
  t.mock.timers.tick(1);
  await nextTurn();
  assert.deepEqual([stops.callCount(), app.endings], [1, ['quit']]);
  assert.match(String(errors.calls.at(-1)?.arguments), /Failed to stop scheduler.*Timed out while/);
});

test('an exit handler owns the exit, and its quit passes once it has shut down', async (t) => {
  const { app, quitApp, setAppExitHandler, shutdownForRestart, letRuntimesStop } = setUp(t);
  const handler = t.mock.fn(async (_exit: { relaunch: boolean }) => shutdownForRestart());
  setAppExitHandler(handler);
  quitApp({ relaunch: true });
  letRuntimesStop();
  await nextTurn();
  assert.deepEqual(handler.mock.calls[0]?.arguments, [{ relaunch: true }]);
  // The shutdown is complete, but ending the app is left to the handler.
  assert.deepEqual(app.endings, []);
  app.quit();
  assert.deepEqual(app.endings, ['quit']);
});

test('a failing exit handler is replaced by the ordinary exit', async (t) => {
  const { app, quitApp, setAppExitHandler, letRuntimesStop } = setUp(t);
  setAppExitHandler(() => Promise.reject(new Error('No installer')));
  quitApp({ relaunch: true });
  letRuntimesStop();
  await nextTurn();
  assert.deepEqual(app.endings, ['relaunch', 'quit']);
});
