/*
 * Makes a Debian package for the kind of machine it runs on. It lays out the installed files in a
 * temporary folder: the build, native modules, the running Node.js, guides, a start script, a
 * desktop entry and licences. The control file comes after these because it states their size, and
 * `dpkg-deb` then packs the whole. The temporary folder is removed even when a step throws.
 */
import { execFileSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { licenceTexts } from './licences';
import { copyNativeModules } from './native-modules';

const INSTALL_FOLDER = '/opt/orvel';
const DEBIAN_ARCHITECTURES: Record<string, string> = { x64: 'amd64', arm64: 'arm64' };

export interface DebianPackageOptions {
  distFolder: string;
  outFolder: string;
  version: string;
  maintainer: string;
  /** Variables that the installed application always has. */
  settings: Record<string, string>;
  compression?: 'xz' | 'none';
}

/** The build with its native libraries and this very Node.js, whose code cache it holds. Answers the file. */
export function buildDebianPackage(options: DebianPackageOptions): string {
  const { distFolder, outFolder, version, settings, compression = 'xz' } = options;
  const architecture = DEBIAN_ARCHITECTURES[process.arch];
  if (process.platform !== 'linux' || !architecture)
    throw new Error('A release can be made only on Linux, for x64 or arm64.');
  // Version 1.2.0 on x64 gives `orvel_1.2.0_amd64.deb`.
  const file = join(outFolder, `orvel_${version}_${architecture}.deb`);
  const root = mkdtempSync(join(tmpdir(), 'orvel-release-'));
  // `join` keeps even the absolute `/opt/orvel` below the temporary root, where `resolve` would
  // lead to the real folder.
  const write = (path: string, text: string, mode?: number) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text, { mode });
  };
  try {
    const application = join(root, INSTALL_FOLDER);
    cpSync(distFolder, application, { recursive: true, filter: (path) => !path.endsWith('.map') });
    copyNativeModules(application);
    copyNode(join(application, 'bin'));
    for (const guide of ['README.md', 'docs'])
      cpSync(guide, join(application, guide), { recursive: true });
    cpSync(
      join(distFolder, 'public/images/orvel-512x512.png'),
      join(root, 'usr/share/icons/hicolor/512x512/apps/orvel.png'),
    );
    write(
      `${INSTALL_FOLDER}/package.json`,
      JSON.stringify({ name: 'orvel', version, type: 'module' }),
    );
    // The host's launcher looks for this file one folder above its own and lays `settings` over
    // the environment.
    write(`${INSTALL_FOLDER}/release.json`, JSON.stringify({ settings }, null, 2));
    write(
      'usr/bin/orvel-desktop',
      `#!/bin/sh\nexec ${INSTALL_FOLDER}/bin/node ${INSTALL_FOLDER}/server/main.js "$@"\n`,
      0o755,
    );
    write('usr/share/applications/orvel.desktop', DESKTOP_ENTRY);
    write('usr/share/doc/orvel/copyright', licenceTexts());
    // The size is taken before `write` runs, so it covers all the files above but not the control
    // file.
    write('DEBIAN/control', controlFile(options, architecture, sizeInKiB(root)));
    // The capital X gives execution only to folders and to files that already have it, such as the
    // start script. Under a mask of 077 that script was written as 700, and becomes 755 here.
    execFileSync('chmod', ['-R', 'u=rwX,go=rX', root]); // whatever the builder's mask is
    mkdirSync(outFolder, { recursive: true });
    execFileSync('dpkg-deb', ['--root-owner-group', `-Z${compression}`, '--build', root, file]);
    return file;
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

/** Copies this Node.js with its licence, which an archive and a system package keep in different places. */
function copyNode(folder: string): void {
  const program = realpathSync(process.execPath);
  cpSync(program, join(folder, 'node'));
  const licence = ['../LICENSE', '../share/doc/nodejs/copyright']
    .map((path) => join(dirname(program), path))
    .find((path) => existsSync(path));
  if (licence) cpSync(licence, join(folder, 'LICENSE'));
}

/**
 * `du` prints the number, a tab and the path; `parseInt` stops at the tab.
 */
function sizeInKiB(folder: string): number {
  return Number.parseInt(execFileSync('du', ['-sk', folder], { encoding: 'utf8' }), 10);
}

const DESKTOP_ENTRY = `[Desktop Entry]
Type=Application
Name=Orvel
Comment=Work together, offline first
Exec=orvel-desktop %u
Icon=orvel
StartupWMClass=Orvel
MimeType=x-scheme-handler/orvel;
Categories=Office;
Terminal=false
`;

function controlFile(
  { version, maintainer }: DebianPackageOptions,
  architecture: string,
  installedKiB: number,
): string {
  // Node.js reports the C library it runs on, which becomes the least version to install: built on
  // 2.36, the package asks for `libc6 (>= 2.36)`.
  const { header } = process.report.getReport() as { header: { glibcVersionRuntime: string } };
  return `Package: orvel
Version: ${version}
Architecture: ${architecture}
Maintainer: ${maintainer}
Installed-Size: ${installedKiB}
Section: utils
Priority: optional
Depends: libc6 (>= ${header.glibcVersionRuntime}), libstdc++6, libgcc-s1, chromium | google-chrome-stable | microsoft-edge-stable, gnome-keyring | libpam-kwallet5 | keepassxc, default-dbus-session-bus | dbus-session-bus, xdg-utils, pkexec | policykit-1
Recommends: zenity
Suggests: git, nodejs, npm
Description: offline-first, peer-to-peer collaboration for people and AI agents
 You hold your own keys. Your data lives in encrypted stores on your own
 devices, which synchronise directly with each other.
`;
}
