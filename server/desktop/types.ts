import type { EventEmitter } from 'node:events';

/** All that the host may ask of the desktop. Nothing outside this folder knows how it is done. */
export interface Desktop {
  readonly app: DesktopApp;
  readonly windows: {
    /** Whether there is no screen on which a person could see a window. */
    readonly isHeadless: boolean;
    all(): DesktopWindow[];
    /** Begins the slow part of the first `create`, which reports what went wrong in it. */
    prepare(): void;
    /** The window is empty until `load`. Fails with `NoWindowError` where none can be shown. */
    create(options: WindowOptions): Promise<DesktopWindow>;
  };
  readonly menu: {
    set(menus: Menu[]): void;
    /** Sets what builds the menu of a right click. Without an item, none is shown. */
    setContextMenu(build: (target: ContextTarget) => MenuItem[]): void;
  };
  readonly dialog: {
    /** Answers the index of the chosen button. */
    message(box: MessageBox): Promise<number>;
    /** The system's own chooser. Nothing when the user cancels. */
    chooseFolder(): Promise<string | undefined>;
  };
  readonly clipboard: {
    read(): Promise<string>;
    write(text: string): Promise<void>;
    /** Empties it, unless it holds something other than `text` by now. */
    clearIfUnchanged(text: string): Promise<void>;
  };
  readonly power: PowerMonitor;
  readonly popups: { show(content: PopupContent): Popup };
  /** The application's icon in a dock or taskbar. Only Linux lets us mark it. */
  readonly taskbar: { setBadgeCount(count: number): void; setAttention(isOn: boolean): void };
  readonly shell: {
    /** Web and mail links only. */
    openUrl(url: string): Promise<void>;
    /** Opens a file or folder with its default application. Answers why it could not; else "". */
    openPath(path: string): Promise<string>;
  };
  readonly theme: { set(source: ThemeSource): void };
  /** Answers the page's requests on one channel of the bridge. */
  handle(channel: string, answer: BridgeHandler): void;
}

/** `sender` is absent unless the top frame asks, and asks while it shows the window's own page. */
export type BridgeHandler = (sender: DesktopWindow | undefined, ...args: unknown[]) => unknown;

export type ThemeSource = 'system' | 'light' | 'dark';

export interface PowerMonitor extends EventEmitter<PowerEvents> {
  /** Whether the user is at the machine; "unknown" without a window. Screen locks are told from the first call on. */
  getIdleState(thresholdSeconds: number): Promise<IdleState>;
  /** The seconds without input; 0 for less than a minute, and when that is not known. */
  getIdleSeconds(): number;
}

export interface PowerEvents {
  suspend: [];
  resume: [];
  lock: [];
  unlock: [];
}

export type IdleState = 'active' | 'idle' | 'locked' | 'unknown';

export interface PopupContent {
  title: string;
  /** Plain text. */
  body: string;
  /** A critical one stays until it is dismissed. */
  urgency: 'low' | 'normal' | 'critical';
  isSilent: boolean;
}

export interface Popup extends EventEmitter<PopupEvents> {
  close(): void;
}

/** The two ends of a popup. One that could not be shown is closed. */
export interface PopupEvents {
  click: [];
  close: [];
}

export interface DesktopApp extends EventEmitter<AppEvents> {
  readonly name: string;
  readonly version: string;
  readonly platform: NodeJS.Platform;
  /** Installed from a release, not run from a checkout. */
  readonly isPackaged: boolean;
  readonly paths: AppPaths;
  /** Takes the lock, unless another process holds it. Our command line is then handed over before we quit. */
  takeInstanceLock(): boolean;
  /** Fails if that process does not answer. */
  whenHandedOver(): Promise<void>;
  /** Leaves later launches unheard, on the way out: they then wait for our end, and start the application anew. */
  stopHearingLaunches(): void;
  /** Has the system start this program for links of the scheme. */
  registerScheme(scheme: string): Promise<void>;
  /** Asks `beforeQuit`, and unless held back closes the window and ends the process. */
  quit(): void;
  /** Ends the process without asking anybody. */
  exit(code: number): void;
  relaunchAfterExit(executablePath?: string): void;
}

