// One person's first days with the application, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { newKeys } from '../../sdk/crypto/keys';
import type { PersistentVarRow } from '../../sdk/data/settings/persistent-vars-table';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import { newid } from '../../sdk/util/ids';
import { hostEnvironment, windowEnvironment } from '../support/application';
import { openCommandLine, readCliAuth } from '../support/command-line';
import { eventually } from '../support/eventually';
import { startKeyring } from '../support/keyring';
import { type Program, type ProgramOptions, startProgram } from '../support/program';
import { scratchFolder } from '../support/scratch';
import type { JourneyCommands } from './host';
import { paintTheme, photograph } from './screenshots';

/**
 * Serves as the name to click and as the text by which the ticked menu entry is found.
 */
const DB_ACCESS = 'Enable CLI Database Access';
/**
 * This and the next are scripts for the page, not values: they are evaluated anew in the window at
 * each attempt.
 */
const BACKGROUND = 'getComputedStyle(document.body).backgroundColor';
const MESSAGES = `[...document.querySelectorAll('[role=log] tbody tr')].map((row) => row.innerText)`;

/**
 * Most tests share this folder, so what one leaves there is what the next one finds. Those that
 * need an untouched start bring their own.
 */
const home = scratchFolder();
const environment = {
  ...(await windowEnvironment()),
  ...(await hostEnvironment()),
  ...(await startKeyring()),
};
/**
 * Holds every program ever launched, for the clean-up and for the last test, which searches the
 * output of them all.
 */
const launched: Program[] = [];
after(() => Promise.all(launched.map((program) => program.stop())));

/**
 * Replaced by each start, so a helper always speaks to the latest one. The account is set by the
 * first run and needed by the later tests.
 */
let app: Program<JourneyCommands>;
let account: CredentialRecord;

/**
 * What a caller passes wins: options can replace the home, and its env is laid over the common
 * environment one variable at a time.
 */
async function launch({ env, ...options }: ProgramOptions = {}) {
  const program = await startProgram<JourneyCommands>('test/journey/host.ts', {
    home,
    isShippedBuild: true,
    ...options,
    env: { ...environment, ...env },
  });
  launched.push(program);
  return program;
}

/**
 * Does not stop the application before it; the caller must have ended that one.
 */
async function start(firstSight: string, options?: ProgramOptions): Promise<void> {
  app = await launch(options);
  await see(firstSight);
}

/**
 * One after the other, since a click may open what the next one needs, as with a menu, its entry
 * and the question that follows.
 */
async function click(...names: string[]): Promise<void> {
  for (const name of names) await app.call('click', name);
}

/**
 * Selecting the old text first makes the typing replace it. Nothing can be typed for an empty
 * text, so the selection is deleted instead.
 */
async function fill(label: string, text: string): Promise<void> {
  await click(label);
  await app.call('run', 'document.activeElement.select()');
  await (text ? app.call('type', text) : app.call('press', 'Backspace'));
}

/** The browser draws the open list of a choice outside the page, where no click reaches it. */
async function choose(label: string, value: string): Promise<void> {
  // A value set by a script raises no event, so the change is announced by hand, and it bubbles to
  // reach listeners further up. The label has to match in full.
  await app.call(
    'run',
    `{ const { control } = [...document.querySelectorAll('label')].find((each) => each.innerText === '${label}');
       control.value = '${value}';
       control.dispatchEvent(new Event('change', { bubbles: true })) }`,
  );
}

async function goTo(route: string): Promise<void> {
  await app.call('run', `OrvelUI.mainContentPath('${route}')`);
}

function see(text: string): Promise<void> {
  return eventually(async () => {
    const shown = String(await app.call('run', 'document.body.innerText'));
    assert.ok(shown.includes(text), `No "${text}" in:\n${shown}\nThe host printed:\n${app.output}`);
  });
}

