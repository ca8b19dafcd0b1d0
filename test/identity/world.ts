/*
 * Sets up what the identity tests run against: real servers on one side, and on the other a host
 * process that can be stopped, killed and started again on the same home. The env that startWorld
 * returns fits Host.start, which merges it into the environment of later launches. A restart first
 * starts the program, then opens a new command line on the home and replaces the identity, invites
 * and notifications tools, so read these from the host again after it. Codes and anchor documents
 * are fetched as a user would get them, from the mail and from the text of a refusal.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { cpSync, readFileSync, renameSync } from 'node:fs';
import { createServer } from 'node:https';
import { type AddressInfo, createServer as createTcpServer } from 'node:net';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { createContractConsumerMembers } from '../../sdk/contracts/consumer/members';
import type { IdentityTools } from '../../sdk/contracts/system/identity-shape';
import { getInvitesContractDefinition } from '../../sdk/contracts/system/invites';
import type { InvitesContract } from '../../sdk/contracts/system/invites-shape';
import { getNotificationsContractDefinition } from '../../sdk/contracts/system/notifications';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import type { IContractTransport } from '../../sdk/contracts/types';
import { lazyMembers } from '../../sdk/define/lazy-members';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import type { AnchorRef } from '../../sdk/identity/anchors';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { hostEnvironment, NO_DISPLAY } from '../support/application';
import { makeCertificate } from '../support/certificate';
import { startTestService } from '../support/cloud-service';
import { openCommandLine } from '../support/command-line';
import { eventually } from '../support/eventually';
import { freePort } from '../support/free-port';
import { startKeyring } from '../support/keyring';
import { startMailServer } from '../support/mail-server';
import type { PeerSetup } from '../support/peer-commands';
import { type Program, startProgram } from '../support/program';
import { scratchFolder } from '../support/scratch';
import type { Death, IdentityCommands } from './host';

type Owner = Pick<TestContext, 'after'>;
export type World = Awaited<ReturnType<typeof startWorld>>;

export const HOST_ENTRY = 'test/identity/host.ts';

/** The service, its mail server and an https site, all real, and what leads a host to them. */
export async function startWorld(t: Owner, settings: Record<string, string> = {}) {
  // The mail server has to be up before the service, whose settings include its environment. In
  // that merge the caller's settings come last and win.
  const [mail, site] = await Promise.all([startMailServer(t), startSite(t)]);
  const service = await startTestService(t, { ...mail.environment, ...settings });
  // Node reads NODE_EXTRA_CA_CERTS only when a process starts, so the site's certificate has to be
  // in a host's environment from its launch.
  const env = {
    ORVEL_SERVICES_URL: service.url,
    NODE_EXTRA_CA_CERTS: site.certificatePath,
    ORVEL_ANCHOR_WAIT_MS: '0',
  };
  const emailOf = (userId: string) => `${userId}@mail.example`;
  return {
    mail,
    site,
    service,
    env,
    emailOf,
    async bindEmail(identity: IdentityTools, userId: string): Promise<void> {
      const email = emailOf(userId);
      await identity.bindEmailStart({ email });
      await identity.bindEmailVerify({ email, code: mail.codeFor(email) });
    },
    /** As a user does it, who is told first which document to place at their site. */
    async setAnchors(identity: IdentityTools, anchors: AnchorRef[]): Promise<void> {
      const setting = identity.setAnchors({ anchors });
      // The first call has to be refused, since its error carries the document. Both handlers go
      // to one then, so the failure raised when nothing was refused is not passed on to
      // documentIn.
      site.place(await setting.then(() => assert.fail('Nothing had to be placed'), documentIn));
      await identity.setAnchors({ anchors });
    },
    // The code is looked up under the address emailOf makes, so the user should have been bound
    // with bindEmail before.
    async openSession(identity: IdentityTools, userId: string): Promise<void> {
      await identity.startAnchorSession({ userId });
      await identity.confirmAnchorSession({ userId, code: mail.codeFor(emailOf(userId)) });
    },
  };
}