export interface AppPaths {
  /** The desktop's own files for this user. The stores are not among them. */
  readonly userData: string;
  /** The folder of all that the application carries beside its code, such as the command-line tool. */
  readonly resources: string;
  readonly page: string;
  readonly icon: string;
}

export interface AppEvents {
  beforeQuit: [request: { holdBack(): void }];
  windowAllClosed: [];
  secondInstance: [argv: string[]];
  processGone: [process: ProcessEnd & { type: string; name?: string }];
}

export interface ProcessEnd {
  /** Why it ended, such as "crashed" or "killed"; "clean-exit" when nothing went wrong. */
  reason: string;
  exitCode: number | 'unknown';
}

export interface WindowOptions {
  /** The path of the one page that the window will ever show. */
  page: string;
  /** Maximises the window, which otherwise merely has the size of the work area. */
  isMaximized: boolean;
}

export interface DesktopWindow extends EventEmitter<WindowEvents> {
  /** The window's own id, which no other ever has. */
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly isFocused: boolean;
  readonly isLoading: boolean;
  /** A hidden bar still comes out for the Alt key. */
  readonly isMenuBarShown: boolean;
  /** Starts the page from its beginning, also after a crash. `loaded` follows. */
  load(): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  /** Runs an expression as if the user had caused it, waits for it, and answers a copy. */
  run(script: string): Promise<unknown>;
  /** Answers nothing when there is nothing to see. */
  capture(options?: CaptureOptions): Promise<Capture | undefined>;
  /** Reaches a page that has loaded. It keeps a message until it listens to the channel. */
  send(channel: string, ...args: unknown[]): void;
  /** Restores it when minimised, and gives it the focus. */
  bringForward(): Promise<void>;
  close(): Promise<void>;
  setMenuBarShown(isShown: boolean): void;
  /** Sets the colour, as "#rrggbb", that is seen where the page paints nothing. */
  setBackground(color: string): void;
  /** Puts a picture of the page among the user's downloads, and answers its path. */
  saveImage(url: string): Promise<string>;
}

export interface WindowEvents {
  loaded: [];
  closed: [];
  pageGone: [end: ProcessEnd];
  unresponsive: [];
  responsive: [];
  /** The devices that a page may choose from, told again as the list grows. */
  bluetoothDevices: [devices: BluetoothDevice[], choose: (deviceId: string) => void];
}

export interface BluetoothDevice {
  id: string;
  name: string;
}

export interface CaptureOptions {
  format?: 'png' | 'jpeg';
  /** A JPEG's quality, from 0 to 100. */
  quality?: number;
  maxWidth?: number;
}

/** Sizes are in the display's own pixels. */
export interface Capture {
  data: Buffer;
  width: number;
  height: number;
}

export interface Menu {
  label: string;
  items: MenuItem[];
}

export type MenuItem = 'separator' | { role: MenuRole; isDisabled?: boolean } | CommandItem;

export interface CommandItem {
  label: string;
  /** The keys that choose the item, such as "Ctrl+Q". */
  shortcut?: string;
  isDisabled?: boolean;
  /** Makes it a checkbox. It has flipped when `click` is called, and `click` may flip it back. */
  isChecked?: boolean;
  click?(item: CommandItem, window: DesktopWindow): unknown;
}

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'minimize'
  | 'zoom'
  | 'close';

/** The part of the page that lies under a right click. */
export interface ContextTarget {
  isEditable: boolean;
  hasSelection: boolean;
  linkUrl?: string;
  imageUrl?: string;
}

export interface MessageBox {
  type: 'info' | 'warning' | 'error';
  title: string;
  message: string;
  detail: string;
  /** "OK" alone unless given. The first is the default, and the answer of a dismissed box. */
  buttons?: string[];
}
