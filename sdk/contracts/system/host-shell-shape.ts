/**
 * Types the calls by which a caller inspects and drives the application's window, and uses its
 * shell. A caller reads the capabilities first, since a host may support only some tools, and then
 * takes selectors from `inspectUI` to pass to the clicking, typing and scrolling tools.
 */
export interface HostShellContract {
  tools: HostShellTools;
}

export interface HostShellTools {
  getCapabilities(): Promise<{ capabilities: HostShellCapabilities }>;

  inspectUI(input?: { includeRects?: boolean }): Promise<UIStateSnapshot>;
  clickUI(input: { selector: string }): Promise<UIActionResult>;
  setUIText(input: UITextInput): Promise<UIActionResult>;
  scrollUI(input?: UIScrollInput): Promise<UIActionResult>;
  reloadUI(input?: { ignoreCache?: boolean }): Promise<{ reloaded: boolean }>;
  screenshot(input?: ScreenshotInput): Promise<Screenshot>;

  quitApp(): Promise<{ quitting: boolean }>;
  restartApp(): Promise<{ restarting: boolean }>;
  open(input: { target: string }): Promise<{ opened: 'browser' | 'path' }>;
  openInEditor(input: { path: string }): Promise<{ editor: string }>;
  /**
   * `clearsAfterMs` concerns secret values, which are removed from the clipboard again; for other
   * values there is no such delay to report.
   */
  copyVariableToClipboard(input: {
    persistentVarId: string;
    groupId?: string;
  }): Promise<{ copied: boolean; clearsAfterMs?: number }>;
}

/** All false, and without a name, on a host that has no shell. */
export interface HostShellCapabilities {
  name?: string;
  ui: boolean;
  screenshot: boolean;
  lifecycle: boolean;
  open: boolean;
  clipboard: boolean;
}

export interface UIStateSnapshot {
  url: string;
  title: string;
  route?: string;
  text: string;
  elements: UIElementSnapshot[];
}

export interface UIElementSnapshot {
  tag: string;
  selector: string;
  text?: string;
  type?: string;
  /** What the field holds, unless it is for a password. */
  value?: string;
  placeholder?: string;
  href?: string;
  disabled?: boolean;
  /**
   * Filled in on request, through `includeRects`.
   */
  rect?: { x: number; y: number; width: number; height: number };
}

/**
 * An action that couldn't be performed is reported as a value, so check `success` even when the
 * promise resolves.
 */
export interface UIActionResult {
  success: boolean;
  error?: string;
}

export interface UITextInput {
  selector: string;
  text: string;
  clear?: boolean;
  pressEnter?: boolean;
}

/**
 * Scrolling is given either as offsets in `x` and `y` or as a `direction` with an `amount`.
 * Without a `selector` the page itself scrolls.
 */
export interface UIScrollInput {
  selector?: string;
  x?: number;
  y?: number;
  direction?: string;
  amount?: number;
}

export interface ScreenshotInput {
  /** Anything but "jpeg" gives a PNG. */
  format?: string;
  maxWidth?: number;
}

export interface Screenshot {
  mimeType: 'image/png' | 'image/jpeg';
  width: number;
  height: number;
  /** Standard base64, with padding. */
  data: string;
}
