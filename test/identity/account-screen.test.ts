/*
 * Walks two running apps, Ada's and Bob's, through the account screen, and checks the outcome on
 * the screen, on their hosts or through the command line. Both apps and the world they share are
 * started once, and the tests build on each other: Ada registers and binds an email, adds an
 * anchor and rotates her key, adds a passkey, contests a recovery, and at last signs out. The
 * order of the tests therefore matters, and the last one ends her host. Steps go through card,
 * which narrows a page to one named region.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { basename, dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { chromium, type Page } from 'playwright-core';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { formatPairingCode, generatePairingWords } from '../../sdk/pairing/code';
import { GroupMemberRole } from '../../sdk/system/levels';
import { findBrowser } from '../../server/desktop/browser/command';
import { type App, startApp } from '../support/app';
import { openCommandLine } from '../support/command-line';
import { eventually, GIVE_UP_MS } from '../support/eventually';
import { freePort } from '../support/free-port';
import { answerMessageBox } from '../support/message-boxes';
import { assertAccessible, reviewScreen } from '../support/page-checks';
import { installBridge } from '../support/window-page';
import type { IdentityCommands } from './host';
import { admit, HOST_ENTRY, Host, startWorld } from './world';

// `after` would bind to whichever test is running when a fixture calls it.
const endings: (() => unknown)[] = [];
/**
 * Has the shape of a test context as far as after goes, so that startWorld can register its
 * endings for the whole run.
 */
const file = { after: (ending?: (...args: never[]) => unknown) => void endings.push(ending!) };
// The endings are started together, not in reverse order, so none may count on another having
// finished.
after(() => Promise.all(endings.map((end) => end())));

/**
 * The port is chosen before the world starts because its origin goes into the environment. Nothing
 * here listens on it until the passkey test.
 */
const pagePort = await freePort();
const pageOrigin = `http://localhost:${pagePort}`;
const world = await startWorld(file, { PASSKEY_ORIGINS: pageOrigin });
/**
 * Bob's port is fixed in advance so that Ada's host can be told to connect to a known address.
 */
const contactPort = await freePort();
/**
 * Later keys win in the spread, so settings given for one app replace those of the world.
 */
const open = (name: string, env = {}) =>
  startApp<IdentityCommands>({ name, entry: HOST_ENTRY, env: { ...world.env, ...env } });
const [ada, bob] = await Promise.all([
  open('Ada Lovelace'),
  open('Bob', { ORVEL_SERVICES_URL: '', SOCKET_SERVER_PORT: String(contactPort) }),
]);
file.after(() => Promise.all([ada.stop(), bob.stop()]));
const contact = { address: `http://127.0.0.1:${contactPort}` };
const { userId } = ada.user;
const email = world.emailOf(userId);

/**
 * Takes anything that has a page, so the plain browser page of the passkey test can use it as well
 * as an app. Card and button names must match exactly, while the name of a text box may be a part
 * of its label.
 */
function card({ page }: { page: Page }, name: string) {
  const region = page.getByRole('region', { name, exact: true });
  return {
    region,
    press: (name: string) => region.getByRole('button', { name, exact: true }).click(),
    fill: (name: string, text: string) => region.getByRole('textbox', { name }).fill(text),
    // Several elements may hold the same text, and Playwright rejects a wait on more than one
    // match, hence the first.
    see: (text: string | RegExp) => region.getByText(text).first().waitFor(),
  };
}

/**
 * The reload makes the screen read its state afresh after changes made outside it. Seeing
 * 'current' on the signing key's card shows that the keys have loaded.
 */
async function showAccount(app: App<IdentityCommands>): Promise<void> {
  await app.goTo('identity/account');
  await app.reload();
  await card(app, 'Signing key').see('current');
}

