/*
 * Compares calls into a package in the sandbox with messages to a plain Node child process that
 * sends everything back. Single calls, many at once, large payloads and the time from start to
 * first answer are measured in turn. One isolate serves all of it: the calls share one loaded
 * package and one child, while each start loads a package or spawns a child anew. The isolate is
 * disposed of at the end.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import '../sdk';
import { newid } from '../sdk/util/ids';
import { fieldOf } from '../test/support/contracts';
import { guestPackage } from '../test/support/guest-packages';
import { openIsolate } from '../test/support/isolate';
import { testUserContext } from '../test/support/user-context';
import { race, report, takeTurns, timeMs } from './measure';

type Call = (input: unknown) => Promise<unknown>;

const note = { noteId: newid(), text: 'text '.repeat(20) };
/**
 * Dates among the values make the payload more than plain JSON, which both sides have to carry.
 */
const rows = Array.from({ length: 300 }, (_, position) => ({ ...note, position, at: new Date() }));
const echoPackage = () =>
  guestPackage({
    tools: { echo: (input) => input, save: (input) => input },
    toolSettings: {
      save: {
        suggestedAccessLevel: 40,
        inputFields: [fieldOf('noteId', { type: 'id' }), fieldOf('text')],
      },
    },
  });

const { userDataContext } = await testUserContext({ isSingleton: true });
const isolate = await openIsolate(userDataContext);

await measureCalls();
await measureStart();
await isolate.runtime.dispose();

async function measureCalls(): Promise<void> {
  const { run } = await isolate.load(echoPackage());
  const { child, call: bare } = startBareChild();
  // Single calls use the tool with declared input fields, while the 300 rows go through echo,
  // which declares none here.
  const ours: Call = (input) => run('save', input);
  // Starts as many loops as the width, each with one call open at a time. A width of 64 with 30
  // calls each makes 1,920 calls in a round.
  const inFlight = (call: Call, width: number, count: number) => () =>
    Promise.all(
      Array.from({ length: width }, async () => {
        for (let done = 0; done < count; done++) await call(note);
      }),
    );
  report({
    name: 'sandbox: tool calls into a package',
    ...(await race(inFlight(ours, 1, 500), inFlight(bare, 1, 500), 31)),
    aim: 2,
    per: [500, 'calls'],
  });
  report({
    name: 'sandbox: the same with 64 in flight',
    ...(await race(inFlight(ours, 64, 30), inFlight(bare, 64, 30), 21)),
    per: [64 * 30, 'calls'],
  });
  report({
    name: 'sandbox: 300 rows there and back',
    ...(await race(
      () => run('echo', rows),
      () => bare(rows),
      101,
    )),
  });
  // Closing the channel takes away what keeps the child alive, so it ends by itself.
  child.disconnect();
}

/** From nothing to the first answer. Ours writes the package's catalog rows on the way. */
async function measureStart(): Promise<void> {
  async function ours(): Promise<number> {
    // The package is built before the clock starts and uninstalled after it stops; loading and the
    // first call are what counts.
    const started = echoPackage();
    const ms = await timeMs(async () => (await isolate.load(started)).run('echo', note));
    await isolate.runtime.uninstall(started.packageId);
    return ms;
  }
  async function bare(): Promise<number> {
    const start = performance.now();
    const { child, call } = startBareChild();
    await call(note);
    const ms = performance.now() - start;
    child.kill();
    // Waiting for the exit keeps a dying process from taking time from the next turn.
    await once(child, 'exit');
    return ms;
  }
  report({ name: "sandbox: a package's start", ...(await takeTurns(ours, bare, 15)), aim: 3 });
}

/**
 * The empty environment keeps this process's variables from the child. Advanced serialization uses
 * structured cloning, so a Date arrives as a Date and not as a string.
 */
function startBareChild(): { child: ChildProcess; call: Call } {
  const child = spawn(
    process.execPath,
    ['--eval', `process.on('message', (m) => process.send(m))`],
    {
      env: {},
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      serialization: 'advanced',
    },
  );
  // Messages carry no ids. The child answers in the order in which it receives, so the oldest
  // waiting call gets the next answer.
  const waiting: ((answer: unknown) => void)[] = [];
  child.on('message', (answer) => waiting.shift()?.(answer));
  const call: Call = (input) =>
    new Promise((resolve) => {
      waiting.push(resolve);
      child.send({ input });
    });
  return { child, call };
}
