import { z } from 'zod';
import {
  LOCAL_FOLDERS_GETBLOCKS_MAX_BLOCKS,
  LOCAL_FOLDERS_GETBLOCKS_MAX_BYTES,
  LOCAL_FOLDERS_HAVE_BATCH,
} from '../../sdk/contracts/system/local-folders';
import { getGroupAuthority, isGroupMember } from '../../sdk/data/authority/authority';
import type { LocalFolderGrant } from '../../sdk/data/packages/local-folders';
import { boundedArray } from '../../sdk/util/bounded-array';
import { bufferToBytes } from '../../sdk/util/buffer';
import type { SharerDialler } from '../files/chunk-exchange';
import { answerInTurn } from '../mesh/answer-in-turn';
import type { ConnectionManager } from '../net/connection-manager';
import type { DeviceLink } from '../net/device-link';
import type { BlockIndex } from './block-index';
import { BlockPeer, GET_CALL, HAVE_CALL } from './block-peer';
import { BLOCK_HASH } from './blocks';
import type { FolderGrants } from './grants';

const requestSchema = (maxHashes: number) =>
  z.object({ groupId: z.string(), hashes: boundedArray(z.string().regex(BLOCK_HASH), maxHashes) });

const SCHEMAS_BY_CALL = {
  [HAVE_CALL]: requestSchema(LOCAL_FOLDERS_HAVE_BATCH),
  [GET_CALL]: requestSchema(LOCAL_FOLDERS_GETBLOCKS_MAX_BLOCKS),
};

/**
 * Trades blocks with the devices of a group's members. A device opts in by having an active grant
 * for the group. A refusal looks like blocks we lack, or anybody could test for a known file.
 */
export class BlockExchange {
  readonly #grants: FolderGrants;
  readonly #index: BlockIndex;
  readonly #dialSharers: SharerDialler;
  readonly #peersByLink = new Map<DeviceLink, BlockPeer>();
  readonly #stops: (() => void)[] = [];
  #manager: ConnectionManager | undefined;

  constructor(grants: FolderGrants, index: BlockIndex, dialSharers: SharerDialler) {
    this.#grants = grants;
    this.#index = index;
    this.#dialSharers = dialSharers;
  }

  /** Serves the manager's links, those of now and those to come. */
  attach(manager: ConnectionManager): void {
    this.dispose();
    this.#manager = manager;
    for (const link of manager.getLinks()) this.#serve(link);
    this.#stops.push(
      manager.onLinkOpened((link) => this.#serve(link)),
      manager.onLinkClosed((link) => this.#release(link)),
    );
  }

  /** The connected devices to ask for blocks. They are members' only, since asking gives the hashes away. */
  async peersOf(groupId: string, allowedDeviceIds?: readonly string[]): Promise<BlockPeer[]> {
    const peers: BlockPeer[] = [];
    for (const [link, peer] of [...this.#peersByLink]) {
      if (allowedDeviceIds && !allowedDeviceIds.includes(link.deviceId)) continue;
      if (await this.#isMember(link, groupId)) peers.push(peer);
    }
    return peers;
  }

  /** Dials the group's other devices: blocks are not passed on, and whoever has them may be no neighbour. */
  async dialMembers(groupId: string): Promise<void> {
    const dials = await this.#dialSharers(groupId);
    void Promise.allSettled(dials); // whoever has answered by the next round is asked then
  }

  dispose(): void {
    for (const stop of this.#stops.splice(0)) stop();
    for (const link of this.#peersByLink.keys()) this.#release(link);
    this.#manager = undefined;
  }

  #serve(link: DeviceLink): void {
    if (this.#peersByLink.has(link)) return;
    this.#peersByLink.set(link, new BlockPeer(link));
    answerInTurn(link.connection, HAVE_CALL, async (request) => {
      const { grants, hashes } = await this.#admit(link, HAVE_CALL, request);
      return grants.length > 0 ? this.#index.listedAmong(grants, hashes) : [];
    });
    answerInTurn(link.connection, GET_CALL, async (request) => {
      const { grants, hashes } = await this.#admit(link, GET_CALL, request);
      return this.#readBlocks(grants, hashes);
    });
  }

  #release(link: DeviceLink): void {
    if (!this.#peersByLink.delete(link)) return;
    for (const name of [HAVE_CALL, GET_CALL]) link.connection.removeAllListeners(name);
  }

  /** The hashes asked for, and the grants that this device may be served from. */
  async #admit(link: DeviceLink, name: keyof typeof SCHEMAS_BY_CALL, request: unknown) {
    const { data } = SCHEMAS_BY_CALL[name].safeParse(request);
    if (!data) throw new Error(`Malformed ${name} request`);
    const { groupId, hashes } = data;
    const isMember = await this.#isMember(link, groupId);
    return { grants: isMember ? await this.#grants.ofGroup(groupId) : [], hashes };
  }

  async #readBlocks(grants: LocalFolderGrant[], hashes: string[]): Promise<(Uint8Array | null)[]> {
    const contents: (Uint8Array | null)[] = [];
    let byteCount = 0;
    for (const hash of hashes) {
      const bytes = grants.length > 0 ? await this.#index.readBlock(grants, hash) : undefined;
      byteCount += bytes?.length ?? 0;
      if (byteCount > LOCAL_FOLDERS_GETBLOCKS_MAX_BYTES) break;
      contents.push(bytes ? bufferToBytes(bytes) : null);
    }
    return contents;
  }

  /** Asked for every call, since roles change. That a group is open to the public is not enough. */
  async #isMember({ device }: DeviceLink, groupId: string): Promise<boolean> {
    const manager = this.#manager;
    if (!manager || !(await manager.directory.storeIdsReadableBy(device)).includes(groupId)) {
      return false;
    }
    const { userContext } = manager;
    if (groupId === userContext.userId) return true;
    return isGroupMember(await getGroupAuthority(userContext, groupId), device);
  }
}