test('without a service, the cards that need one say so', async () => {
  await showAccount(bob);
  await bob.see('No key registry is configured (orvel-services disabled).');
  await bob.see('This window is not a website');
  await card(bob, 'Technical identity').see(bob.user.keys.publicBoxKey);
  await bob.button('Copy User ID').click();
  await bob.see('Copied');
  const recovery = card(bob, 'Recovery email');
  await recovery.fill('Email address', 'bob@mail.example');
  // The attempt has to end in a message inside the card that names the missing setting, and so
  // does the registration below.
  await recovery.press('Send bind code');
  await recovery.see('ORVEL_SERVICES_URL');
  await bob.button('Register Account').click();
  await bob.see(/Registration failed: .*ORVEL_SERVICES_URL/);
  await reviewScreen(bob.page, 'account-no-service');
});

test('the account is registered, and an email is bound', async () => {
  await showAccount(ada);
  await ada.see('has no record of this account yet');
  // By itself, as the welcome is over and the service within reach.
  await ada.button('Refresh Token').click();
  await ada.see('Account registered successfully.');
  await ada.button('Close').click();
  await reviewScreen(ada.page, 'account');

  const recovery = card(ada, 'Recovery email');
  // The spaces around the address must be gone in the message that follows.
  await recovery.fill('Email address', ` ${email} `);
  await recovery.press('Send bind code');
  await recovery.see(`A code was sent to ${email}.`);
  // A wrong code must not use up the right one: the code already mailed is entered next, without
  // asking for another.
  await recovery.fill('Code from the email', 'wrong');
  await recovery.press('Verify');
  await recovery.see('That code is not right');
  await recovery.fill('Code from the email', world.mail.codeFor(email));
  await recovery.press('Verify');
  await recovery.see(`Recovery email saved: ${email}`);
  await card(ada, 'Anchors').see(world.env.ORVEL_SERVICES_URL);
});

test("an https anchor joins the service's, and the rotation waits for its document", async () => {
  const recovery = card(ada, 'Recovery email');
  const anchors = card(ada, 'Anchors');
  // Binding the email has just opened a session.
  await anchors.fill('Anchor URL', world.site.anchor.url);
  await anchors.press('Add');
  await anchors.see(world.site.anchor.url);
  await anchors.see(world.service.url);

  await recovery.press('Send rotation code');
  await recovery.see('A code was sent to the recovery email.');
  await recovery.fill('Code from the email', world.mail.codeFor(email));
  await recovery.press('Open session');
  await recovery.see('Session open for about 10 minutes. You can rotate now.');
  await recovery.press('Rotate signing key');
  // The site does not hold the new document yet, so the claim is refused and the rotation must not
  // be committed.
  await recovery.press("I've published this");
  await recovery.see('The new key is not listed yet');
  // Counting does not wait, so it means something only after the refusal above has appeared.
  assert.equal(await recovery.region.getByText('Rotated to').count(), 0);
  const signing = card(ada, 'Signing key');
  // The rotation begun in the recovery card is carried on here. The pre element holds the document
  // to publish, which is placed on the site before the second claim.
  await signing.press('Rotate signing key');
  world.site.place(await signing.region.locator('pre').textContent());
  await signing.region.scrollIntoViewIfNeeded();
  await reviewScreen(ada.page, 'account-rotation');
  await signing.press("I've published this");
  // Starting again shows that the rotation was stored and not just displayed.
  await ada.startAgain();
  await showAccount(ada);
  // These are the keys Ada was first started with, now listed as retired. The pattern has no gap
  // between key and label because the text of neighbouring elements is joined.
  await card(ada, 'Signing key').see(
    new RegExp(`${ada.user.keys.publicKey}retiredregistry: retired`),
  );
});