function untilPageSays(script: string, expected: unknown): Promise<void> {
  return eventually(async () => assert.deepEqual(await app.call('run', script), expected));
}

/** Of the lines that this test wrote, exactly these are listed. */
function untilListed(...words: string[]): Promise<void> {
  // Takes the word after the marker: 'journey: apple' gives 'apple', and rows without the marker
  // give nothing. The order counts too, and a call without words waits for an empty list.
  return untilPageSays(
    `${MESSAGES}.flatMap((text) => text.match(/(?<=journey: )\\w+/) ?? [])`,
    words,
  );
}

function filesUnder(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}

test('without a keyring the first screen says so and stores nothing, until one is there', async () => {
  // Nothing exists at this path yet, so the application starts with an address that leads nowhere.
  const bus = join(scratchFolder(), 'bus');
  await start('finds none.', { env: { DBUS_SESSION_BUS_ADDRESS: `unix:path=${bus}` } });
  await photograph(app, 'no-keyring', paintTheme);
  // Puts the real bus at that path while the application runs, so that trying again succeeds
  // without a restart.
  symlinkSync(environment.DBUS_SESSION_BUS_ADDRESS.replace('unix:path=', ''), bus);
  await click('Try again');
  await see('Welcome to Orvel');
  assert.equal(await app.stop(), 0);
  assert.equal(existsSync(join(home, 'orvel', 'data')), false);
});

test('an account that the command line has brought meanwhile is opened, and not replaced', async () => {
  // A home and a keyring of its own, so that this account stays out of those that the later tests
  // share.
  await start('Welcome to Orvel', { home: scratchFolder(), env: await startKeyring() });
  await click('New account Create a new account on this device');
  const { identity } = await openCommandLine(app.home);
  const userId = newid();
  // Signs in behind the back of a window that already shows the form for a new account. The button
  // pressed next must therefore open this account, as the stored user id proves.
  await identity.signIn({ userId, secretKey: newKeys().secretKey });
  await click('Create Account');
  await see("Let's personalize your experience");
  assert.equal((await app.call('storedRecord'))?.userId, userId);
  assert.equal(await app.stop(), 0);
});

test('signed out, the menu shows the database access as it is', async () => {
  await start('Welcome to Orvel', { home: scratchFolder() });
  await click('File', DB_ACCESS, 'Enable');
  await eventually(() => assert.equal(readCliAuth(app.home).dbAccessEnabled, true));
  // The menu is opened a second time, because the tick is read from the window's accessibility
  // tree.
  await click('File');
  await eventually(async () => assert.equal(await app.call('isChecked', DB_ACCESS), true));
  assert.equal(await app.stop(), 0);
});

test('the first run makes an account, and the window comes back signed in', async () => {
  await start('Welcome to Orvel');
  await click('Advanced');
  await photograph(app, 'first-run', paintTheme);
  await click('New account Create a new account on this device');
  await photograph(app, 'new-account', paintTheme);
  await click('Create Account');

  await see("Let's personalize your experience");
  // Read from the credential store and kept: later tests sign in with it and search for its
  // secrets.
  account = (await app.call('storedRecord')) ?? assert.fail('The keychain holds nothing');
  await fill('Display Name', 'Ada Lovelace');
  await fill('Device Name', 'Engine');
  await photograph(app, 'welcome');
  await click('Get Started');
  await untilPageSays('document.querySelector("[role=dialog]")', null);
  await untilPageSays('OrvelSDK.Users().list().then(([me]) => me.name)', 'Ada Lovelace');

  await see('Pin the apps you use most. Choose Edit to start.');
  await click('Identity', 'Devices');
  await see('This device');
  await see('Engine');
  await click('Close Identity');
});

