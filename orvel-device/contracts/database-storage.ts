/*
 * Offers the device's storage as system tools for listing, vacuuming and purging databases. The
 * storage comes from the runtime of the user, and each tool hands its work on to it. Lists of ids
 * are checked first, so a malformed one throws before the storage is called.
 */
import {
  ownerTool,
  provideSystemContract,
  readerTool,
  selfTool,
} from '../../sdk/contracts/provider/system-provider';
import {
  getStorageContractDefinition,
  type StorageContract,
} from '../../sdk/contracts/system/database-storage';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideStorage(): void {
  provideSystemContract<StorageContract>(getStorageContractDefinition, ({ userContext }) => {
    const { storage } = getDeviceRuntime(userContext);
    return {
      tools: {
        getStorage: readerTool(async () => ({ databases: await storage.list() })),
        vacuum: ownerTool(async ({ dataContextIds }) => ({
          databases: await storage.vacuum(idList('dataContextIds', dataContextIds)),
        })),
        purgeRemovedGroups: selfTool(({ groupIds, orphans = false }) =>
          storage.purge(idList('groupIds', groupIds), orphans),
        ),
      },
    };
  });
}

/** Reads a list of ids. Throws at any other value, which must not be taken for "all". */
function idList(name: string, value: unknown): string[] | undefined {
  // Undefined means that the caller chose nothing, and stays distinct from an empty list: [] is
  // returned as [], while ['a', 1] throws.
  if (value === undefined) return undefined;
  if (Array.isArray(value) && value.every((id) => typeof id === 'string')) return value;
  throw new Error(`${name} must be a list of ids`);
}
