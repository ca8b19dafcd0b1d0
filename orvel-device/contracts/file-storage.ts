import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import { getFileStorageContractDefinition } from '../../sdk/contracts/system/file-storage';
import type { FileStorageContract } from '../../sdk/contracts/system/file-storage-shape';
import { AccessLevel } from '../../sdk/system/levels';
import { getDeviceRuntime } from '../runtime/device-runtime';

export function provideFileStorage(): void {
  provideSystemContract<FileStorageContract>(getFileStorageContractDefinition, (dataContext) => {
    const { files } = getDeviceRuntime(dataContext.userContext);
    return {
      tools: {
        getStatus: { accessLevel: AccessLevel.Reader, run: () => files.getStatus() },
        listFiles: {
          accessLevel: AccessLevel.Reader,
          run: (options) => files.listFiles(dataContext.dataContextId, options),
        },
        collect: { accessLevel: AccessLevel.Owner, run: (options) => files.collect(options) },
        reindex: { accessLevel: AccessLevel.Owner, run: () => files.reindex() },
        migrate: { accessLevel: AccessLevel.Owner, run: () => files.migrate() },
        removeLegacyChunks: {
          accessLevel: AccessLevel.Self,
          run: () => files.removeLegacyChunks(),
        },
      },
    };
  });
}
