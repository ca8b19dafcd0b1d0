import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import type { Browser } from '../browser/browser';
import type { Session } from '../browser/devtools-pipe';
import { openHiddenPage } from '../browser/hidden-page';

// The hidden page's own global: the scripts below run there.
declare const navigator: {
  clipboard: { readText(): Promise<string>; writeText(text: string): Promise<void> };
};

/** Lends a running browser for the time of `use`. */
export type BrowserLoan = <Result>(use: (browser: Browser) => Promise<Result>) => Promise<Result>;

/** The system's clipboard, reached through a hidden page: a secret never passes the one where packages run. */
export class Clipboard {
  readonly #withBrowser: BrowserLoan;
  readonly #turns = new KeyedQueue();

  constructor(withBrowser: BrowserLoan) {
    this.#withBrowser = withBrowser;
  }

  read(): Promise<string> {
    return this.#run(() => navigator.clipboard.readText(), '');
  }

  write(text: string): Promise<void> {
    return this.#run((copied) => navigator.clipboard.writeText(copied), text);
  }

  clearIfUnchanged(text: string): Promise<void> {
    return this.#run(async (copied) => {
      if ((await navigator.clipboard.readText()) === copied)
        await navigator.clipboard.writeText('');
    }, text);
  }

  #run<Value>(script: (text: string) => Promise<Value>, text: string): Promise<Value> {
    return this.#turns.run('clipboard', () =>
      this.#withBrowser((browser) => inHiddenPage(browser, (page) => page.run(script, text))),
    );
  }
}

async function inHiddenPage<Result>(
  browser: Browser,
  use: (page: Session) => Promise<Result>,
): Promise<Result> {
  const { session, close } = await openHiddenPage(browser);
  try {
    // The page must seem to have the focus, or it is not given the clipboard.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    return await use(session);
  } finally {
    close();
  }
}
