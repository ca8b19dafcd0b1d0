/*
 * Serves the state and upkeep of the device's file storage, taken from the runtime of the user
 * context. Only the listing is narrowed to the data context of the caller; the other tools act
 * without one. Readers may look, owners may collect, reindex and migrate, and removing legacy
 * chunks is kept to selfTool.
 */
import {
  ownerTool,
  provideSystemContract,
  readerTool,
  selfTool,
} from '../../sdk/contracts/provider/system-provider';
import { getFileStorageContractDefinition } from '../../sdk/contracts/system/file-storage';
import type { FileStorageContract } from '../../sdk/contracts/system/file-storage-shape';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideFileStorage(): void {
  provideSystemContract<FileStorageContract>(getFileStorageContractDefinition, (dataContext) => {
    const { files } = getDeviceRuntime(dataContext.userContext);
    return {
      tools: {
        getStatus: readerTool(() => files.getStatus()),
        listFiles: readerTool((options) => files.listFiles(dataContext.dataContextId, options)),
        collect: ownerTool((options) => files.collect(options)),
        reindex: ownerTool(() => files.reindex()),
        migrate: ownerTool(() => files.migrate()),
        removeLegacyChunks: selfTool(() => files.removeLegacyChunks()),
      },
    };
  });
}
