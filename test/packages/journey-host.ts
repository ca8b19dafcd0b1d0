// The whole application with its window, whose user can also be admitted to a group.
import '../../server/main';
import { getUserContext } from '../../sdk/context/current';
import { getChunkStore } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { GroupMembers } from '../../sdk/data/groups/members';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { memberCommands } from '../support/member-commands';

const heldBackByHash = new Map<string, Uint8Array>();

async function chunksOf(groupId: string) {
  const store = await getChunkStore();
  return store.ofStore?.(groupId) ?? store;
}

async function listChunks(fileIds: string[], groupId: string): Promise<string[]> {
  const files = Files((await getUserContext()).getDataContext(groupId));
  const rows = await Promise.all(fileIds.map((fileId) => files.get(fileId)));
  return rows.flatMap((file) => file?.chunkHashes ?? []);
}

const commands = {
  ...memberCommands,
  ...appCommands,

  /** Adds items to a list that was made from the template, in the personal store. */
  async fillList(packageId: string, count: number): Promise<void> {
    const { tableContainer } = (await getUserContext()).userDataContext;
    const items = Array.from({ length: count }, (_, index) => {
      return { itemId: newid(), title: `Item ${index}`, isDone: index % 2 === 0 };
    });
    await tableContainer.getTable(`Items_${packageId}`).bulkSave(items);
  },

  /** As an agent does, or another device. */
  async renameItem(packageId: string, title: string, newTitle: string): Promise<void> {
    const { tableContainer } = (await getUserContext()).userDataContext;
    const items = tableContainer.getTable(`Items_${packageId}`);
    await items.save({ ...(await items.findOne({ title }))!, title: newTitle });
  },

  /** Whether this device could open any of its personal apps on its own. */
  async hasAllFiles(): Promise<boolean> {
    const files = await Files((await getUserContext()).userDataContext).list();
    const chunks = await getChunkStore();
    const isHere = files.flatMap(({ chunkHashes = [] }) =>
      chunkHashes.map((hash) => chunks.has(hash)),
    );
    return !(await Promise.all(isHere)).includes(false);
  },

  /** As if this device were still fetching these files: it has their rows, and not yet what is in them. */
  async holdBack(fileIds: string[], groupId: string): Promise<void> {
    const chunks = await chunksOf(groupId);
    for (const hash of await listChunks(fileIds, groupId)) {
      heldBackByHash.set(hash, (await chunks.get(hash))!);
    }
    await (await getChunkStore()).delete([...heldBackByHash.keys()], Infinity);
  },

  async release(groupId: string): Promise<void> {
    const chunks = await chunksOf(groupId);
    for (const [hash, bytes] of heldBackByHash) await chunks.put(hash, bytes);
    heldBackByHash.clear();
  },

  async setRole(groupId: string, userId: string, role: GroupMemberRole): Promise<void> {
    const members = GroupMembers((await getUserContext()).getDataContext(groupId));
    const member = await members.get(deterministicGroupMemberId(groupId, userId));
    await members.signAndSave({ ...member!, role });
  },
};
export type JourneyCommands = typeof commands;

serveCommands(commands);
