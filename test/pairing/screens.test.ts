// Ada at her windows, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { paintThemeScript } from '../journey/screenshots';
import { type App, type AppOptions, startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { FakeCamera } from '../support/fake-camera';
import { freePort } from '../support/free-port';
import { acceptMessageBoxes } from '../support/message-boxes';
import { type ReviewOptions, reviewScreen } from '../support/page-checks';
import { sidecarEnvironment } from '../support/sidecar';
import type { PairingHost } from './host';

/**
 * Drives the windows of several devices through pairing, the device list and a late sign-in by
 * key, while host commands prepare rows and read back results that the screens do not show. The
 * desk and the laptop start once and are shared, so names, groups and listed devices carry over
 * and no test stands alone. A signed-out device shows a code through `showCode`, the desk enters
 * it through `openForm` and `typeCode`, and `approveAndWelcome` takes both to the end.
 */
type Device = App<PairingHost>;

/**
 * All devices share one pairing port, which lets them meet without a service.
 */
const env = { ...(await sidecarEnvironment()), ORVEL_PAIRING_PORT: String(await freePort()) };
const started: Device[] = [];
// Devices that a test has already stopped are in the list too, so they are stopped a second time
// here.
after(() => Promise.all(started.map((device) => device.stop())));

async function start(options: AppOptions): Promise<Device> {
  const device = await startApp<PairingHost>({ entry: 'test/pairing/host.ts', env, ...options });
  started.push(device);
  return device;
}

/**
 * The camera exists before the desk because its flags have to be there when the browser starts.
 * Only the desk scans.
 */
const camera = new FakeCamera();
const [desk, laptop] = await Promise.all([
  start({
    name: 'Ada',
    browserFlags: camera.browserFlags,
  }),
  start({ isSignedOut: true }),
]);

/** Without a store there is no setting that could choose the theme. */
const SIGNED_OUT: ReviewOptions = {
  showTheme: (page, theme) => page.evaluate(paintThemeScript(theme)),
};

async function showCode(device: Device): Promise<string> {
  await device.button(/^Sign in from another device/).click();
  return device.page.getByRole('status', { name: 'Pairing code' }).innerText();
}

async function openForm(): Promise<void> {
  await desk.link('Add device').first().click();
  await desk.field('Pairing code').waitFor();
}

/**
 * `fill` replaces the field's content, so a second code can follow a refused one in the same form.
 */
async function typeCode(code: string): Promise<void> {
  await desk.field('Pairing code').fill(code);
  await desk.button('Connect').click();
}

async function approveAndWelcome(device: Device, deviceName: string): Promise<void> {
  // Its window reloads 750 ms later, and `see` looks from outside and only twice a second.
  const shown = device.page.waitForFunction(
    () => document.querySelector('[role=alert]')?.textContent === 'Device added successfully.',
    undefined,
    { polling: 50 },
  );
  // The click happens at the desk but reloads the other device's window. The watch for the message
  // is already running by then, since the reload wipes it away.
  await Promise.all([shown, device.reloadBy(() => desk.button('Approve').click())]);
  // The name has to arrive from the desk first, hence the retries.
  await eventually(async () => assert.equal((await device.host.call('account')).name, 'Ada'));
  await device.field('Device Name').fill(deviceName);
  await device.button('Get Started').click();
  await device.page.getByRole('dialog').waitFor({ state: 'detached' });
}

/**
 * Order counts: each pattern belongs to the row at its position. The length is compared first, so
 * every row has a pattern. Line breaks within a row become single spaces, so "Laptop", a break and
 * "This device" match `/^Laptop This device/`.
 */
function untilDevices({ page }: Device, patterns: RegExp[]): Promise<void> {
  return eventually(async () => {
    const rows = await page.getByRole('link', { name: /Seen / }).allInnerTexts();
    assert.equal(rows.length, patterns.length);
    for (const [at, row] of rows.entries()) assert.match(row.replace(/\s+/g, ' '), patterns[at]!);
  });
}

test('the only device is listed and renamed', async () => {
  await desk.goTo('identity/devices');
  await desk.see('This is your only device.');
  await desk.link(/This device/).click();
  await desk.page.getByRole('heading', { name: 'Unnamed device' }).waitFor();
  // Nothing has been changed yet, so there is nothing to save. A device does not offer to forget
  // itself.
  assert.ok(await desk.button('Save').isDisabled());
  assert.equal(await desk.button('Forget').count(), 0);
  await desk.field('Name').fill(' Desk ');
  await desk.button('Save').click();
  await desk.page.getByRole('heading', { name: 'Desk' }).waitFor();
  await reviewScreen(desk.page, 'device-own');
});

test('a typing slip keeps the form, and a wrong word ends the pairing on both devices', async () => {
  await reviewScreen(laptop.page, 'first-run-choices', SIGNED_OUT);
  const code = await showCode(laptop);
  const countdown = await laptop.page.getByRole('timer').innerText();
  // Accepts 3:00 to 5:59, which leaves room for a slow start. The wait below then proves that the
  // clock moves.
  assert.match(countdown, /^Expires in [345]:\d\d$/);
  await eventually(async () =>
    assert.notEqual(await laptop.page.getByRole('timer').innerText(), countdown),
  );
  await reviewScreen(laptop.page, 'pairing-code', SIGNED_OUT);

  await openForm();
  // With its last word missing the code is incomplete, so the button stays disabled. The misspelt
  // but complete code below can be sent, and is refused without leaving the form.
  await desk.field('Pairing code').fill('7 aardvark adroitness');
  assert.ok(await desk.button('Connect').isDisabled());
  await typeCode('7 aardvark adroitness absurt');
  await desk.see('That code was not recognized or the new device is no longer waiting.');
  await reviewScreen(desk.page, 'pairing-form');

  // Only the last word is swapped, and always for a different one: "absurd" becomes "acme", while
  // "acme" itself becomes "adrift".
  await typeCode(code.replace(/\w+$/, (word) => (word === 'acme' ? 'adrift' : 'acme')));
  await Promise.all([desk, laptop].map((each) => each.see('The code does not match.')));
  await reviewScreen(laptop.page, 'pairing-failed', SIGNED_OUT);
  // Both go back to where the next test begins, with "Add device" at the desk and the sign-in
  // choices on the laptop.
  await Promise.all([desk, laptop].map((each) => each.button('Back').click()));
});

test('leaving the screen cancels the pairing, and a rejection shows on both devices', async () => {
  await openForm();
  await typeCode(await showCode(laptop));
  await desk.see('Add this device?');
  // The desk leaves while it is being asked. The fresh code below shows that the abandoned
  // ceremony does not block another.
  await desk.link('Back to devices').click();
  await laptop.button('Back').click();

  await openForm();
  await typeCode(await showCode(laptop));
  await desk.button('Reject').click();
  const rejected = 'Pairing was rejected. No credentials were installed.';
  await Promise.all([desk.see(rejected), laptop.see(rejected)]);
  await Promise.all([desk, laptop].map((each) => each.button('Back').click()));
  assert.equal(await laptop.host.call('storedRecord'), undefined);
});

test("the code is scanned and approved, and the new device has the account and the other's rows", async () => {
  // The rows exist before the pairing, so the laptop can only get them from the desk.
  await desk.host.call('addNotes', 10, await desk.host.call('createGroup', 'Garden'));
  // The text of the code is ignored, as this time it travels as a picture.
  await showCode(laptop);
  const picture = laptop.page.getByRole('img', { name: 'Pairing code QR' });
  // The camera must not be pointed at the page before the QR code is drawn.
  await picture.locator('path[d]').waitFor();
  await camera.show(laptop.page);
  await openForm();
  await desk.button('Scan code').click();
  await desk.see('Add this device?');
  await laptop.see('Waiting for approval on your other device…');
  await reviewScreen(desk.page, 'pairing-approval');
  // Both sides run at once because the desk's message gives way by itself and could be gone once
  // the laptop has been welcomed.
  await Promise.all([
    approveAndWelcome(laptop, 'Laptop'),
    desk.see('Device added successfully.').then(() => desk.button('Done').click()),
  ]);

  await eventually(async () => {
    const { userId, noteCounts } = await laptop.host.call('account');
    assert.deepEqual([userId, noteCounts.Garden], [desk.user.userId, 10]);
  });
  await laptop.goTo('identity/devices');
  await untilDevices(laptop, [/^Laptop This device/, /^Desk Seen .* Online Direct$/]);
  await untilDevices(desk, [/^Desk This device/, /^Laptop Seen .* Online Direct$/]);
});

test('a third device follows straight after', async () => {
  const tablet = await start({ isSignedOut: true });
  await openForm();
  await typeCode(await showCode(tablet));
  await approveAndWelcome(tablet, 'Tablet');
  await untilDevices(desk, [/^Desk/, /^Laptop/, /^Tablet/]); // the result gives way by itself
  await untilDevices(laptop, [/^Laptop/, /^Desk/, /^Tablet/]);
  await tablet.stop();
});

test("a device is forgotten unless it is connected, and another person's is not listed", async () => {
  // 25 hours is just over a day, so the row reads "1d ago".
  await desk.host.call('addDevice', 'Attic', 25 * 3_600_000);
  // The last argument gives the row a user id of its own. It is stored at the desk, yet its page
  // refuses it and the four rows below leave it out.
  const foreignId = await desk.host.call('addDevice', 'Bob', 0, false);
  await desk.goTo(`identity/devices/${foreignId}`);
  await desk.see('That device is not on this account.');
  await desk.link('Back to devices').click();
  // Attic was seen longest ago but stands second, so the rows are not sorted by last contact.
  await untilDevices(desk, [/^Desk/, /^Attic Seen 1d ago Offline$/, /^Laptop/, /^Tablet/]);
  await reviewScreen(desk.page, 'devices');

  acceptMessageBoxes(desk.page);
  await desk.link(/^Laptop/).click();
  // Forgetting is refused only for a connected device, so the connection must show before the
  // button is pressed.
  await desk.see(/ · direct$/);
  await desk.button('Forget').click();
  await desk.page
    .getByRole('alert')
    .filter({ hasText: /signed in and online/ })
    .waitFor();
  await reviewScreen(desk.page, 'device-other');
  await desk.link('Back to devices').click();
  await desk.link(/^Attic/).click();
  await desk.button('Forget').click();
  await untilDevices(desk, [/^Desk/, /^Laptop/, /^Tablet/]);
  await laptop.stop();
});

test('a device that signs in by key while apart can only add to the account', async () => {
  for (const name of ['Work', 'Club']) {
    await desk.host.call('addNotes', 2495, await desk.host.call('createGroup', name));
  }
  await desk.host.call('setVariable', 'pinnedApps', ['identity']);
  // Taken after the desk's last change and before the stray signs in, as this is what must
  // survive.
  const before = await desk.host.call('account');

  const stray = await start({ isSignedOut: true });
  await stray.page.getByText('Advanced').click();
  await stray.button('Enter a user ID and secret key').click();
  await stray.field('User ID').fill(desk.user.userId);
  await stray.page.getByLabel('Secret Key').fill(desk.user.keys.secretKey);
  await stray.reloadBy(() => stray.button('Sign In').click());
  await stray.button('Skip for now').click();
  await stray.page.getByRole('dialog').waitFor({ state: 'detached' });
  await stray.host.call('addNotes', 7);
  const tripId = await stray.host.call('createGroup', 'Trip');
  await stray.host.call('addNotes', 3, tripId);
  // Pending writes must be finished before the settings are read for the comparison and the two
  // are connected.
  await stray.page.evaluate('OrvelSDK.waitForVariableWrites()');
  const tripKey = `groupSecretKey_${tripId}`;
  // The desk's account plus what the stray added. Garden keeps 10 rows, Work and Club 2495 each,
  // and `pinnedApps` stays as set. The desk had no personal notes, so that count becomes the
  // stray's 7, and Trip brings 3 rows and its key.
  const expected = {
    ...before,
    noteCounts: { ...before.noteCounts, personal: 7, Trip: 3 },
    settings: {
      ...before.settings,
      [tripKey]: (await stray.host.call('account')).settings[tripKey],
    },
  };

  await stray.host.call('connectToAddress', await desk.host.call('address'));
  // Both are checked because rows have to travel both ways: the stray lacks the desk's groups, and
  // the desk lacks Trip.
  for (const device of [desk, stray]) {
    await eventually(async () => assert.deepEqual(await device.host.call('account'), expected));
  }
});
