// The window while its link to the host comes and goes.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { WebSocketRoute } from 'playwright-core';
import { newid } from '../../sdk/util/ids';
import type { DataScreenCommands } from '../data-screens/host';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import type { TestBuild } from '../support/stored-packages';

/**
 * The tests run in order on this one app. The later ones need the open 'early' screen, the group
 * and the value 'new' that the first one leaves behind.
 */
const app = await startApp<DataScreenCommands>({ entry: 'test/data-screens/host.ts' });
after(() => app.stop());

/** A package whose one screen, at its name, is a field to type in. */
function fieldPackage(name: string): TestBuild {
  // The route and the view find each other by orvelUIId, so both bundles must be written with the
  // same one.
  const [packageId, orvelUIId] = [newid(), newid()];
  const route = { packageId, orvelUIId, uiCategory: 'screen', path: name };
  return {
    packageId,
    appNavs: [{ name, navigationPath: name, iconClassName: 'bi-pen' }],
    routesBundle: `exportRoutes({ routes: [${JSON.stringify(route)}] })`,
    uiBundle: `exportUIs({ uis: [{ orvelUIId: '${orvelUIId}', propsSchema: zod.z.object({}),
      content: () => React.createElement('input', { 'aria-label': '${name}' }) }] })`,
  };
}

const setting = (value: string) => ({
  persistentVarId: '',
  name: 'shared',
  scope: 'user' as const,
  value: { value },
});

test('what changed during an outage shows when the link is back, and typed text stays', async (context) => {
  await app.host.call('storePackage', fieldPackage('early'), { name: 'early' });
  await app.host.call('saveVariable', setting('old'));
  const link = await app.takeLink();
  // Restores the link even if the test fails while it is cut, or the tests after it would have
  // none.
  context.after(link.restore);
  // `void` keeps evaluate from trying to hand the variable back to the test. It stays on `window`
  // for the checks below.
  await app.page.evaluate(`void (window.shared = OrvelSDK.userVar('shared'))`);
  await app.until('shared()', 'old');
  await app.goTo('early');
  await app.field('early').fill('typed');

  await link.cut();
  // These changes go straight to the host, so they happen while the window cannot hear of them.
  await app.host.call('createGroup', 'Engine Room');
  await app.host.call('storePackage', fieldPackage('late'), { name: 'late' });
  await app.host.call('saveVariable', setting('new'));
  // This read starts without a link. `void` keeps evaluate from waiting for it, and the stored
  // promise is awaited once the link is back.
  await app.page.evaluate(`void (window.read = OrvelSDK.Groups().list())`);
  link.restore();
  await app.until('shared()', 'new');
  await app.page.evaluate('read');
  await app.button(/^Current group/).click();
  await app.button('Engine Room').waitFor();
  await app.page.keyboard.press('Escape');
  await app.until(`getOrvelUIRoutes().some(({ path }) => path === 'late')`, true);
  // The text was never saved, so it is still there only if the screen was not built anew.
  assert.equal(await app.field('early').inputValue(), 'typed');
});

/** Messages that the window may still send before its link is cut. */
let messagesLeft = 0;

test('a start whose link is cut at any moment still ends in the shell that was left', async () => {
  // The route applies to sockets opened after this call, hence the reload in each round. A handler
  // for the page's messages stops their automatic forwarding, so they are sent on by hand. What
  // the server sends still passes by itself.
  await app.page.routeWebSocket(/127\.0\.0\.1/, (socket) => {
    const server = socket.connectToServer();
    const ends: WebSocketRoute[] = [socket, server];
    socket.onMessage((message) => {
      server.send(message);
      // The link is cut only when the count reaches exactly 0. With 2, the first message leaves 1,
      // and the second is passed on and then ends both sides. Later messages count below zero, so
      // the next link is left alone.
      if (--messagesLeft === 0) for (const end of ends) void end.close();
    });
  });
  for (const count of [2, 3, 4, 5, 6, 8, 16, 32, 64]) {
    messagesLeft = count;
    await app.reload();
    await app.field('early').waitFor();
    // A count above zero would mean that the start needed fewer messages and no cut was tested.
    assert.ok(messagesLeft <= 0, `${count} messages were never sent`);
    assert.equal(await app.page.getByRole('dialog').count(), 0);
  }
});

test('a setting or a group that is chosen as the link goes is stored all the same', async () => {
  // The reloads above have cleared `window`, so the variable is fetched again.
  await app.page.evaluate(`void (window.shared = OrvelSDK.userVar('shared'))`);
  await app.until('shared()', 'new');
  // The next message still reaches the server, and the link ends right after it, before the window
  // can count on an answer.
  messagesLeft = 1;
  await app.page.evaluate(`void shared('mine')`);
  // Asks the host and not the window, which could show the value without its having been stored.
  await eventually(async () =>
    assert.equal((await app.host.call('variable', 'shared'))?.value.value, 'mine'),
  );
  await app.page.evaluate('OrvelSDK.waitForVariableWrites()');
  await app.until('shared()', 'mine');

  await app.button(/^Current group/).click();
  messagesLeft = 1;
  await app.reloadBy(() => app.button('Engine Room').click());
  await app.button('Current group: Engine Room').waitFor();
});
