// Whole hosts without windows, each with a real keyring, driven as the command-line tool would.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { PairingPhase, PairingState } from '../../sdk/pairing/state';
import { hostEnvironment, NO_DISPLAY } from '../support/application';
import { startTestService } from '../support/cloud-service';
import { openCommandLine } from '../support/command-line';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { startKeyring } from '../support/keyring';
import { newUser } from '../support/peers';
import { startProgram } from '../support/program';
import { scratchFolder } from '../support/scratch';
import { sidecarEnvironment } from '../support/sidecar';
import type { PairingHost } from './host';

/**
 * Runs whole application processes against each other and checks that pairing leaves both in
 * agreeing states, also when one is killed part-way. Each host joins a program, which answers
 * commands such as `account` and `dieAt`, to a command line, which starts and approves ceremonies
 * and publishes their states. Those states gather in a history per host, and `reach` searches it
 * for the ceremony last passed to `begin`, so `enterCode` has to come before `approve`. Tests
 * reuse their two hosts from round to round, with `startAgain` swapping a fresh process into the
 * same object.
 */
type Host = Awaited<ReturnType<typeof startHost>>;

async function startHost(t: TestContext, settings: Record<string, string>) {
  const parts = await Promise.all([hostEnvironment(), startKeyring(), sidecarEnvironment()]);
  // Later sources win, so a test's settings replace whatever the three parts set under the same
  // name.
  const env = Object.assign({}, ...parts, NO_DISPLAY, settings);
  // The folder outlives each process, so a relaunched host finds what the killed one had stored.
  const home = scratchFolder();
  /** All that was published, since a busy test may look when a state has given way to the next. */
  const history: PairingState[] = [];
  let sessionId: string | undefined;

  // Every connection pushes into the same history, so states from before and after a restart stand
  // in one list.
  async function connect() {
    const commandLine = await openCommandLine(home);
    commandLine.pairingState.subscribe((state) => state && history.push(state));
    return commandLine;
  }
  async function launch() {
    const program = await startProgram<PairingHost>('test/pairing/host.ts', {
      home,
      env,
      isShippedBuild: true,
    });
    // Registered on each launch, because the hook of an earlier launch holds only its own process.
    t.after(() => program.stop());
    return { program, ...(await connect()) };
  }
  const host = {
    ...(await launch()),
    async startAgain() {
      // Relaunching waits until the old process is gone, so something must end it: a `stop`, or a
      // `dieAt` whose moment arrives.
      await host.program.exited;
      // Assigning into the existing object lets the `source` and `destination` that a test already
      // holds reach the new process.
      Object.assign(host, await launch());
    },
    /** For a host that has restarted by itself. */
    async connectAgain() {
      // Only the command line is renewed. `program` still stands for the exited process, and the
      // restarted one serves no commands.
      Object.assign(host, await connect());
    },
    /** Takes a ceremony's first state. `reach` is about the last one. */
    begin(state: PairingState): PairingState {
      sessionId = state.sessionId;
      return state;
    },
    reach: (phase: PairingPhase) =>
      eventually(() => {
        // States of earlier ceremonies stay in the history. Without this filter, `reach('error')`
        // in the second round of a loop would be satisfied by the error of the first.
        const states = history.filter((state) => state.sessionId === sessionId);
        const phases = states.map((state) => state.error ?? state.phase).join(' → ');
        // If the phase never comes, the failure shows the path taken, with an error's text in
        // place of its phase, such as "connecting → authenticating → …".
        return states.find((state) => state.phase === phase) ?? assert.fail(phases);
      }),
  };
  return host;
}

/**
 * Only the source is signed in. Its 20 personal and 30 Garden rows are the numbers that `converge`
 * expects.
 */
async function twoHosts(t: TestContext, settings: Record<string, string>) {
  const [source, destination] = await Promise.all([startHost(t, settings), startHost(t, settings)]);
  const { userId, keys } = newUser();
  await source.identity.signIn({ userId, secretKey: keys.secretKey });
  await source.program.call('introduce', 'Ada');
  await source.program.call('addNotes', 20);
  await source.program.call('addNotes', 30, await source.program.call('createGroup', 'Garden'));
  return { source, destination, secretKey: keys.secretKey };
}

/**
 * The destination goes first because its answer carries the code that the source enters.
 */
async function enterCode(source: Host, destination: Host): Promise<void> {
  const { code = '' } = destination.begin(await destination.identity.startDestination());
  source.begin(await source.identity.startSource({ code }));
}

async function approve(source: Host): Promise<void> {
  const { sessionId = '' } = await source.reach('waiting-for-approval');
  await source.identity.approve({ sessionId });
}

async function pairAndConverge(source: Host, destination: Host): Promise<void> {
  await enterCode(source, destination);
  await approve(source);
  await Promise.all([source.reach('complete'), destination.reach('complete')]);
  await converge(source, destination);
}

/**
 * The first check pins the name and row counts, and the second adds the user id and settings by
 * comparing whole accounts.
 */
function converge(source: Host, destination: Host): Promise<void> {
  return eventually(async () => {
    const account = await destination.program.call('account');
    assert.deepEqual([account.name, account.noteCounts], ['Ada', { personal: 20, Garden: 30 }]);
    assert.deepEqual(account, await source.program.call('account'));
  });
}