test('a passkey is added on a served page, and opens the session that changes the anchors', async (t) => {
  const { folder: pagePath, port, token } = await ada.host.call('page');
  const browser = await chromium.launch({ executablePath: findBrowser() });
  t.after(() => browser.close());
  // The answers of this server are empty; what the page loads from this origin is supplied from
  // disk by the route below.
  const server = createServer((_request, response) => response.end());
  await once(server.listen(pagePort, '127.0.0.1'), 'listening');
  // Connections kept alive would hold up the closing, so they are cut as well.
  t.after(() => server.close().closeAllConnections());
  const page = await browser.newPage();
  page.setDefaultTimeout(GIVE_UP_MS);
  // A browser that does not know this permission rejects the request, and the test goes on without
  // it.
  await page
    .context()
    .grantPermissions(['local-network-access'])
    .catch(() => {});
  await page.route(`${pageOrigin}/**`, (route) =>
    route.fulfill({ path: join(dirname(pagePath), new URL(route.request().url()).pathname) }),
  );
  // An init script runs before the page's own scripts, so it has to be registered before the page
  // is opened.
  await page.addInitScript(installBridge, { platform: 'linux', port, token });
  const devTools = await page.context().newCDPSession(page);
  // The virtual authenticator stands in for a device and confirms the user by itself, so no prompt
  // waits for a hand.
  await devTools.send('WebAuthn.enable');
  const { authenticatorId } = await devTools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  });
  await page.goto(`${pageOrigin}/${basename(pagePath)}#identity/account`);

  const passkey = card({ page }, 'Passkey');
  // With no passkey on the account the button has to explain itself, which can be tried only
  // before one is added.
  await passkey.press('Use passkey');
  await passkey.see('This account has no passkey');
  await passkey.press('Add a passkey');
  await passkey.see('Passkey saved. It can open an anchor session without the signing key.');
  // The authenticator now returns signatures that do not verify, and the session must not open.
  await devTools.send('WebAuthn.setResponseOverrideBits', {
    authenticatorId,
    isBogusSignature: true,
  });
  await passkey.press('Use passkey');
  await passkey.see('The passkey was not accepted');
  // Leaving the flag out sets it back to false, so signatures are valid again.
  await devTools.send('WebAuthn.setResponseOverrideBits', { authenticatorId });
  // As in a browser whose credentials have no plain form of their own.
  await page.evaluate('delete PublicKeyCredential.prototype.toJSON');
  await passkey.press('Use passkey');
  await passkey.see('Anchor session open for about 10 minutes.');
  await assertAccessible(page);

  world.site.place(''); // her site has gone, and the service alone confirms the change
  const anchors = card({ page }, 'Anchors');
  await anchors.region.getByRole('button', { name: 'Remove' }).first().click();
  // The next click names no first button, and Playwright refuses a locator that matches two, so
  // this row must have gone before it.
  await anchors.region.getByText(world.site.anchor.url).waitFor({ state: 'detached' });
  // As after a passkey that was cut short, which the service alone knows of.
  await anchors.region.getByRole('button', { name: 'Remove' }).click();
  await anchors.see('None yet.');
  const recovery = card({ page }, 'Recovery email');
  // With the last anchor removed the card no longer knows of a bound email; adding a passkey again
  // brings back both the email and the service.
  await recovery.see('Optional. Bind one');
  await passkey.press('Add a passkey');
  await passkey.see('Passkey saved.');
  await recovery.see(email);
  await anchors.see(world.service.url);
  // The command line opens the same home as the running host, so this reads what was stored and
  // not what the screen shows.
  const { identity } = await openCommandLine(ada.host.home);
  assert.equal((await identity.getKeyInfo()).anchors?.onRecord?.length, 1);
  // Passkeys may start only from the configured origins, which here hold just the page's own.
  await assert.rejects(
    identity.passkeyAuthStart({ origin: 'https://evil.example' }),
    /PASSKEY_ORIGINS/,
  );
});