/**
 * The match is greedy and keeps nested objects whole: "first: {"a":{"b":1}}" gives {"a":{"b":1}}.
 * It stays within one line. A message without such a part fails the test with the refusal itself.
 */
export function documentIn(refusal: Error): string {
  return /first: (\{.*\})/.exec(refusal.message)?.[1] ?? assert.fail(refusal);
}

/** A host without a window, with a home and a keychain that outlast its runs. */
export class Host {
  program!: Program<IdentityCommands>;
  identity!: IdentityTools;
  invites!: InvitesContract['tools'];
  notifications!: NotificationsContract['tools'];
  #transport!: IContractTransport;
  readonly home: string;
  readonly #entry: string;
  /**
   * Changed in place by setEnvironment and wallOff, and copied by launch, so a running program
   * keeps the values it was started with.
   */
  readonly #env: Record<string, string>;

  /** Signed out, unless a user is given. The home may be one that another host has left. */
  static async start(
    t: Owner,
    env: Record<string, string>,
    user?: PeerSetup,
    { home = scratchFolder(), entry = HOST_ENTRY } = {},
  ): Promise<Host> {
    // The keyring folder lies under the home, so another host given the same home is led to the
    // same one.
    const keyring = await startKeyring(join(home, '.local', 'share', 'keyrings'));
    const host = new Host(home, entry, {
      ...NO_DISPLAY,
      ...(await hostEnvironment()),
      ...keyring,
      ...env,
    });
    // Looks up the program when the test ends, so it kills the one from the latest restart, not
    // the first.
    t.after(() => host.program.stop('SIGKILL'));
    await host.restart();
    if (user) await host.identity.signIn({ userId: user.userId, secretKey: user.keys.secretKey });
    return host;
  }

  private constructor(home: string, entry: string, env: Record<string, string>) {
    this.home = home;
    this.#entry = entry;
    this.#env = env;
  }

  /** From its next start on. */
  setEnvironment(env: Record<string, string>): void {
    Object.assign(this.#env, env);
  }

  /**
   * Binds to the program of the moment. A call kept in a variable still goes to the old program
   * after a restart.
   */
  get call(): Program<IdentityCommands>['call'] {
    return this.program.call.bind(this.program);
  }

  /**
   * After wallOff this names the wall at once, even before the next start.
   */
  get address(): string {
    return `http://127.0.0.1:${this.#env.SOCKET_SERVER_PORT}`;
  }

  get #databases(): string {
    return join(this.home, 'orvel', 'data', 'dbs');
  }

