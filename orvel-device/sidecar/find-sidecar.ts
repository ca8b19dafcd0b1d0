import { existsSync } from 'node:fs';
import { join } from 'node:path';

export interface SidecarFolders {
  /** Where an installed application carries it. */
  resourcesDir?: string;
  /** Where `make local` puts it. */
  devBinDir: string;
}

export function findSidecarBinary({ resourcesDir, devBinDir }: SidecarFolders): string | undefined {
  return [resourcesDir, join(devBinDir, sidecarPlatformDir()), devBinDir]
    .flatMap((folder) => (folder ? join(folder, sidecarBinaryName()) : []))
    .find((path) => existsSync(path));
}

/** The sidecar's file name, the same on every platform: it is a script, which the application's own executable runs. */
export function sidecarBinaryName(): string {
  return 'orvel-webrtc.cjs';
}

export function sidecarPlatformDir(): string {
  return `${process.platform}-${process.arch}`;
}
