/*
 * Serves the reading and saving of file contents in one data context, passing each call on to the
 * ContextFiles of that context. Reading asks for a reader, everything else for a writer. The
 * caller's package id goes along with reads and with each step of a save in pieces, so that a
 * session answers only to the package that began it.
 */
import type { DataContext } from '../../sdk/context/data-context';
import {
  provideSystemContract,
  readerTool,
  writerTool,
} from '../../sdk/contracts/provider/system-provider';
import {
  type FilesContract,
  getFilesContractDefinition,
} from '../../sdk/contracts/system/file-contents';
import { ContextFiles } from '../files/context-files';

// A save in pieces outlives the endpoint that it began on.
const filesByDataContext = new WeakMap<DataContext, ContextFiles>();

export function provideFiles(): void {
  provideSystemContract<FilesContract>(getFilesContractDefinition, (dataContext) => {
    // Reuses the instance of an earlier endpoint, because the open sessions live in it; a new one
    // would not know their ids.
    const files = filesByDataContext.get(dataContext) ?? new ContextFiles(dataContext);
    filesByDataContext.set(dataContext, files);
    return {
      tools: {
        read: readerTool((range, { callerPackageId }) => files.read(range, callerPackageId)),
        // biome-ignore lint/plugin: not a table
        save: writerTool((file) => files.save(file)),
        startSave: writerTool((file, { callerPackageId }) => ({
          sessionId: files.startSave(file, callerPackageId),
        })),
        appendSave: writerTool(async ({ sessionId, bytes }, { callerPackageId }) => ({
          bytesWritten: await files.appendSave(sessionId, bytes, callerPackageId),
        })),
        finishSave: writerTool(({ sessionId }, { callerPackageId }) =>
          files.finishSave(sessionId, callerPackageId),
        ),
        cancelSave: writerTool(async ({ sessionId }, { callerPackageId }) => ({
          cancelled: await files.cancelSave(sessionId, callerPackageId),
        })),
      },
    };
  });
}
