/*
 * Provides the desktop's windows, menus, dialogs, clipboard and popups by way of a browser
 * process. Creating a window hands it a host, through which it asks for a browser: the one
 * prepared ahead, if there is one, or else a new one, once the previous has closed. Menu settings
 * and bridge handlers are kept here and shared with the window by reference, so they outlast it.
 * Quitting aborts what is under way, then closes the popups, then the browser.
 */
import { join } from 'node:path';
import { Browser } from './browser/browser';
import { hasNoDisplay } from './browser/command';
import { StandingPage } from './browser/hidden-page';
import { NoWindowError } from './browser/no-window-error';
import { busPopups } from './system/bus-popups';
import { Clipboard } from './system/clipboard';
import { chooseFolder } from './system/folder-chooser';
import { launcherEntry } from './system/launcher-entry';
import { pagePopups } from './system/page-popups';
import { Popups } from './system/popups';
import { watchPower } from './system/power';
import { ProcessApp } from './system/process-app';
import { openPath, openUrl } from './system/shell';
import type { BridgeHandler, Desktop, MessageBox, WindowOptions } from './types';
import { BrowserWindow, type WindowHost } from './window/browser-window';
import type { MenuSettings } from './window/menus';
import { DISMISSED } from './window/message-boxes';

/** The desktop made of the user's Chromium, Chrome or Edge. It has one window at a time. */
export class BrowserDesktop implements Desktop {
  /**
   * Fields are set up in the order they are written: the app and this page must precede the power
   * watch and the popups, which take them at once. The callbacks read fields further down, so they
   * may run only after construction.
   */
  readonly #standingPage = new StandingPage(() => this.#windowBrowser());
  readonly app = new ProcessApp(() => this.#closeForGood());
  readonly clipboard = new Clipboard((use) => this.#withBrowser(use));
  readonly power = watchPower(this.#standingPage);
  readonly popups = new Popups([busPopups(this.app.paths), pagePopups(this.#standingPage)]);
  readonly taskbar = launcherEntry();
  readonly shell = { openUrl, openPath };
  readonly windows = {
    isHeadless: process.env.ORVEL_HEADLESS === 'true' || hasNoDisplay(),
    all: () => (this.#window ? [this.#window] : []),
    prepare: () => this.#prepareBrowser(),
    create: (options: WindowOptions) => this.#createWindow(options),
  };
  readonly dialog = {
    // Without a window there is nobody to ask, so the box counts as dismissed.
    message: async (box: MessageBox) => this.#window?.boxes.show(box) ?? DISMISSED,
    chooseFolder: () => chooseFolder(this.#quitting.signal),
  };
  readonly menu: Desktop['menu'] = {
    set: (menus) => this.#changeMenus({ menus }),
    setContextMenu: (buildContextMenu) => this.#changeMenus({ buildContextMenu }),
  };
  readonly theme: Desktop['theme'] = { set: (theme) => this.#changeMenus({ theme }) };

  readonly #handlersByChannel = new Map<string, BridgeHandler>();
  /**
   * Changed in place and never replaced, because an open window holds this same object.
   */
  readonly #menuSettings: MenuSettings = { menus: [], buildContextMenu: () => [], theme: 'system' };
  readonly #quitting = new AbortController();
  /**
   * The latest launch, be it pending, done or failed. It is not cleared when the browser closes.
   */
  #browser?: Promise<Browser>;
  /** Started ahead of the first window, which has not taken it yet. */
  #preparedBrowser?: Promise<Browser>;
  #window?: BrowserWindow;

  handle(channel: string, answer: BridgeHandler): void {
    this.#handlersByChannel.set(channel, answer);
  }

  async #createWindow(options: WindowOptions): Promise<BrowserWindow> {
    if (this.#window) throw new Error('A window is open already');
    const host: WindowHost = {
      menuSettings: this.#menuSettings,
      handlersByChannel: this.#handlersByChannel,
      startBrowser: () => this.#startBrowser(),
    };
    this.#window = await BrowserWindow.open(options, host);
    // The window is forgotten before the event goes out, so a listener can create the next one
    // straight away. While the app is ending, the event is withheld.
    return this.#window.once('closed', () => {
      this.#window = undefined;
      if (!this.app.isEnding) this.app.emit('windowAllClosed');
    });
  }

  #prepareBrowser(): void {
    // Once a browser has been launched, preparing does nothing, so it helps the first window only.
    if (this.#browser !== undefined) return;
    this.#preparedBrowser = this.#launchBrowser();
    // Keeps a failed launch from being an unhandled rejection while no window waits for it. The
    // stored promise still rejects for the window that takes it.
    this.#preparedBrowser.catch(() => {});
  }

  async #startBrowser(): Promise<Browser> {
    const prepared = this.#preparedBrowser;
    // Cleared at once, so that it is handed out a single time. If it failed, the next call
    // launches afresh.
    this.#preparedBrowser = undefined;
    if (prepared !== undefined) return prepared;
    // Both use the same profile, so the old browser must be gone first, or the new one would defer
    // to it.
    await this.#closeBrowser();
    return this.#launchBrowser();
  }

  async #launchBrowser(): Promise<Browser> {
    // A browser that finds its profile in use defers to the one using it.
    const { DB_NAME } = process.env;
    // Encoding keeps the name a single folder: "a/b" gives "window-a%2Fb".
    const profile = DB_NAME ? `window-${encodeURIComponent(DB_NAME)}` : 'window';
    // Stored before the wait, so that closing also finds a browser that is still starting.
    this.#browser = Browser.start(join(this.app.paths.userData, profile), this.#quitting.signal);
    return (await this.#browser).on('processGone', (gone) => this.app.emit('processGone', gone));
  }

  /** Runs `use` with the window's browser, or a spare one: a copied secret is cleared after the window has gone. */
  async #withBrowser<Result>(use: (browser: Browser) => Promise<Result>): Promise<Result> {
    const browser = this.#windowBrowser();
    if (browser) return use(browser);
    // A profile of its own keeps the spare from deferring to the window's browser. It is not given
    // the quitting signal, so quitting does not abort its start.
    const spare = await Browser.start(join(this.app.paths.userData, 'clipboard'));
    return use(spare).finally(() => spare.close());
  }

  #windowBrowser(): Browser | undefined {
    const page = this.#window?.page;
    // A window may outlive its page. The browser of an ended page is not offered, and callers must
    // cope with undefined.
    return page?.state === 'ended' ? undefined : page?.browser;
  }

  async #closeForGood(): Promise<void> {
    // Comes first because the launch and the folder chooser hold this signal, and closing the
    // browser waits for a pending launch to settle.
    this.#quitting.abort(new NoWindowError('it is quitting'));
    // Popups go before the browser, as some of them are shown through a page in it.
    await this.popups.closeAll();
    await this.#closeBrowser();
  }

  async #closeBrowser(): Promise<void> {
    // A launch that failed has left nothing to close, so its error is dropped here. Whoever asked
    // for the browser gets it.
    const browser = await this.#browser?.catch(() => undefined);
    await browser?.close();
  }

  #changeMenus(change: Partial<MenuSettings>): void {
    // Only the keys given are replaced: a new theme leaves the menus alone. Without a window the
    // settings wait here for the next one.
    Object.assign(this.#menuSettings, change);
    this.#window?.drawMenus();
  }
}
