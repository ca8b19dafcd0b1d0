/*
 * Checks what the page may do and what the host keeps from it: the bridge, permissions,
 * navigation, captures, and recovery after a crash. All tests use one host, whose page is driven
 * by scripts through run and by real clicks through call. The host finds a small xdg-open of the
 * test's own first on its PATH, so the links handed to the system can be read from a file in its
 * home.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../support/eventually';
import { HEADLESS } from '../support/headless';
import { scratchFolder } from '../support/scratch';
import { replacingDocument, startHost, untilPageSays } from './start-host';

const programs = scratchFolder();
// Appends its arguments as one line per call, so the file shows how often it was called as well as
// with what. Without the executable mode it could not be run.
writeFileSync(join(programs, 'xdg-open'), '#!/bin/sh\necho "$@" >> "$HOME/opened"', {
  mode: 0o755,
});
const host = await startHost({
  env: {
    PATH: programs + delimiter + process.env.PATH,
    ORVEL_BROWSER_FLAGS: `${HEADLESS.ORVEL_BROWSER_FLAGS} --screen-info={2560x1600 devicePixelRatio=2}`,
  },
});
const run = (script: string) => host.call('run', script);

test('the page has its bridge before its first script, and cannot change it', async () => {
  // Outside strict mode, writing to a read-only property fails without an error, so the proof is
  // that the bridge still answers below.
  await run('desktopAPI = 1; desktopAPI.getClientToken = () => "forged"');
  assert.deepEqual(
    await run('Promise.all([bridgeAtStart, desktopAPI.platform, desktopAPI.getClientToken()])'),
    ['object', process.platform, 'the token'],
  );
  assert.equal(await run('typeof desktopSend'), 'undefined');
});

test('requests carry dates, bytes and absent values, and fail with the message of the host', async () => {
  // The host sends the arguments back. Plain JSON would not do: it turns a date into a string and
  // an undefined entry into null.
  const echo = `desktopAPI.dataExplorer.executeQuery(new Date(5), undefined, new Uint8Array([7]))
    .then(([date, absent, bytes]) => [date.getTime(), typeof absent, bytes[0]])`;
  assert.deepEqual(await run(echo), [5, 'undefined', 7]);
  // The first failure carries the message of a handler that exists, the second says that there is
  // none.
  await assert.rejects(run('desktopAPI.dataExplorer.deleteTable("t")'), /No such table/);
  await assert.rejects(run('desktopAPI.getPort()'), /No handler registered/);
});

test('the page may copy, but cannot read the clipboard, nor use the camera unasked', async () => {
  await host.call('copySecret', 'a secret key');
  assert.match(String(await run('navigator.clipboard.readText().catch(String)')), /denied/);
  // The host still reads the text, so the page was refused and did not merely find an empty
  // clipboard.
  assert.equal(await host.call('readClipboard'), 'a secret key');
  const stateOf = (name: string) =>
    run(`navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`);
  assert.equal(await stateOf('clipboard-read'), 'denied');
  assert.equal(await stateOf('clipboard-write'), 'granted');
  assert.notEqual(await stateOf('camera'), 'granted');
});

test('a frame inside the page is refused the token', async () => {
  // The listener is set before the frame is added, so its answer cannot come too early.
  const answer = await run(`new Promise((resolve) => {
    onmessage = ({ data }) => resolve(data);
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'other.html' }));
  })`);
  assert.equal(answer, 'forbidden');
});

test('the page is never left and no window opens; web links go to the system', async () => {
  // The mark lives as long as the document, so finding it further down proves that no navigation
  // went through.
  await run('window.isSameDocument = true');
  assert.equal(await run('window.open("other.html")'), null);
  for (const address of ['other.html', 'index.html?other', 'http://127.0.0.1:9/']) {
    await run(`location.href = ${JSON.stringify(address)}`);
  }
  // A click made by script must not send a link to the system. The exact comparison of the opened
  // file below would show this address.
  await run(
    `Object.assign(document.createElement('a'), { href: 'https://forged.invalid' }).click()`,
  );
  for (const link of ['Other page', 'New window', 'Empty link', 'Fragment', 'Web link']) {
    await host.call('click', link);
  }
  const opened = () => readFileSync(join(host.home, 'opened'), 'utf8');
  // The program writes on its own time, and the file is missing until its first call; both are
  // covered by trying again.
  await eventually(() => assert.equal(opened(), 'https://orvel.invalid/a%20b\n'));
  await untilPageSays(host, '[window.isSameDocument, location.hash]', [true, '#settings']);
  await host.call('whenLoaded');

  // These ask a browser for another window, which would cover ours until it is closed.
  await host.call('countLaterWindows');
  // Moves the hash away from "#settings", so that a Fragment click which still acted in the page
  // would show.
  await run('location.hash = "here"');
  for (const link of ['Other page', 'Fragment']) {
    await host.call('click', link, 'middle');
    for (const key of ['Ctrl', 'Shift']) await host.call('click', link, 'left', [key]);
  }
  await host.call('dropFile', join(programs, 'xdg-open'), 600, 600); // where nothing takes it
  const field = 'document.querySelector("input").getBoundingClientRect().toJSON()';
  // The position is taken from the page, and 9 pixels further in lies inside the field.
  const { x, y } = Object(await run(field));
  await host.call('dropFile', join(programs, 'xdg-open'), x + 9, y + 9); // which takes only texts
  await host.call('click', 'Web link', 'right');
  await host.call('click', 'Web link', 'middle');
  // Exactly one line has been added: the right click opens nothing and the middle click opens the
  // link once.
  await eventually(() => assert.equal(opened(), 'https://orvel.invalid/a%20b\n'.repeat(2)));
  assert.deepEqual([await host.call('laterWindowCount'), await run('location.hash')], [0, '#here']);

  // The call may fail, as the window it asks for is not wanted. What counts is that one target
  // remains.
  await host.call('openBrowserWindow').catch(() => {});
  await eventually(async () => assert.equal((await host.call('targetUrls')).length, 1));
});

test('a document that cannot be refused gets no token, and the page comes back', async () => {
  // The page makes this document itself, so it shares the page's origin and sessionStorage. Had
  // its script received the token, the page that comes back could read it there.
  await replacingDocument(host, () =>
    run(`location.href = URL.createObjectURL(new Blob([
      '<script>desktopAPI.getClientToken().then((token) => sessionStorage.stolen = token)</script>'
    ], { type: 'text/html' }))`),
  );
  assert.equal(await run('sessionStorage.getItem("stolen")'), null);
  // A length of 1 means that there is no entry through which the user could go back to the other
  // document.
  await untilPageSays(host, 'history.length', 1);
});

test('a capture is in the pixels of the display, and exactly as wide as asked', async () => {
  const whole = await host.call('capture', {});
  assert.deepEqual([whole.width, whole.start], [2560, '8950']);
  // A maxWidth beyond the display's 2560 pixels does not enlarge the picture.
  assert.deepEqual(await host.call('capture', { maxWidth: 4000 }), whole);
  const small = await host.call('capture', { format: 'jpeg', quality: 85, maxWidth: 801.4 });
  assert.deepEqual([small.width, small.start], [801, 'ffd8']);
  // The proportions are kept to within a pixel: a whole of 1600 lines would give 500.6, so 500 or
  // 501 would pass.
  assert.ok(Math.abs(small.height - (whole.height * 801) / 2560) <= 1);
});

test('a page that asks for a Bluetooth device gets the one that is found', async () => {
  await host.call('offerBluetoothDevice', 'Sensor');
  const request = 'navigator.bluetooth.requestDevice({ acceptAllDevices: true })';
  assert.equal(await run(`${request}.then((device) => device.name)`), 'Sensor');
});

test('the page comes back, with bridge and menus, when it or its whole browser dies', async () => {
  // A request that is still open when the page dies has to fail and not hang. The assertion is set
  // up before the crash, so the rejection finds a handler.
  const waiting = assert.rejects(run('new Promise(() => {})'), /stopped|crashed/);
  await replacingDocument(host, () => host.call('crashPage'));
  await waiting;
  assert.match(
    host.output,
    /The UI process stopped: crashed \(exit code \d+\)\n.*Reloading the UI/,
  );

  const browserId = await host.call('processId', 'browser');
  // Killing the browser takes its pages along; the exit code 9 in the log is the number of
  // SIGKILL.
  await replacingDocument(host, () => process.kill(browserId, 'SIGKILL'));
  assert.match(host.output, /The UI process stopped: killed \(exit code 9\)/);
  assert.equal(await run('desktopAPI.getClientToken()'), 'the token');
  await eventually(async () => assert.ok((await host.call('names')).includes('File')));
});

test("the end of another of the browser's processes is logged", async () => {
  process.kill(await host.call('processId', 'network.mojom.NetworkService'), 'SIGKILL');
  await eventually(() =>
    assert.match(host.output, /The Utility \(Network Service\) process stopped/),
  );
});
