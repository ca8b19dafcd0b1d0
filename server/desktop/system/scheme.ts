import { execFile } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { sleep } from '../../../sdk/util/timers';
import type { AppPaths } from '../types';

export interface SchemeHandler {
  scheme: string;
  name: string;
  /** The program to start, and its arguments. The link that was clicked is added as the last one. */
  command: string[];
  paths: AppPaths;
}

/** How long registering waits before it runs the system's tools: they would hold up the start of the packages. */
const START_MS = 10_000;

const run = promisify(execFile);

export function registerScheme(handler: SchemeHandler): Promise<void> {
  if (process.platform === 'win32') return registerOnWindows(handler);
  if (process.platform === 'darwin') return registerOnMac(handler);
  return registerOnLinux(handler);
}

/** The entry also gives the window its name and icon in the taskbar. */
async function registerOnLinux({ scheme, name, command, paths }: SchemeHandler): Promise<void> {
  const dataHome = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const folder = join(dataHome, 'applications');
  const [entry, mimeType] = [`${scheme}.desktop`, `x-scheme-handler/${scheme}`];
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    `TryExec=${command[0]}`, // the entry outlives an uninstall, and the menu then leaves it out
    `Icon=${paths.icon}`,
    `StartupWMClass=${name}`,
    `MimeType=${mimeType};`,
    'Categories=Office;',
    'Terminal=false',
  ];
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, entry), `${lines.join('\n')}\n`);
  await sleep(START_MS);
  await run('xdg-mime', ['default', entry, mimeType]);
}

/** Quotes an argument that needs it, and no other: the reader built into `xdg-open` doesn't understand quotes. */
function quoteForDesktopEntry(argument: string): string {
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument;
  const escaped = argument.replace(/["`$\\]/g, '\\$&');
  return `"${escaped.replaceAll('\\', '\\\\').replaceAll('%', '%%')}"`;
}

async function registerOnWindows({ scheme, name, command }: SchemeHandler): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const line = [...command, '%1'].map((argument) => `"${argument}"`).join(' ');
  await run('reg', ['add', key, '/ve', '/d', `URL:${name}`, '/f']);
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f']);
}

/** Makes an application bundle, since nothing else can own a scheme there. It starts us with the link. */
async function registerOnMac({ scheme, name, command, paths }: SchemeHandler): Promise<void> {
  const bundle = join(paths.userData, `${name} Links.app`);
  const line = [...command.map((argument) => JSON.stringify(argument)), 'theLink']
    .map((argument) => `quoted form of ${argument}`)
    .join(' & " " & ');
  const script = `on open location theLink
    do shell script ${line} & " >/dev/null 2>&1 &"
  end open location`;
  const urlTypes = JSON.stringify([{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }]);
  const properties = join(bundle, 'Contents', 'Info.plist');
  await run('osacompile', ['-o', bundle, '-e', script]);
  await run('plutil', ['-replace', 'CFBundleURLTypes', '-json', urlTypes, properties]);
  await run('codesign', ['--force', '--sign', '-', bundle]);
  await run('open', ['-g', bundle]); // its first start makes it known to the system
}