test('through the service a new device gets the account and its rows, and keeps them over a restart', async (t) => {
  const service = await startTestService(t);
  // Each host has a pairing port of its own here, so they cannot meet by themselves.
  const { source, destination, secretKey } = await twoHosts(t, { ORVEL_SERVICES_URL: service.url });
  await assert.rejects(source.identity.startDestination(), /signed in already/);
  const code = '7-aardvark-adroitness-absurd';
  await assert.rejects(destination.identity.startSource({ code }), /Only a signed-in device/);
  await pairAndConverge(source, destination);

  const [own, paired] = await Promise.all(
    [source, destination].map(({ program }) => program.call('storedRecord')),
  );
  assert.equal(paired?.secretKey, secretKey);
  // The account's key is shared, but each device has a database secret of its own.
  assert.notEqual(paired?.dbSecret, own?.dbSecret);
  for (const { program } of [source, destination]) {
    // Stopping comes first so that the search covers output up to the exit, and because
    // `startAgain` waits for that exit.
    await program.stop();
    assert.ok(!program.output.includes(secretKey));
  }
  await destination.startAgain();
  // The source is stopped by now, so the 30 rows can only come from what the destination kept.
  assert.equal((await destination.program.call('account')).noteCounts.Garden, 30);
});

test('a new device that is killed at any step is signed out and pairs afterwards, or finds the other by itself', async (t) => {
  const { source, destination } = await twoHosts(t, {
    ORVEL_PAIRING_PORT: String(await freePort()),
  });
  const beforeApproval = ['connecting', 'authenticating', 'waiting-for-approval'] as const;
  for (const moment of [...beforeApproval, 'transferring', 'accepted'] as const) {
    // `dieAt` patches the running process, so the patch dies with it and each round has to set it
    // anew. "accepted" is a message type, not a phase, and kills on arrival.
    await destination.program.call('dieAt', moment);
    await enterCode(source, destination);
    // In the first three rounds the destination dies before an approval could matter.
    if (moment === 'transferring' || moment === 'accepted') await approve(source);
    await destination.startAgain();
    // Once it has accepted the receipt, the source cannot know, and says so.
    const { error, notice } = await source.reach(moment === 'accepted' ? 'complete' : 'error');
    assert.ok(error ?? notice);
    assert.equal(await destination.program.call('storedRecord'), undefined, moment);
  }
  // From the moment at which it says that it is signed in, it must find the other by itself.
  await destination.program.call('dieAt', 'complete');
  await enterCode(source, destination);
  await approve(source);
  await destination.startAgain();
  await converge(source, destination);
  assert.deepEqual(await destination.program.call('notificationTitles'), []);
});

test('when the source is killed the new device stays signed out, by a restart if it had booted', async (t) => {
  const { source, destination } = await twoHosts(t, {
    ORVEL_PAIRING_PORT: String(await freePort()),
  });
  for (const moment of [
    'connecting',
    'authenticating',
    'waiting-for-approval',
    'transferring',
  ] as const) {
    await source.program.call('dieAt', moment);
    await enterCode(source, destination).catch(() => {}); // its answer may die with it
    // The source may die before it answers this approval, so the call is not awaited and its
    // rejection is swallowed. Otherwise it would surface as an unhandled rejection.
    if (moment === 'transferring') void approve(source).catch(() => {});
    await source.startAgain();
    await destination.reach('error');
    assert.equal(await destination.program.call('storedRecord'), undefined, moment);
  }

  // The receipt is the last moment tried: the source dies holding it, and the destination then
  // exits by itself, which the wait below relies on.
  await source.program.call('dieAt', 'receipt');
  await enterCode(source, destination);
  await approve(source);
  await Promise.all([source.startAgain(), destination.program.exited]);
  const { home } = destination.program;
  // A missing file throws and an empty one reads as 0, so both are tried again until the process
  // id is there.
  const restarted = await eventually(
    () => Number(readFileSync(join(home, 'restarted'), 'utf8')) || assert.fail(),
  );
  // The test did not launch this process, so no `program.stop` covers it.
  t.after(() => process.kill(restarted, 'SIGKILL'));
  await destination.connectAgain();
  assert.equal((await destination.identity.getSession()).userId, undefined);

  await enterCode(source, destination);
  await approve(source);
  await destination.reach('complete');
  const { userId } = await source.identity.getSession();
  assert.equal((await destination.identity.getSession()).userId, userId);
});

test('a missing sidecar is named, and the failure is gone once the device signs in otherwise', async (t) => {
  const settings = { ORVEL_PAIRING_PORT: String(await freePort()) };
  const [source, destination] = await Promise.all([
    startHost(t, settings),
    startHost(t, { ...settings, ORVEL_RESOURCES_DIR: scratchFolder() }),
  ]);
  const { userId, keys } = newUser();
  await source.identity.signIn({ userId, secretKey: keys.secretKey });
  await enterCode(source, destination);
  assert.match((await destination.reach('error')).error ?? '', /orvel-webrtc\) not found/);
  await destination.identity.signIn({ userId, secretKey: keys.secretKey });
  // Reads the current state, not the history, where the error remains. The exact match also shows
  // that no error text is left.
  await eventually(() => assert.deepEqual(destination.pairingState(), { phase: 'idle' }));
});
