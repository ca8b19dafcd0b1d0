import assert from 'node:assert/strict';
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { buildCli } from '../../scripts/build-cli.mjs';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { hostEnvironment, NO_DISPLAY } from './application';
import type { Commands } from './commands';
import { eventually } from './eventually';
import { NO_KEYRING } from './keyring';
import type { memberCommands } from './member-commands';
import type { PeerSetup } from './peer-commands';
import { newUser } from './peers';
import { type Program, startProgram } from './program';
import type { CliHostCommands } from './programs/cli-host';
import { homeEnvironment, scratchFolder } from './scratch';

export interface OrvelRun {
  exitCode: number | null;
  stdout: string;
  stderr: string;
}

/** The `orvel` command that a host has installed in a home folder. */
export class OrvelCli {
  readonly path: string;
  readonly #home: string;

  constructor(home: string) {
    this.path = join(home, '.local', 'bin', 'orvel');
    this.#home = home;
  }

  /** For a command that does not end by itself. `printed` grows as it prints. */
  start(...args: string[]): {
    child: ChildProcessWithoutNullStreams;
    printed: Omit<OrvelRun, 'exitCode'>;
    ended: Promise<OrvelRun>;
  } {
    const env = { PATH: process.env.PATH, ...homeEnvironment(this.#home), TMPDIR: this.#home };
    const child = spawn(this.path, args, { env });
    const printed = { stdout: '', stderr: '' };
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].setEncoding('utf8').on('data', (text) => {
        printed[stream] += text;
      });
    }
    const ended = once(child, 'close').then(([exitCode]) => ({ exitCode, ...printed }));
    return { child, printed, ended };
  }

  run(...args: string[]): Promise<OrvelRun> {
    return this.start(...args).ended;
  }

  /** What it prints. Fails unless the command succeeds. */
  async text(...args: string[]): Promise<string> {
    const { exitCode, stdout, stderr } = await this.run(...args);
    assert.equal(exitCode, 0, `orvel ${args.join(' ')}: ${stderr}`);
    return stdout;
  }

  /** The values that it prints with `--json`, one for each line. */
  async json<Value = Record<string, unknown>>(...args: string[]): Promise<Value[]> {
    const lines = (await this.text(...args, '--json')).split('\n');
    return lines.filter(Boolean).map((line) => JSON.parse(line));
  }

  /** The result of `orvel tools run`. */
  async tool<Result = unknown>(name: string, input = {}, ...options: string[]): Promise<Result> {
    return JSON.parse(await this.text('tools', 'run', name, JSON.stringify(input), ...options));
  }

  /** Its error. Fails unless the command ends with code 1 and prints nothing else. */
  async error(...args: string[]): Promise<string> {
    const { exitCode, stdout, stderr } = await this.run(...args);
    assert.deepEqual([exitCode, stdout], [1, ''], `orvel ${args.join(' ')}: ${stderr}`);
    return stderr;
  }
}

let resources: Promise<string> | undefined;

/** Builds the tool, and answers what makes a host install it. Use it with `new OrvelCli(home)`. */
export async function cliEnvironment(): Promise<Record<string, string>> {
  resources ??= buildResources();
  return { ORVEL_RESOURCES_DIR: await resources };
}

async function buildResources(): Promise<string> {
  const folder = scratchFolder();
  await buildCli(join(folder, 'cli'));
  return folder;
}

export interface CliHostOptions {
  /** A new user unless given. Give the same one again for their second device. */
  user?: PeerSetup;
  /** Another program that imports the application and serves commands beside it. */
  entry?: string;
  home?: string;
  /** Without `windowEnvironment()` here, it has no window. */
  env?: Record<string, string>;
}

export interface CliHost<Served extends Commands = CliHostCommands> {
  readonly user: PeerSetup;
  readonly program: Program<Served>;
  readonly orvel: OrvelCli;
  /** Where other devices dial it. */
  readonly address: string;
}

/** The whole application, signed in, with its `orvel` installed. End it with `program.stop()`. */
export async function startCliHost<Served extends Commands = CliHostCommands>({
  user = newUser(),
  entry = 'test/support/programs/cli-host.ts',
  home,
  env,
}: CliHostOptions = {}): Promise<CliHost<Served>> {
  const ports = await hostEnvironment();
  const identity = { USER_ID: user.userId, SECRET_KEY: user.keys.secretKey };
  const program = await startProgram<Served>(entry, {
    home,
    env: {
      ...NO_DISPLAY,
      ...NO_KEYRING,
      ...ports,
      ...identity,
      ...(await cliEnvironment()),
      ...env,
    },
    isShippedBuild: true,
  });
  const orvel = new OrvelCli(program.home);
  await eventually(() => {
    assert.match(program.output, /CLI auth file written/);
    assert.match(program.output, /Orvel initialization complete/);
    assert.ok(existsSync(orvel.path));
  });
  return { user, program, orvel, address: `http://127.0.0.1:${ports.SOCKET_SERVER_PORT}` };
}

type MemberHost = CliHost<typeof memberCommands>;
type Member = Pick<MemberHost, 'user' | 'program'>;

/** Answers the device id of `to`. */
export function connectHosts(from: MemberHost, to: MemberHost): Promise<string> {
  return eventually(() => from.program.call('connect', to.address));
}

/** As an accepted invitation does. The two need not be connected. */
export async function admitHost(
  approver: Member,
  groupId: string,
  { user, program }: Member,
  role: GroupMemberRole,
): Promise<void> {
  const { publicKey, publicBoxKey } = user.keys;
  const joiner = { userId: user.userId, publicKey, publicBoxKey };
  const request = { groupId, role, joiner, approverKeys: approver.user.keys };
  await program.call('join', await approver.program.call('approve', request), user.keys);
}
