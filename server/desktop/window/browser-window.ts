/*
 * Presents a browser process as one application window. Opening starts a browser, prepares a
 * locked page in it and sizes the window; the constructor then subscribes to that page, whose
 * events become window events, menu drawing, message boxes or handler calls. When the browser has
 * ended, load() puts a new browser and page in place of the old ones and subscribes again, so
 * holders of the window keep the same object. Once 'closed' has been emitted the window stays
 * destroyed and is not reopened.
 */
import { EventEmitter, once } from 'node:events';
import type { Browser } from '../browser/browser';
import type { ToHost } from '../page/messages';
import { openUrl } from '../system/shell';
import type {
  BridgeHandler,
  Capture,
  CaptureOptions,
  DesktopWindow,
  WindowEvents,
  WindowOptions,
} from '../types';
import { answerBridgeRequest, bridgeMessage } from './bridge';
import { capturePage } from './capture';
import { fillWorkArea, getWindowState, setWindowState } from './frame';
import { watchForHangs } from './hang-watch';
import { LockedPage, type PageWorld } from './locked-page';
import { type MenuSettings, WindowMenus } from './menus';
import { WindowBoxes } from './message-boxes';
import { parseBridgeRequest } from './page-messages';
import { saveImage } from './save-image';

export interface WindowHost {
  readonly menuSettings: MenuSettings;
  readonly handlersByChannel: ReadonlyMap<string, BridgeHandler>;
  startBrowser(): Promise<Browser>;
}

let lastId = 0;

/** A browser in app mode as the application's window. It outlives a crash of that browser. */
export class BrowserWindow extends EventEmitter<WindowEvents> implements DesktopWindow {
  readonly id = ++lastId;
  readonly boxes = new WindowBoxes();
  readonly #options: WindowOptions;
  readonly #host: WindowHost;
  readonly #menus: WindowMenus;
  #page: LockedPage;
  #reopening?: Promise<void>;
  #isDestroyed = false;
  #isFocused = false;
  #isMenuBarShown = true;
  #background?: string;

  static async open(options: WindowOptions, host: WindowHost): Promise<BrowserWindow> {
    return new BrowserWindow(await openPage(options, host), options, host);
  }

  private constructor(page: LockedPage, options: WindowOptions, host: WindowHost) {
    super();
    this.#options = options;
    this.#host = host;
    this.#menus = new WindowMenus(this, host.menuSettings);
    this.#page = page;
    this.#follow(page);
  }

  get page(): LockedPage {
    return this.#page;
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get isFocused(): boolean {
    return this.#isFocused;
  }

  get isLoading(): boolean {
    // Everything but 'loaded' counts as loading, a crashed or ended page included.
    return this.#page.state !== 'loaded';
  }

  get isMenuBarShown(): boolean {
    return this.#isMenuBarShown;
  }

  async load(): Promise<void> {
    // Only an ended page needs a new browser; a crashed one navigates again in the browser it has.
    // A destroyed window must not come back, so its call goes to the old page.
    if (this.#page.state !== 'ended' || this.#isDestroyed) return this.#page.load();
    // Calls that find the page still ended share one promise, or each would start a browser of its
    // own. It is cleared on failure too, so that a later load can try again.
    this.#reopening ??= this.#reopen().finally(() => {
      this.#reopening = undefined;
    });
    return this.#reopening;
  }

