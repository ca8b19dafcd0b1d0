/*
 * Keeps a browser's window on one local HTML file and follows that page's life. prepare() attaches
 * a session, has document requests paused and registers a script for the main world and one for an
 * isolated "far" world; this must be done before load() navigates. Protocol events then move the
 * state through loading and loaded to crashed or ended. Messages from far worlds are parsed and
 * emitted together with the world they came from, through which the host can answer.
 */
import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import { environmentSetting } from '../../../sdk/util/environment';
import { PAGE_SETTINGS } from '../../../shared/desktop-bridge';
import type { Browser } from '../browser/browser';
import type { Protocol, Session } from '../browser/devtools-pipe';
import farWorldScript from '../page/isolated-world.ts?script';
import nearWorldScript from '../page/main-world.ts?script';
import type { ToHost, ToPage } from '../page/messages';
import type { ProcessEnd } from '../types';
import { answerTopFrame, isAddressOf } from './navigation-guard';
import { parsePageMessage } from './page-messages';

/**
 * Ties together the injected script, its binding and the contexts that #followWorlds accepts, so
 * all three have to use the same name.
 */
const FAR_WORLD = 'desktop';

/** The far world of one document. What is posted after the document has gone reaches nobody. */
export interface PageWorld {
  /** The top frame, showing the window's own page. */
  readonly isOwn: boolean;
  post(message: ToPage): void;
}

interface PageEvents {
  message: [message: ToHost, from: PageWorld];
  loaded: [];
  /** The document is no more: reloaded, crashed or closed. */
  left: [];
  /**
   * Follows a crash of the page or an unclean end of the browser. After the first the page can be
   * loaded again; after the second its state stays 'ended'.
   */
  gone: [end: ProcessEnd];
  closed: [];
}

/** The facts that the page has to know before its first script runs. */
function hostFacts() {
  const settings = PAGE_SETTINGS.map((name) => [name, environmentSetting(name)]);
  return { platform: process.platform, settings: Object.fromEntries(settings) };
}

/** The content of a browser's window, with the bridge in it, and held to one page. */
export class LockedPage extends EventEmitter<PageEvents> {
  readonly browser: Browser;
  readonly session: Session;
  readonly #path: string;
  /**
   * Holds the far worlds of inner frames too, by context id.
   */
  readonly #worldsById = new Map<number, PageWorld>();
  #ownWorld?: PageWorld;
  /**
   * Has to be current when a far world appears, because #addWorld reads it once to settle isOwn.
   */
  #showsOwnPage = false;
  #state: 'empty' | 'loading' | 'loaded' | 'crashed' | 'ended' = 'empty';

