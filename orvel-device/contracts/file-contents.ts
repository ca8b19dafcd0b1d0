import type { DataContext } from '../../sdk/context/data-context';
import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import {
  type FilesContract,
  getFilesContractDefinition,
} from '../../sdk/contracts/system/file-contents';
import { AccessLevel } from '../../sdk/system/levels';
import { ContextFiles } from '../files/context-files';

// A save in pieces outlives the endpoint that it began on.
const filesByDataContext = new WeakMap<DataContext, ContextFiles>();

export function provideFiles(): void {
  provideSystemContract<FilesContract>(getFilesContractDefinition, (dataContext) => {
    const files = filesByDataContext.get(dataContext) ?? new ContextFiles(dataContext);
    filesByDataContext.set(dataContext, files);
    return {
      tools: {
        read: {
          accessLevel: AccessLevel.Reader,
          run: (range, { callerPackageId }) => files.read(range, callerPackageId),
        },
        // biome-ignore lint/plugin: not a table
        save: { accessLevel: AccessLevel.Writer, run: (file) => files.save(file) },
        startSave: {
          accessLevel: AccessLevel.Writer,
          run: (file, { callerPackageId }) => ({
            sessionId: files.startSave(file, callerPackageId),
          }),
        },
        appendSave: {
          accessLevel: AccessLevel.Writer,
          run: async ({ sessionId, bytes }, { callerPackageId }) => ({
            bytesWritten: await files.appendSave(sessionId, bytes, callerPackageId),
          }),
        },
        finishSave: {
          accessLevel: AccessLevel.Writer,
          run: ({ sessionId }, { callerPackageId }) => files.finishSave(sessionId, callerPackageId),
        },
        cancelSave: {
          accessLevel: AccessLevel.Writer,
          run: async ({ sessionId }, { callerPackageId }) => ({
            cancelled: await files.cancelSave(sessionId, callerPackageId),
          }),
        },
      },
    };
  });
}