  /**
   * Leaves the tools of the previous run in place; restart replaces them too. The very first
   * launch has no program to stop.
   */
  async launch(death?: Death): Promise<void> {
    await this.program?.stop('SIGKILL');
    // DIE_AT is set on a copy, so a death holds for one launch and is gone at the next.
    const env = { ...this.#env, DIE_AT: death };
    this.program = await startProgram(this.#entry, { home: this.home, env, isShippedBuild: true });
  }

  async restart(death?: Death): Promise<void> {
    await this.launch(death);
    const { identity, transport } = await openCommandLine(this.home);
    this.identity = identity;
    this.#transport = transport;
    const invites = getInvitesContractDefinition();
    this.invites = createContractConsumer<InvitesContract>(invites, transport).tools;
    const notifications = getNotificationsContractDefinition();
    this.notifications = createContractConsumer<NotificationsContract>(
      notifications,
      transport,
    ).tools;
  }

  /** The tools of any contract, a package's too. Without a store's id, in the personal store. They outlive restarts. */
  tools<Tools>(contractId: string, dataContextId?: string): Tools {
    // Built anew at each use, so that the transport of the latest restart is read. Building it
    // once would tie the tools to a command line whose host is gone.
    const members = () =>
      createContractConsumerMembers(contractId, 1, this.#transport, { dataContextId });
    return lazyMembers((name) => (input: unknown) => members().tool(name)(input)) as Tools;
  }

  async connectTo(other: { address: string }): Promise<void> {
    await eventually(() => this.call('connect', other.address));
  }

  /** As behind a router: from its next start on, nobody gets through to its listener. */
  async wallOff(t: Owner): Promise<void> {
    const wall = createTcpServer((tcp) => tcp.destroy());
    await once(wall.listen(0, '127.0.0.1'), 'listening');
    t.after(() => wall.close());
    // The wall keeps this port and drops whatever connects, so whoever dials the host's address
    // ends there.
    this.#env.SOCKET_SERVER_PORT = String((wall.address() as AddressInfo).port);
  }

  /** Stops the host and copies its databases, as README says. */
  async backUp(): Promise<void> {
    // The stop is awaited before copying, so the program no longer writes to the files. The host
    // stays down until the caller restarts it.
    await this.program.stop();
    cpSync(this.#databases, `${this.#databases}-backup`, { recursive: true });
  }

  /** And the way back. The host runs again afterwards. */
  async putBackupBack(): Promise<void> {
    await this.program.stop('SIGKILL');
    // Moved away first, because copying onto an existing folder would leave newer files among the
    // restored ones.
    renameSync(this.#databases, `${this.#databases}-later`);
    cpSync(`${this.#databases}-backup`, this.#databases, { recursive: true });
    await this.restart();
  }

  /** Does what makes the host ask for its restart, and grants it. */
  async restartBy<Result>(action: () => Promise<Result>): Promise<Result> {
    const result = await action();
    // The exit alone could also be a crash, so the output has to show that a restart was asked
    // for.
    await this.program.exited;
    assert.match(this.program.output, /Asked for a restart/);
    await this.restart();
    return result;
  }
}

type Callable = Pick<Program<IdentityCommands>, 'call'>;

export async function admit(
  approver: Callable,
  groupId: string,
  joiner: Callable,
  user: PeerSetup,
  role: GroupMemberRole,
): Promise<void> {
  await joiner.call('join', await approve(approver, groupId, user, role));
}

export function approve(
  approver: Callable,
  groupId: string,
  { userId, keys }: PeerSetup,
  role: GroupMemberRole,
): Promise<GroupApproval> {
  // PeerSetup holds the secret key as well; only the public ones go to the approver.
  const { publicKey, publicBoxKey } = keys;
  return approver.call('approve', groupId, { userId, publicKey, publicBoxKey }, role);
}

/** A user's own site, where they place their anchor document. */
async function startSite(t: Owner) {
  // Clients reach the site by its IP address, so the certificate has to name that address.
  const { keyPath, certificatePath } = makeCertificate('subjectAltName=IP:127.0.0.1');
  let placed: string | undefined;
  const tls = { key: readFileSync(keyPath), cert: readFileSync(certificatePath) };
  const server = createServer(tls, ({ url }, response) => {
    // Read at each request, so a newly placed document counts at once. Until one is placed, and at
    // other paths, the answer is 404.
    const document = url === '/identity.json' ? placed : undefined;
    response.writeHead(document ? 200 : 404, { 'Cache-Control': 'max-age=0' }).end(document);
  });
  const port = await freePort();
  await once(server.listen(port, '127.0.0.1'), 'listening');
  // Closing only ends listening for new connections; those still open have to be ended too, or
  // they could hold up the process.
  t.after(() => server.close().closeAllConnections());
  return {
    certificatePath,
    anchor: { type: 'https', url: `https://127.0.0.1:${port}/identity.json` } as const,
    place(document: unknown): void {
      // A string is served as it stands, so the text from documentIn reaches the host unchanged.
      placed = typeof document === 'string' ? document : JSON.stringify(document);
    },
  };
}