  async reload({ ignoreCache = false } = {}): Promise<void> {
    if (this.#hasStopped) await this.load();
    else await this.#page.session.send('Page.reload', { ignoreCache });
  }

  async run(script: string): Promise<unknown> {
    if (this.#hasStopped) throw new Error("The window's page has stopped");
    return this.#page.session.evaluate(script);
  }

  async capture(options: CaptureOptions = {}): Promise<Capture | undefined> {
    // The answer is undefined for a stopped page as well as for a picture that failed or took too
    // long.
    return this.#hasStopped ? undefined : capturePage(this.#page.session, options);
  }

  send(channel: string, ...args: unknown[]): void {
    // Nothing is queued: with no document of the window's own page present, the message is
    // dropped.
    this.#page.ownWorld?.post(bridgeMessage({ channel, args }));
  }

  async bringForward(): Promise<void> {
    // An ended page has no window left to raise, so a new one is opened instead.
    if (this.#page.state === 'ended') return this.load();
    const page = this.#page;
    if ((await getWindowState(page)) === 'minimized') await setWindowState(page, 'normal');
    await page.browser.pipe.root.send('Target.activateTarget', {
      targetId: page.browser.windowTargetId,
    });
  }

  async close(): Promise<void> {
    // An ended page emits no further 'closed', so waiting for one here would never finish.
    if (this.#page.state === 'ended') return this.#onClosed();
    const { pipe, windowTargetId } = this.#page.browser;
    pipe.root.tell('Target.closeTarget', { targetId: windowTargetId });
    await once(this, 'closed');
  }

  setMenuBarShown(isShown: boolean): void {
    this.#isMenuBarShown = isShown;
    this.drawMenus();
  }

  drawMenus(): void {
    this.#menus.draw(this.#page);
  }

  setBackground(color: string): void {
    this.#background = color;
    // The digits after "#" are read as bytes: "#1e90ff" gives r 30, g 144 and b 255.
    const [r = 0, g = 0, b = 0] = Buffer.from(color.slice(1), 'hex');
    this.#page.session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }

  saveImage(url: string): Promise<string> {
    return saveImage(this.#page.session, url);
  }

  get #hasStopped(): boolean {
    return this.#page.state === 'crashed' || this.#page.state === 'ended';
  }

  async #reopen(): Promise<void> {
    this.#page = await openPage(this.#options, this.#host);
    // Subscribed before the load, so that its 'loaded' and 'message' events are heard. The
    // background was set on the old session and has to be sent again to the new one.
    this.#follow(this.#page);
    if (this.#background) this.setBackground(this.#background);
    await this.#page.load();
  }

  #follow(page: LockedPage): void {
    page.on('message', (message, from) => {
      // An event listener has no caller to reject to, so failures, including messages that do not
      // parse, end in the log.
      this.#take(message, from).catch((error) => console.error('A window command failed:', error));
    });
    page.on('loaded', () => this.emit('loaded'));
    // Boxes not yet drawn stay open and wait for the next document's 'ready'.
    page.on('left', () => this.boxes.dismissDrawn());
    page.on('gone', (end) => this.emit('pageGone', end));
    page.on('closed', () => this.#onClosed());
    // The listener may choose a device much later. The choice goes to the page that prompted, even
    // if the window has since moved on to another.
    page.session.on('DeviceAccess.deviceRequestPrompted', ({ id, devices }) => {
      this.emit('bluetoothDevices', devices, (deviceId) =>
        page.session.tell('DeviceAccess.selectPrompt', { id, deviceId }),
      );
    });
    page.session.tell('DeviceAccess.enable');
    // The watch begins at once: watchForHangs runs here, and the function it returns is what the
    // browser's end calls to stop the timer.
    void page.browser.ended.then(watchForHangs(page, (change) => this.emit(change)));
  }

  async #take(message: ToHost, from: PageWorld): Promise<void> {
    // Bridge requests are taken from every far world, with the handler told whose they are. The
    // other commands count only when they come from the window's own page.
    if (message.type === 'bridge') {
      const request = parseBridgeRequest(message.text);
      return answerBridgeRequest(request, from, this, this.#host.handlersByChannel);
    }
    if (!from.isOwn) return;
    switch (message.type) {
      case 'ready':
        // A new document starts with neither menus nor boxes, so both are sent as soon as it can
        // receive them.
        this.drawMenus();
        return this.boxes.drawIn(from);
      case 'focus':
        this.#isFocused = message.isFocused;
        return;
      case 'link':
        return openUrl(message.url);
      case 'context':
        return this.#menus.showContextMenu(this.#page, message.target, message.at);
      case 'pick':
        return this.#menus.pick(this.#page, message.itemId);
      case 'answer':
        return this.boxes.answer(message.boxId, message.button);
    }
  }

  #onClosed(): void {
    // Both the page's 'closed' event and close() lead here, but listeners hear of it once. The
    // flag is set before the event, so a listener that calls load() cannot reopen the window.
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#isFocused = false;
    this.boxes.dismissAll();
    this.emit('closed');
  }
}

async function openPage(options: WindowOptions, host: WindowHost): Promise<LockedPage> {
  const browser = await host.startBrowser();
  try {
    const page = await LockedPage.prepare(browser, options.page);
    // The browser may have maximised the window by itself, as it was last. Doing so again would make it shrink and grow.
    if (options.isMaximized && (await getWindowState(page)) === 'maximized') return page;
    await fillWorkArea(page, options.isMaximized);
    return page;
  } catch (error) {
    // No window object exists yet to own this browser, so it would be left running if it were not
    // closed here.
    await browser.close();
    throw error;
  }
}