test('the logs of both processes are listed, followed live, filtered and cleared', async () => {
  await goTo('console-logs');
  await see('No User ID found on startup'); // written before there was a store
  await see('Orvel initialization complete');
  // Written by the host process, while the next one comes from the page. That difference is what
  // the filter by process is tested with.
  await app.call('log', 'warn', 'journey: apple', { weight: 3 });
  await untilListed('apple');
  await app.call('run', 'console.error("journey: pear")');
  await untilListed('apple', 'pear');
  await app.call('log', 'info', 'journey: plum');
  await untilListed('apple', 'pear', 'plum');
  await photograph(app, 'console-logs');

  // Each filter is set back to 'all' before the next, as they would add up: 'warn' together with
  // 'ui' would list nothing, since 'apple' came from the host.
  for (const [label, value, words] of [
    ['Level', 'warn', ['apple']],
    ['Process', 'ui', ['pear']],
    ['Process', 'host', ['apple', 'plum']],
  ] as const) {
    await choose(label, value);
    await untilListed(...words);
    await choose(label, 'all');
  }
  await fill('Search', 'plum');
  await untilListed('plum');
  // Written first on purpose: once 'plumcot' is listed, 'quince' has had its turn and was held
  // back by the search.
  await app.call('log', 'log', 'journey: quince');
  await app.call('log', 'log', 'journey: plumcot');
  await untilListed('plum', 'plumcot');
  await fill('Search', 'nothing says this');
  await see('No logs found');
  await photograph(app, 'console-logs-empty');
  await fill('Search', '');

  await click('Clear All');
  await see('Are you sure you want to clear all console logs?');
  await click('Cancel');
  await untilListed('apple', 'pear', 'plum', 'quince', 'plumcot');
  await click('Clear All', 'OK');
  await untilListed();
  // Left in the log as a marker by which later tests see that the rows outlived a quit, a kill and
  // a sign-out.
  await app.call('log', 'log', 'journey: fig');
  await untilListed('fig');
  assert.doesNotMatch(app.output, /Failed to write log/);
});

test('saves of the window go on while the computer loses its network', async () => {
  // The first save is awaited so that the others are under way when the event comes. The event is
  // only dispatched in the page; no real network goes down. What comes back are the reasons of the
  // saves that failed, so an empty list means that all 100 succeeded.
  const failures = await app.call(
    'run',
    `(async () => {
      const row = { persistentVarId: '', scope: 'user', value: { value: 1 } };
      const saves = Array.from({ length: 100 }, (_, index) =>
        OrvelSDK.PersistentVars().save({ ...row, name: 'offline' + index }));
      await saves[0];
      dispatchEvent(new Event('offline'));
      const results = await Promise.allSettled(saves);
      return results.flatMap(({ reason }) => (reason ? [String(reason)] : []));
    })()`,
  );
  assert.deepEqual(failures, []);
});

test('a second start hands its link to the first, touches nothing and ends', async () => {
  const token = newid();
  // Taken before the second start and compared after it. A normal start writes a new token, as the
  // next test shows, so an unchanged record means that the second one stopped short of that.
  const authorisation = readCliAuth(home);
  const second = await launch({ args: [`orvel://i#${token}`] });
  assert.equal(await second.exited, 0);
  assert.match(second.output, /^Orvel is running already.*\n$/);
  assert.deepEqual(readCliAuth(home), authorisation);
  // The link has arrived in the first window. Its token is made up, so an alert about the invite
  // is the right answer.
  await see('Paste an invite link or code');
  await untilPageSays(
    '[...document.querySelectorAll("[role=alert]")].some((alert) => /invite/i.test(alert.innerText))',
    true,
  );
});

