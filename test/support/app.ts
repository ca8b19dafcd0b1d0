// The real application for tests of screens: a host process with its own keychain and its own
// window, signed in. The test drives that very window, and finds controls by role and name.
import assert from 'node:assert/strict';
import { chromium, type Page, type WebSocketRoute } from 'playwright-core';
import { deferred } from '../../sdk/util/deferred';
import type { AppCommands } from './app-commands';
import { hostEnvironment, windowEnvironment } from './application';
import { openCommandLine } from './command-line';
import { eventually, GIVE_UP_MS } from './eventually';
import { freePort } from './free-port';
import { startKeyring } from './keyring';
import type { PeerSetup } from './peer-commands';
import { newUser } from './peers';
import { type Program, startProgram } from './program';
import { scratchFolder } from './scratch';

export interface AppOptions {
  /** The user's display name. */
  name?: string;
  /** The `user` of another app, to be a second device of theirs. */
  user?: PeerSetup;
  /** Stops at the first run's screen. */
  isSignedOut?: boolean;
  /** A host program that serves `appCommands` and more. */
  entry?: string;
  env?: Record<string, string>;
  /** Added to the browser's command line, such as a `FakeCamera`'s. */
  browserFlags?: string;
}

let pageBuild: ReturnType<typeof windowEnvironment> | undefined;

/** It takes seconds, so share one among the tests of a file, and `stop` it in `after`. */
export async function startApp<Served extends AppCommands = AppCommands>(
  options: AppOptions = {},
): Promise<App<Served>> {
  const {
    name = 'Ada Lovelace',
    user = newUser(),
    entry = 'test/support/programs/app-host.ts',
  } = options;
  pageBuild ??= windowEnvironment();
  const [window, host, keyring, debuggingPort] = await Promise.all([
    pageBuild,
    hostEnvironment(),
    startKeyring(),
    freePort(),
  ]);
  const flags = `${window.ORVEL_BROWSER_FLAGS} --remote-debugging-port=${debuggingPort} ${options.browserFlags ?? ''}`;
  const env = { ...window, ...host, ...keyring, ORVEL_BROWSER_FLAGS: flags, ...options.env };
  const home = scratchFolder();

  async function launch(): Promise<Running<Served>> {
    const program = await startProgram<Served>(entry, { home, env, isShippedBuild: true });
    return { program, page: await attach(program as Program<AppCommands>, debuggingPort) };
  }

  const first = await launch();
  if (options.isSignedOut) return new App(user, first, launch);
  const { identity } = await openCommandLine(home);
  await identity.signIn({ userId: user.userId, secretKey: user.keys.secretKey });
  await (first.program as Program<AppCommands>).call('introduce', name);
  const app = new App(user, first, launch);
  await app.reload();
  return app;
}

interface Running<Served extends AppCommands> {
  program: Program<Served>;
  page: Page;
}

export class App<Served extends AppCommands = AppCommands> {
  readonly user: PeerSetup;
  readonly #launch: () => Promise<Running<Served>>;
  #running: Running<Served>;

  constructor(user: PeerSetup, running: Running<Served>, launch: () => Promise<Running<Served>>) {
    this.user = user;
    this.#running = running;
    this.#launch = launch;
  }

  /** The window. A restart makes another, so don't keep it across one. */
  get page(): Page {
    return this.#running.page;
  }

  /** The host's process: its commands, its home and what it has printed. */
  get host(): Program<Served> {
    return this.#running.program;
  }

  button(name: string | RegExp) {
    return this.page.getByRole('button', { name, exact: true });
  }

  link(name: string | RegExp) {
    return this.page.getByRole('link', { name, exact: true });
  }

  /** A field for text, by its label. */
  field(name: string) {
    return this.page.getByRole('textbox', { name, exact: true });
  }

  /** Waits until the text is on show. Hidden tabs don't count. */
  async see(text: string | RegExp): Promise<void> {
    await this.page.getByText(text).filter({ visible: true }).first().waitFor();
  }

  /** Waits until the list of groups or people has these rows: "AA | Ann Archer | Contact". */
  untilListed(rows: string[]): Promise<void> {
    return eventually(async () => {
      const texts = await this.page.locator('a.list-group-item').allInnerTexts();
      assert.deepEqual(
        texts.map((text) => text.replace(/\n+/g, ' | ')),
        rows,
      );
    });
  }

  async goTo(route: string): Promise<void> {
    await this.page.evaluate(`void OrvelUI.mainContentPath(${JSON.stringify(route)})`);
  }

  /** Waits until a script in the page gives this value. */
  until(script: string, expected: unknown): Promise<void> {
    return eventually(async () => assert.deepEqual(await this.page.evaluate(script), expected));
  }

  /** Does something that reloads the window, as a switch of group does, and waits for the shell. */
  async reloadBy(action: () => Promise<unknown>): Promise<void> {
    await Promise.all([this.page.waitForEvent('load'), action()]);
    await this.#waitForShell();
  }

  reload(): Promise<void> {
    return this.reloadBy(() => this.page.reload());
  }

  /** Reloads the window with its link to the host in the test's hands. */
  async takeLink(): Promise<{ cut(): Promise<void>; restore(): void }> {
    let outage: ReturnType<typeof deferred<void>> | undefined;
    let ends: WebSocketRoute[] = [];
    await this.page.routeWebSocket(/127\.0\.0\.1/, async (socket) => {
      await outage?.promise;
      ends = [socket, socket.connectToServer()];
    });
    await this.reload();
    return {
      async cut() {
        outage = deferred();
        await Promise.all(ends.map((end) => end.close()));
      },
      restore() {
        outage?.resolve();
      },
    };
  }

  /** Quits once the window's settings are stored, and starts again on the same data. */
  async restart(): Promise<void> {
    await this.page.evaluate('OrvelSDK.waitForVariableWrites()');
    await this.stop();
    await this.startAgain();
  }

  /** For a host that has ended, or is about to. */
  async startAgain(): Promise<void> {
    await this.host.exited;
    this.#running = await this.#launch();
    await this.#waitForShell();
  }

  async stop(): Promise<void> {
    await this.host.stop();
  }

  #waitForShell(): Promise<void> {
    return this.page
      .getByRole('button', { name: /^Current group: /, includeHidden: true })
      .waitFor();
  }
}

async function attach(program: Program<AppCommands>, debuggingPort: number): Promise<Page> {
  await program.call('whenLoaded');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`);
  const page = browser.contexts()[0]?.pages()[0] ?? assert.fail('The browser shows no page');
  page.setDefaultTimeout(GIVE_UP_MS);
  await page.setViewportSize({ width: 1280, height: 800 });
  return page;
}