  static async prepare(browser: Browser, path: string): Promise<LockedPage> {
    const session = await browser.pipe.attach(browser.windowTargetId);
    const page = new LockedPage(browser, session, path);
    // Awaited as a whole, so that no document loads without interception, binding and scripts. The
    // braces around the main world's script keep hostFacts in a block: that script can read it,
    // while the page's own scripts find no such global.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      session.send('Runtime.addBinding', { name: 'desktopSend', executionContextName: FAR_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: FAR_WORLD,
        source: farWorldScript,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `{ const hostFacts = ${JSON.stringify(hostFacts())}; ${nearWorldScript} }`,
      }),
    ]);
    return page;
  }

  private constructor(browser: Browser, session: Session, path: string) {
    super();
    this.browser = browser;
    this.session = session;
    this.#path = path;
    // Listeners are attached before prepare() enables the protocol's domains, so the first events
    // are not missed.
    this.#followDocuments();
    this.#followWorlds();
    this.#followEnds();
  }

  get state() {
    return this.#state;
  }

  get ownWorld(): PageWorld | undefined {
    return this.#ownWorld;
  }

  async load(): Promise<void> {
    const url = pathToFileURL(this.#path).href;
    const { errorText } = await this.session.send('Page.navigate', { url });
    // A failed navigation is reported in the answer's errorText, so it is turned into an error
    // here.
    if (errorText) throw new Error(`The window could not load ${this.#path}: ${errorText}`);
  }

  /** A page's top frame has the id of the page itself. */
  #isTopFrame(frameId: string | undefined): boolean {
    return frameId === this.browser.windowTargetId;
  }

  #followDocuments(): void {
    const { session } = this;
    session.on('Fetch.requestPaused', (paused) => {
      // Documents of inner frames load as usual; only the top frame is answered from the file.
      if (!this.#isTopFrame(paused.frameId)) {
        session.tell('Fetch.continueRequest', { requestId: paused.requestId });
        return;
      }
      // A request for any other address is refused and leaves the present document in place, so
      // the state must not change for it.
      if (isAddressOf(this.#path, paused.request.url)) this.#state = 'loading';
      void answerTopFrame(session, paused, this.#path);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (this.#isTopFrame(frame.id)) this.#onNewDocument(frame);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      // Waiting for the own world as well means that whoever hears 'loaded' can post to the page
      // at once.
      if (!this.#isTopFrame(frameId) || this.#state !== 'loading' || !this.#ownWorld) return;
      this.#state = 'loaded';
      this.emit('loaded');
    });
  }

  #onNewDocument({ url, unreachableUrl }: Protocol.Page.Frame): void {
    // Limits the way back to one load for each departure from the own page. A browser's error
    // page, known by unreachableUrl, is left standing, as loading from there could fail again and
    // again.
    const wasOwnPage = this.#showsOwnPage;
    this.#showsOwnPage = isAddressOf(this.#path, url);
    if (this.#showsOwnPage) {
      this.#state = 'loading';
      // Empties the history, by which "back" would lead to whatever the window showed before.
      if (!wasOwnPage) this.once('loaded', () => this.session.tell('Page.resetNavigationHistory'));
    } else if (wasOwnPage && !unreachableUrl) {
      // "about:blank" and "blob:" ask for no document, so they can only be undone.
      this.#state = 'loading';
      this.load().catch((error) => console.error('The window has left its page:', error));
    }
  }

  #followWorlds(): void {
    const { session } = this;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === FAR_WORLD) this.#addWorld(context);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      // The end of an inner frame's world removes just its entry; that of the own world means the
      // whole document has gone.
      if (this.#worldsById.get(executionContextId)?.isOwn) this.#forgetDocument();
      this.#worldsById.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => this.#forgetDocument());
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      // A call from a context that is no longer known is ignored.
      const world = this.#worldsById.get(executionContextId);
      if (world) this.emit('message', parsePageMessage(payload), world);
    });
  }

  #addWorld({ id, uniqueId, auxData }: Protocol.Runtime.ExecutionContextDescription): void {
    const world: PageWorld = {
      isOwn: this.#isTopFrame(auxData?.frameId) && this.#showsOwnPage,
      // Plain ids are used again by the next process: a late answer could reach a stranger.
      post: (message) =>
        this.session.tell('Runtime.callFunctionOn', {
          functionDeclaration: '(message) => desktopReceive(message)',
          uniqueContextId: uniqueId,
          arguments: [{ value: message }],
        }),
    };
    this.#worldsById.set(id, world);
    if (world.isOwn) this.#ownWorld = world;
  }

  #forgetDocument(): void {
    this.#worldsById.clear();
    // Several events can report the end of the same document; 'left' is emitted for the first
    // alone.
    if (!this.#ownWorld) return;
    this.#ownWorld = undefined;
    // 'crashed' and 'ended' are set before this method is called and have to survive it.
    if (this.#state === 'loaded') this.#state = 'loading';
    this.emit('left');
  }

  #followEnds(): void {
    const { pipe, ended, windowTargetId } = this.browser;
    pipe.root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      if (targetId !== windowTargetId) return;
      // Set before 'left' and 'gone' go out, so that their listeners already see a stopped page.
      this.#state = 'crashed';
      this.#forgetDocument();
      pipe.failCalls(this.session, 'the page has stopped');
      this.emit('gone', { reason: status, exitCode: errorCode });
    });
    pipe.root.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === windowTargetId) this.#end();
    });
    void ended.then((end) => this.#end(end.reason === 'clean-exit' ? undefined : end));
  }

  #end(crash?: ProcessEnd): void {
    // The target's end and the browser's end can both arrive. The first decides between 'gone' and
    // 'closed', and the second does nothing.
    if (this.#state === 'ended') return;
    this.#state = 'ended';
    this.#forgetDocument();
    if (crash) this.emit('gone', crash);
    else this.emit('closed');
  }
}