test('the theme, the database access and the logs outlive a quit', async () => {
  await untilPageSays(BACKGROUND, 'rgb(33, 37, 41)');
  await goTo('settings');
  await click('Appearance', 'Color Mode: Dark', 'Light');
  await untilPageSays(BACKGROUND, 'rgb(230, 233, 235)');
  // Read before the access is enabled, so the comparison shows that this one setting changed and
  // the token did not.
  const before = readCliAuth(home);
  await click('File', DB_ACCESS, 'Enable');
  await eventually(() => assert.deepEqual(readCliAuth(home), { ...before, dbAccessEnabled: true }));
  await click('File', 'Quit');
  assert.equal(await app.exited, 0);

  await start('Appearance');
  await untilPageSays(BACKGROUND, 'rgb(230, 233, 235)');
  await goTo('console-logs');
  await untilListed('fig');
  assert.equal(await app.call('run', 'document.querySelector("[role=dialog]")'), null);
  // The access setting carries over to the next run, but the token does not.
  assert.notEqual(readCliAuth(home).token, before.token);
  await click('File');
  await eventually(async () => assert.equal(await app.call('isChecked', DB_ACCESS), true));
  await app.call('press', 'Escape');
});

/**
 * Functions, because the application is another one by the time each of them runs.
 */
const exits: Record<string, () => Promise<unknown>> = {
  'an interrupt': () => app.stop('SIGINT'),
  'closing the window': () => app.call('closeWindow'),
};
for (const [name, exit] of Object.entries(exits)) {
  test(`${name} ends the application with its stores closed and no failure`, async () => {
    await exit();
    assert.equal(await app.exited, 0);
    assert.doesNotMatch(app.output, /ProcessHealth|Failed|Error/);
    // SQLite removes its write-ahead log when the last connection closes properly, so a file left
    // with this ending means a database that was not closed.
    const openLogs = filesUnder(join(home, 'orvel')).filter((path) => path.endsWith('-wal'));
    assert.deepEqual(openLogs, []);
    await start('journey: fig');
  });
}

test('killed in the middle of writing, it starts again with every row that it had saved', async () => {
  const savedNames: string[] = [];
  // Totals over all rounds, since the list of names is never emptied: the second kill comes at the
  // 40th saved row, not 40 rows after the first.
  for (const killAt of [1, 40, 150]) {
    const { call } = await openCommandLine(home);
    const saveUntilKilled = async () => {
      for (;;) {
        const row = { persistentVarId: '', name: newid(), scope: 'user', value: { value: 1 } };
        // A name is noted only after its save was answered, so the list holds just what the
        // application had promised to keep. The loop has no end of its own; it breaks off when the
        // killed host drops the connection and this call fails.
        await call('tableMethodCall', account.userId, 'PersistentVars', 'save', row);
        if (savedNames.push(row.name) === killAt) void app.stop('SIGKILL');
      }
    };
    const failures = await Promise.all(
      Array.from({ length: 8 }, () => saveUntilKilled().catch(String)),
    );
    assert.deepEqual([...new Set(failures)], ['Error: socket has been disconnected']);
    assert.equal(await app.exited, 'SIGKILL');

    await start('Clear All');
    const rows = await app.call('run', 'OrvelSDK.PersistentVars().list({ scope: "user" })');
    const names = new Set((rows as PersistentVarRow[]).map(({ name }) => name));
    // Looks for rows of earlier rounds as well. A row written but not yet answered may be there or
    // not; neither fails the test.
    assert.deepEqual(
      savedNames.filter((name) => !names.has(name)),
      [],
    );
  }
});

test('signing out is answered, and then restarts the application, signed out', async (context) => {
  // An assignment gives back its value, so this stores the draft and checks it in one go. The
  // draft and the database below are looked for again after the next sign-in.
  await untilPageSays('localStorage.draft = "half a page"', 'half a page');
  await untilPageSays(
    'indexedDB.open("drafts") && indexedDB.databases().then((all) => all.length)',
    1,
  );
  assert.deepEqual(await (await openCommandLine(home)).identity.signOut(), {});
  assert.equal(await app.exited, 0);
  // The restarted process writes its id there. A missing file throws and an empty one gives 0, and
  // both lead to another attempt.
  const processId = await eventually(
    () => Number(readFileSync(join(home, 'restarted'), 'utf8')) || assert.fail(),
  );
  // This process was not launched from here, so the common clean-up does not know it.
  context.after(async () => {
    process.kill(processId);
    // Where nothing reaps orphans, an ended process stays listed as a zombie.
    const state = () => readFileSync(`/proc/${processId}/stat`, 'utf8');
    // The inner check throws in both good cases: when the process is no longer listed, because the
    // file cannot be read, and when it is a zombie, because the pattern matches.
    await eventually(() => assert.throws(() => assert.doesNotMatch(state(), /\) Z /)));
  });
  const { identity } = await openCommandLine(home);
  assert.deepEqual(await identity.getSession(), { registered: false });
});

