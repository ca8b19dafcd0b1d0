// What the script that makes a kept home and the test that opens it have in common.
import { join } from 'node:path';
import { buildCli } from '../../scripts/build-cli.mjs';
import { buildWorker } from '../../scripts/build-worker.mjs';
import type { FilesTools } from '../../sdk/contracts/system/file-contents';
import type { HostToolsContract } from '../../sdk/contracts/system/host-tools';
import type { LocalFoldersTools } from '../../sdk/contracts/system/local-folders-shape';
import type { NotificationsContract } from '../../sdk/contracts/system/notifications-shape';
import type { PackagesTools } from '../../sdk/contracts/system/packages-shape';
import { FILE_CHUNK_SIZE } from '../../sdk/data/files/limits';
import type { ShapeOf } from '../../sdk/define/declare/contract';
import * as ids from '../../sdk/system/ids';
import type { Host } from '../identity/world';
import { sharedBuild } from '../support/shared-build';
import { orvel } from './garden/package.json';
import type { contract } from './garden/src/package';

/** Long enough for two chunks. */
export const PICTURE = Buffer.alloc(FILE_CHUNK_SIZE + 1, 'A');

export type Store = ReturnType<typeof storeOn>;

/** What lets a host run packages, and install its `orvel`. */
export async function gardenersEnvironment(): Promise<Record<string, string>> {
  const folder = await sharedBuild('gardeners', (resources) =>
    Promise.all([buildCli(join(resources, 'cli')), buildWorker(resources)]),
  );
  return { ORVEL_RESOURCES_DIR: folder, ORVEL_PUBLIC_DIR: folder, SHELL: '/bin/sh' };
}

/** A store as its callers see it: the personal one, unless a group is named. */
export function storeOn(host: Host, groupId?: string) {
  return {
    garden: host.tools<ShapeOf<typeof contract>['tools']>(orvel.contractId, groupId),
    packages: host.tools<PackagesTools>(ids.packagesContractId, groupId),
    files: host.tools<FilesTools>(ids.filesContractId, groupId),
    folders: host.tools<LocalFoldersTools>(ids.localFoldersContractId, groupId),
    groups: host.tools<HostToolsContract['tools']>(ids.hostToolsContractId, groupId),
    notifications: host.tools<NotificationsContract['tools']>(ids.notificationsContractId, groupId),
  };
}
