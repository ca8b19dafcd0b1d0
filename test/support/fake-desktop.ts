/*
 * Plays the desktop in memory: what the server asks for is recorded in public fields, and a test
 * sets other fields to choose how the user or the system answers. `installFakeDesktop` makes an
 * instance the current one, so it has to run before the tested code looks the desktop up. The app,
 * power monitor, popups and windows are event emitters, through which a test can play the system's
 * part, either by emitting or with methods such as `finishLoading`.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { setDesktop } from '../../server/desktop/current';
import type {
  AppEvents,
  BridgeHandler,
  CommandItem,
  ContextTarget,
  Desktop,
  DesktopApp,
  DesktopWindow,
  IdleState,
  Menu,
  MenuItem,
  MessageBox,
  Popup,
  PopupContent,
  PopupEvents,
  PowerEvents,
  PowerMonitor,
  ThemeSource,
  WindowEvents,
  WindowOptions,
} from '../../server/desktop/types';

/** Makes a desktop without a browser the process's own. It keeps what it is told, to be looked at. */
export function installFakeDesktop(platform: NodeJS.Platform = 'linux'): FakeDesktop {
  const desktop = new FakeDesktop(platform);
  setDesktop(desktop);
  return desktop;
}

export class FakeDesktop implements Desktop {
  readonly app: FakeApp;
  readonly power = new FakePower();
  readonly shownPopups: FakePopup[] = [];
  readonly createdWindows: FakeWindow[] = [];
  readonly handlersByChannel = new Map<string, BridgeHandler>();
  readonly shownBoxes: MessageBox[] = [];
  readonly openedUrls: string[] = [];
  readonly openedPaths: string[] = [];
  /** Why the system cannot open a path; empty while it can. */
  openPathFailure = '';
  /** The label that the user presses wherever a box has it. Other boxes are dismissed. */
  pressedButton?: string;
  /** Without one, the user cancels the folder chooser. */
  chosenFolder?: string;
  clipboardText = '';
  badgeCount = 0;
  wantsAttention = false;
  themeSource?: ThemeSource;
  menus: Menu[] = [];
  buildContextMenu?: (target: ContextTarget) => MenuItem[];

  /**
   * The nested objects use arrow functions, so `this` inside them is the desktop and not the
   * nested object.
   */
  readonly windows = {
    isHeadless: false,
    // A closed window leaves this list but stays in `createdWindows`, where a test can still look
    // at it.
    all: () => this.createdWindows.filter((window) => !window.isDestroyed),
    prepare: () => {},
    create: async (options: WindowOptions) => {
      const window = new FakeWindow(options);
      this.createdWindows.push(window);
      return window;
    },
  };
  readonly menu: Desktop['menu'] = {
    // `Object.assign` sets the field of the same name, so the parameter's name has to match the
    // field's.
    set: (menus) => Object.assign(this, { menus }),
    setContextMenu: (buildContextMenu) => Object.assign(this, { buildContextMenu }),
  };
  readonly dialog = {
    chooseFolder: async () => this.chosenFolder,
    message: async (box: MessageBox) => {
      this.shownBoxes.push(box);
      // Answers the index of the pressed button. With buttons "Keep" and "Delete" and "Delete"
      // pressed it is 1. A label the box lacks gives -1, raised to 0, and a box without buttons
      // gives 0 too, so a dismissed box answers like its first button.
      return Math.max(0, box.buttons?.indexOf(this.pressedButton ?? '') ?? 0);
    },
  };
  readonly popups = {
    show: (content: PopupContent) => {
      const popup = new FakePopup(content);
      this.shownPopups.push(popup);
      return popup;
    },
  };
  readonly taskbar: Desktop['taskbar'] = {
    setBadgeCount: (badgeCount) => Object.assign(this, { badgeCount }),
    setAttention: (wantsAttention) => Object.assign(this, { wantsAttention }),
  };
  readonly clipboard = {
    read: async () => this.clipboardText,
    write: async (clipboardText: string) => void Object.assign(this, { clipboardText }),
    clearIfUnchanged: async (text: string) => {
      // Text copied since then is left alone.
      if (this.clipboardText === text) this.clipboardText = '';
    },
  };
  readonly shell = {
    openUrl: async (url: string) => void this.openedUrls.push(url),
    openPath: async (path: string) => {
      // Noted before the answer, so a path that fails to open is listed too.
      this.openedPaths.push(path);
      return this.openPathFailure;
    },
  };
  readonly theme: Desktop['theme'] = { set: (themeSource) => Object.assign(this, { themeSource }) };

  constructor(platform: NodeJS.Platform) {
    this.app = new FakeApp(platform);
  }

  handle(channel: string, answer: BridgeHandler): void {
    // A second handler for a channel replaces the first.
    this.handlersByChannel.set(channel, answer);
  }

