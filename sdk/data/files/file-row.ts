import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { derivedRowId, isDerivedRowId } from '../derived-row-id';

export const filesTableName = 'Files';

export const fileSchema = z.object({
  fileId: zodPeerId.describe('Derived from the content; older rows may carry any other id'),
  name: z.string().describe("The file's name"),
  fileSize: z.number().describe('Size in bytes'),
  fileHash: z.string().describe('The hash of the list of chunk hashes'),
  mimeType: z.string().optional().describe('The MIME type; empty when there is none'),
  chunkHashes: z.array(z.string()).optional().describe('The chunk hashes in order'),
  keep: z.boolean().optional().describe('Never collected, even when nothing references it'),
});
export type FileRow = z.infer<typeof fileSchema>;

type FileContent = Pick<FileRow, 'fileHash' | 'fileSize' | 'name' | 'mimeType'>;

const BUNDLE_NAMES = [
  /^[0-9a-z]{25}-(?:package|routes|uis)\.bundle\.js$/,
  /^.+\.(?:package|routes|uis)\.[0-9a-z]{25}\.js$/,
];

/** Makes the row's id from the file, so that one file saved on two devices is one row. */
export function fileIdFor(file: FileContent & { keep: boolean }): string {
  const { fileHash, fileSize, name, mimeType, keep } = file;
  return derivedRowId(filesTableName, [fileHash, fileSize, name, mimeType ?? '', keep]);
}

export function isLegacyFileId(fileId: string): boolean {
  return !isDerivedRowId(fileId);
}

/** Whether the file was saved to be kept. A release without the `keep` column drops it, but the id still tells. */
export function isKeptFile(file: FileRow): boolean {
  if (isLegacyFileId(file.fileId)) return true;
  if (typeof file.keep === 'boolean') return file.keep;
  return file.fileId !== fileIdFor({ ...file, keep: false });
}

export function isLegacyBundleFile(file: FileRow): boolean {
  return isLegacyFileId(file.fileId) && hasBundleName(file);
}

/** A package bundle that the system stores for itself. No other file is saved again or deleted. */
export function isRuntimeBundleFile(file: FileRow): boolean {
  if (isLegacyBundleFile(file)) return true;
  return hasBundleName(file) && file.mimeType === 'application/javascript' && !isKeptFile(file);
}

export function isCollectableFile(file: FileRow): boolean {
  return isRuntimeBundleFile(file) || !isKeptFile(file);
}

export function isSameFile(one: FileRow, other: FileRow): boolean {
  return (
    one.fileId === other.fileId &&
    one.name === other.name &&
    one.fileSize === other.fileSize &&
    one.fileHash === other.fileHash &&
    (one.mimeType ?? '') === (other.mimeType ?? '') &&
    isKeptFile(one) === isKeptFile(other) &&
    JSON.stringify(one.chunkHashes ?? []) === JSON.stringify(other.chunkHashes ?? [])
  );
}

function hasBundleName({ name }: FileRow): boolean {
  return BUNDLE_NAMES.some((pattern) => pattern.test(name));
}