test('the owner contests a recovery, and a contact may still accept the new key', async (t) => {
  const groupId = await bob.host.call('createGroup', 'His');
  // Ada has rotated her key since she was started, so ada.user is out of date and the present key
  // comes from her host's record.
  const keys = hydrateKeys((await ada.host.call('record'))!.secretKey);
  await admit(bob.host, groupId, ada.host, { userId, keys }, GroupMemberRole.Writer);
  await ada.host.call('connect', contact.address);
  // Her profile reaches Bob some time after the connection, and his copy must carry her anchors
  // before the recovery begins.
  await eventually(async () => assert.ok((await bob.host.call('profile', userId))?.anchors));
  // This host is started without a user. It recovers Ada's account through a session alone,
  // without her current key.
  const elsewhere = await Host.start(t, world.env);
  await world.openSession(elsewhere.identity, userId);
  const { publicKey } = await elsewhere.identity.recoverKey({ userId });
  // Bob has not accepted the recovered key yet, so a device that holds it cannot connect to him.
  await assert.rejects(elsewhere.call('connect', contact.address));

  await showAccount(ada);
  await ada.see("Somebody is replacing this account's key");
  await ada.button('Acknowledge').click();
  const own = card(ada, 'Key recovery');
  const theirs = card(bob, 'Key recovery');
  await own.see(/without your current key's signature. Other devices adopt the new key after/);
  await theirs.see('Ada Lovelace');
  await theirs.see(/A contact's key is being recovered. Other devices adopt/);
  await bob.goTo('notifications');
  await bob.see('Ada Lovelace has a new key');
  await reviewScreen(bob.page, 'account-contact-news');
  // The notification leads back to a screen with the recovery card, which the steps below go on
  // using.
  await bob.button(/^Ada Lovelace has a new key/).click();
  await own.region.scrollIntoViewIfNeeded();
  await reviewScreen(ada.page, 'account-recovery');
  await own.press('Contest');
  await own.see('A device that holds the current key objects.');
  await theirs.see('A device that holds the current key objects.');
  // The objection informs Bob but does not bind him: accepting closes his card and makes the
  // recovered key the one in his profile of her.
  await theirs.press('Accept the new key');
  await theirs.region.waitFor({ state: 'detached' });
  assert.equal((await bob.host.call('profile', userId))?.publicKey, publicKey);
});

test('a device whose key was rotated elsewhere offers to sign out, and asks first', async (t) => {
  const keys = hydrateKeys((await ada.host.call('record'))!.secretKey);
  // A second device of the same user with the same key. It does the rotating, which leaves Ada's
  // first device with an old one.
  const other = await Host.start(t, world.env, { userId, keys });
  await eventually(() => ada.host.call('connect', other.address));
  await eventually(async () => assert.ok((await other.call('profile', userId))?.anchors));
  await world.openSession(other.identity, userId);
  const { newPublicKey } = await other.identity.rotateKey();

  await ada.goTo('identity/account');
  await ada.reload(); // it asks the anchors
  await card(ada, 'Signing key').see(/This device holds an old key/);
  await ada.goTo('identity/people');
  await ada.see('This device must be paired again');
  await ada.button('Open').click();
  const signing = card(ada, 'Signing key');
  await signing.see(
    `This device holds an old key. Pair it again. The anchors confirmed ${newPublicKey}.`,
  );
  await signing.see(`${keys.publicKey}retired`);
  // A device with an old key must not offer to rotate it.
  assert.equal(await ada.button('Rotate signing key').count(), 0);
  await signing.region.scrollIntoViewIfNeeded();
  await reviewScreen(ada.page, 'account-rotated-away');
  const { identity } = await openCommandLine(ada.host.home);
  // The code is well formed, so the refusal below comes from the old key and not from the code.
  const code = formatPairingCode(1, generatePairingWords());
  await assert.rejects(identity.startSource({ code }), /holds an old key/);
  await signing.press('Sign out and pair again');
  await ada.page.getByRole('alertdialog').waitFor();
  assert.ok(await ada.page.locator('button', { hasText: 'Sign out and pair' }).isEnabled());
  // Cancelling must keep the account on the device, hence the look at its record before the second
  // try.
  await answerMessageBox(ada.page, 'Cancel');
  assert.ok(await ada.host.call('record'));
  await signing.press('Sign out and pair again');
  await answerMessageBox(ada.page);
  // Signing out ends the host by itself, and its output is read once it has exited.
  await ada.host.exited;
  assert.match(ada.host.output, /Asked for a restart/);
});