  /** Picks an item of the application menu in the newest window, and answers it. */
  async pick(label: string): Promise<CommandItem> {
    // Looks only at the direct items of each menu, not inside submenus. The first item with the
    // label wins.
    const item = this.menus
      .flatMap(({ items }) => items)
      .filter((item) => item !== 'separator' && 'label' in item)
      .find((item) => item.label === label);
    const window = this.createdWindows.at(-1);
    assert.ok(item && window, `No window with the item "${label}"`);
    // The mark flips before the click, so the handler reads the new state. Items without a mark
    // stay without one.
    if (item.isChecked !== undefined) item.isChecked = !item.isChecked;
    await item.click?.(item, window);
    return item;
  }
}

export class FakePower extends EventEmitter<PowerEvents> implements PowerMonitor {
  idleSeconds = 0;

  async getIdleState(thresholdSeconds: number): Promise<IdleState> {
    // The threshold itself counts as idle: with 60 seconds asked for, 60 is idle and 59 is active.
    return this.idleSeconds >= thresholdSeconds ? 'idle' : 'active';
  }

  getIdleSeconds() {
    return this.idleSeconds;
  }
}

export class FakePopup extends EventEmitter<PopupEvents> implements Popup {
  readonly content: PopupContent;
  isOpen = true;

  constructor(content: PopupContent) {
    super();
    this.content = content;
  }

  close() {
    // Set before the event, so a listener already finds the popup closed.
    this.isOpen = false;
    this.emit('close');
  }
}

export class FakeApp extends EventEmitter<AppEvents> implements DesktopApp {
  readonly name = 'Orvel';
  readonly version = '1.2.3';
  readonly isPackaged = false;
  readonly paths = {
    userData: 'user-data',
    resources: 'resources',
    page: 'index.html',
    icon: 'icon.png',
  };
  readonly platform: NodeJS.Platform;
  readonly schemes: string[] = [];
  /** What has happened at the end, in order. */
  readonly endings: string[] = [];
  /**
   * Set to false, it plays a launch while another instance holds the lock.
   */
  isLockFree = true;

  constructor(platform: NodeJS.Platform) {
    super();
    this.platform = platform;
  }

  takeInstanceLock() {
    return this.isLockFree;
  }

  async whenHandedOver() {}

  stopHearingLaunches() {}

  async registerScheme(scheme: string) {
    this.schemes.push(scheme);
  }

  quit() {
    let isHeldBack = false;
    const holdBack = () => {
      isHeldBack = true;
    };
    // `emit` runs its listeners before it returns, so a listener must call `holdBack` before its
    // first await. A later call no longer stops this quit, and a quit held back leaves no entry in
    // `endings`.
    this.emit('beforeQuit', { holdBack });
    if (!isHeldBack) this.endings.push('quit');
  }

  exit(code: number) {
    // Unlike `quit`, this asks no listener and cannot be held back.
    this.endings.push(`exit ${code}`);
  }

  relaunchAfterExit(executablePath?: string) {
    // Only notes the request. The exit is a call of its own, and `endings` shows which came first.
    this.endings.push(executablePath ? `relaunch ${executablePath}` : 'relaunch');
  }
}

/**
 * Counts for the whole process, so windows of different fake desktops never share an id.
 */
let lastWindowId = 0;

export class FakeWindow extends EventEmitter<WindowEvents> implements DesktopWindow {
  readonly id = ++lastWindowId;
  readonly options: WindowOptions;
  readonly sent: unknown[][] = [];
  isDestroyed = false;
  isFocused = false;
  isLoading = true;
  isMenuBarShown = true;
  background?: string;
  loadCount = 0;

  constructor(options: WindowOptions = { page: '', isMaximized: false }) {
    super();
    this.options = options;
  }

  /**
   * The window stays in the loading state until the test calls `finishLoading`. A reload counts as
   * well, so a load and a reload make `loadCount` 2.
   */
  async load() {
    this.isLoading = true;
    this.loadCount++;
  }

  finishLoading() {
    this.isLoading = false;
    this.emit('loaded');
  }

  reload() {
    return this.load();
  }

  async run(): Promise<unknown> {
    throw new Error('This window has no page');
  }

  async capture() {
    return undefined;
  }

  async saveImage(): Promise<string> {
    throw new Error('This window has no page');
  }

  send(...message: unknown[]) {
    // Keeps the arguments of one call together as one entry.
    this.sent.push(message);
  }

  async bringForward() {
    this.isFocused = true;
  }

  async close() {
    // Set before the event, so a listener that asks for all windows no longer gets this one.
    this.isDestroyed = true;
    this.emit('closed');
  }

  setMenuBarShown(isShown: boolean) {
    this.isMenuBarShown = isShown;
  }

  setBackground(color: string) {
    this.background = color;
  }
}
