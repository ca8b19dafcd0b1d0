import { pathToFileURL } from 'node:url';
import type { Browser } from './browser';
import type { Session } from './devtools-pipe';
import { startPageOf } from './profile';

/** An empty page without a window, for what the system lets only a page do. No package runs in it. */
export interface HiddenPage {
  readonly session: Session;
  close(): void;
}

export async function openHiddenPage(browser: Browser): Promise<HiddenPage> {
  const { pipe, profileFolder } = browser;
  const browserContextId = await browser.hiddenContext();
  const hidden = { url: 'about:blank', hidden: true, browserContextId };
  const { targetId } = await pipe.root.send('Target.createTarget', hidden);
  const close = () => pipe.root.tell('Target.closeTarget', { targetId });
  try {
    const session = await pipe.attach(targetId);
    session.once('Inspector.targetCrashed', () => {
      pipe.failCalls(session, 'the page has stopped');
      close();
    });
    // A file counts as a secure page, which alone gets the clipboard, notifications and the idle state.
    await session.send('Page.navigate', { url: pathToFileURL(startPageOf(profileFolder)).href });
    return { session, close };
  } catch (error) {
    close();
    throw error;
  }
}

/** One hidden page in the window's browser, opened on first use and again after it has gone. */
export class StandingPage {
  readonly #getBrowser: () => Browser | undefined;
  #opening: Promise<HiddenPage> | undefined;

  constructor(getBrowser: () => Browser | undefined) {
    this.#getBrowser = getBrowser;
  }

  /** The page's session; nothing while there is no window. */
  async session(): Promise<Session | undefined> {
    const browser = this.#getBrowser();
    if (!browser) return undefined;
    this.#opening ??= this.#open(browser);
    return (await this.#opening).session;
  }

  async #open(browser: Browser): Promise<HiddenPage> {
    const forget = () => {
      this.#opening = undefined;
    };
    try {
      const page = await openHiddenPage(browser);
      // A call that is never answered fails when the page or its browser ends.
      page.session.evaluate('globalThis.forever = new Promise(() => {})').catch(forget);
      return page;
    } catch (error) {
      forget();
      throw error;
    }
  }
}