test('signing in with the id and the key finds everything again', async () => {
  await start('Welcome to Orvel');
  await click('Advanced', 'Enter a user ID and secret key');
  await fill('User ID', account.userId);
  await fill('Secret Key', account.secretKey);
  await photograph(app, 'sign-in', paintTheme);
  await click('Sign In');
  await see('Clear All');
  await untilPageSays(BACKGROUND, 'rgb(230, 233, 235)');
  await fill('Search', 'journey');
  await untilListed('fig');
  // Only the id and the secret key were typed, yet the whole record must be as before, the
  // database secret included.
  assert.deepEqual(await app.call('storedRecord'), account);
});

test('what apps have kept in the browser waits there for its user, and for nobody else', async () => {
  // Gives the draft, or null, and the number of databases: one pair to compare for either user.
  const kept = 'indexedDB.databases().then((all) => [localStorage.draft ?? null, all.length])';
  await untilPageSays(kept, ['half a page', 1]);
  assert.equal(await app.stop(), 0);
  // The same home, but started as somebody else, who must find neither the draft nor the database.
  const env = { USER_ID: newid(), SECRET_KEY: newKeys().secretKey };
  await start("Let's personalize your experience", { env });
  await untilPageSays(kept, [null, 0]);
  // An app that fills the storage to its end must keep nobody out.
  await app.call(
    'run',
    `localStorage.clear();
     for (let length = 2 ** 23; length >= 1; length /= 2)
       try { localStorage[length] = 'x'.repeat(length) } catch {}
     location.reload()`,
  );
  // The sizes tried went from 2 ** 23 characters down to 1 by halves, with refusals ignored, so
  // that hardly any room is left. The old page can still answer for a moment, and this waits until
  // the reloaded one does.
  await untilPageSays('performance.getEntriesByType("navigation")[0].type', 'reload');
  await see("Let's personalize your experience");
  assert.equal(await app.stop(), 0);
  await start('Clear All');
});

test('no key has been printed, logged or left in a file', async () => {
  const logs = JSON.stringify(
    await app.call('run', 'OrvelSDK.ConsoleLogs().then((t) => t.list())'),
  );
  // Makes sure that there are logs to search, since an empty list would pass without proving
  // anything.
  assert.match(logs, /Orvel initialization complete/);
  // The logs are read through the running page, the files only after it has stopped writing them.
  assert.equal(await app.stop(), 0);
  // Read as latin1, each byte becomes one character, so binary files such as the databases can be
  // searched for a key as well.
  const textsByPlace = [
    ['the log rows', logs],
    ['the output', launched.map(({ output }) => output).join()],
    ...filesUnder(home).map((path) => [path, readFileSync(path, 'latin1')]),
  ];
  // Where the browser notes what is typed, to open its pages again.
  assert.deepEqual(
    filesUnder(home).filter((path) => path.includes('/Default/Sessions/')),
    [],
  );
  const secrets = [account.secretKey, account.dbSecret];
  const leaks = textsByPlace.filter(([, text]) => secrets.some((key) => text?.includes(key)));
  // Compares the places alone, so that a failure does not print the secret it has found.
  assert.deepEqual(
    leaks.map(([place]) => place),
    [],
  );
});
