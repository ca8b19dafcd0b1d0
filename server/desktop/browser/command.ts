import { accessSync, constants } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { NoWindowError } from './no-window-error';
import { startPageOf } from './profile';

export const NO_DISPLAY = 'there is no display to show it on';

const FLAGS = [
  '--remote-debugging-pipe', // never a port, which every program on the machine could reach
  '--class=Orvel',
  '--no-first-run',
  '--no-default-browser-check',
  '--password-store=basic',
  '--use-mock-keychain',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-extensions',
  '--disable-sync',
  '--disable-hang-monitor',
  '--hide-crash-restore-bubble',
  '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication',
  '--enable-features=WebBluetooth',
  // Saves parsing the page's whole script twice more at the first line that it logs.
  '--js-flags=--no-enable-lazy-source-positions',
];

/**
 * The command that starts the user's browser as our window. `ORVEL_BROWSER` names another browser,
 * `ORVEL_BROWSER_FLAGS` adds to its command line, and `ORVEL_HEADLESS=true` needs no display.
 */
export function browserCommand(profileFolder: string): { program: string; args: string[] } {
  const { ORVEL_HEADLESS, ORVEL_BROWSER_FLAGS } = process.env;
  const isHeadless = ORVEL_HEADLESS === 'true';
  if (!isHeadless && hasNoDisplay()) throw new NoWindowError(NO_DISPLAY);
  const args = [
    ...FLAGS,
    `--app=${pathToFileURL(startPageOf(profileFolder))}`,
    `--user-data-dir=${profileFolder}`,
    // In app mode the browser has no shortcuts of its own, nor "Save as PDF" when a package prints. Over an open
    // list of choices, or a question of the browser, the page hears no key, and Ctrl+W would end the application
    // with all that is typed in it. A browser that does not know the mode ignores it.
    ...(isHeadless ? ['--headless=new', '--screen-info={1280x800}'] : ['--force-app-mode']),
    // The browser refuses to start its sandbox as root. The second flag hides its warning of that.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...(ORVEL_BROWSER_FLAGS ? ORVEL_BROWSER_FLAGS.trim().split(/\s+(?=--)/) : []),
  ];
  return { program: findBrowser(), args };
}

export function hasNoDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  return process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY;
}

export function findBrowser(): string {
  const { ORVEL_BROWSER, PATH = '' } = process.env;
  const found = (ORVEL_BROWSER ? [ORVEL_BROWSER] : usualBrowsers())
    .flatMap((name) =>
      /[\\/]/.test(name)
        ? resolve(name)
        : PATH.split(delimiter).map((folder) => join(folder, name)),
    )
    .find(isProgram);
  if (found) return found;
  throw new NoWindowError('install Chromium, Chrome or Edge, or name one in ORVEL_BROWSER');
}

function usualBrowsers(): string[] {
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  if (process.platform === 'win32') {
    const folders = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'].flatMap(
      (variable) => process.env[variable] ?? [],
    );
    return [
      'Google/Chrome/Application/chrome.exe',
      'Chromium/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
    ].flatMap((path) => folders.map((folder) => join(folder, path)));
  }
  return [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'microsoft-edge',
  ];
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
