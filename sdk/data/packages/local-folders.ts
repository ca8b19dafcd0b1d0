/*
 * Declares three device-local tables: the folders that were granted, the files found in them, and
 * the places where each block of content lies. File and block rows carry a `grantId` and a path
 * relative to the granted root, so the absolute location, the mode and the revocation are found
 * only through the grant. The types are inferred from the schemas, so a schema change alters both
 * validation and typing.
 */
import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { defineSystemTable } from '../system-table';

export const localFolderGrantModeSchema = z.enum(['read', 'readwrite']);
export type LocalFolderGrantMode = z.infer<typeof localFolderGrantModeSchema>;

/**
 * Revocation is a timestamp on the row, so a grant that still exists is not necessarily active:
 * check `revokedAt` before using it.
 */
export const localFolderGrantSchema = z.object({
  grantId: zodPeerId,
  packageId: zodPeerId
    .optional()
    .describe("The package that may use it; absent for the operator's"),
  groupId: zodPeerId.describe('The group the folder is associated with'),
  absolutePath: z.string().describe('The granted root'),
  isMountPoint: z
    .boolean()
    .optional()
    .describe('A disk is mounted there; without it, the folder counts as missing'),
  mode: localFolderGrantModeSchema,
  createdAt: z.number(),
  revokedAt: z.number().optional().describe('Absent while the grant is active'),
});
export type LocalFolderGrant = z.infer<typeof localFolderGrantSchema>;

export const LocalFolderGrants = defineSystemTable({
  name: 'LocalFolderGrants',
  description: 'Device-local scoped folder grants for System Local Folders.',
  primaryKeyName: 'grantId',
  indexes: [{ fields: ['packageId'] }, { fields: ['groupId'] }],
  localOnly: true,
  schema: localFolderGrantSchema,
});
export const localFolderGrantsMetaData = LocalFolderGrants.metaData;

export const localFolderBlockSchema = z.object({
  hash: z.string().describe("Hexadecimal SHA-256 of the block's bytes"),
  size: z.number(),
});
export type LocalFolderBlock = z.infer<typeof localFolderBlockSchema>;

/**
 * Blocks store no offset. It follows from their order: after blocks of 100 and 50 bytes, the third
 * starts at 150. The inode is a string, which also holds values above 2^53 exactly.
 */
export const localFolderFileSchema = z.object({
  fileIndexId: zodPeerId,
  grantId: zodPeerId,
  relPath: z.string().describe('Relative to the root, "/"-separated, in Unicode normal form C'),
  size: z.number(),
  mtimeMs: z.number(),
  inode: z.string(),
  blocks: z.array(localFolderBlockSchema).describe("The file's content-defined blocks, in order"),
});
export type LocalFolderFile = z.infer<typeof localFolderFileSchema>;

/**
 * The unique pair allows one row per path within a grant, while two grants may each index the same
 * relative path.
 */
export const LocalFolderFiles = defineSystemTable({
  name: 'LocalFolderFiles',
  description: 'Device-local file index for System Local Folders.',
  primaryKeyName: 'fileIndexId',
  indexes: [{ fields: ['grantId', 'relPath'], unique: true }, { fields: ['grantId'] }],
  localOnly: true,
  schema: localFolderFileSchema,
});
export const localFolderFilesMetaData = LocalFolderFiles.metaData;

/**
 * One row is one occurrence of a block, with its own offset, so a reader can go from a hash to the
 * bytes without the file's block list.
 */
export const localFolderBlockRowSchema = z.object({
  blockRowId: zodPeerId,
  blockHash: z.string().describe("Hexadecimal SHA-256 of the block's bytes"),
  grantId: zodPeerId,
  relPath: z.string(),
  offset: z.number(),
  length: z.number(),
  mtimeMs: z.number().describe("The file's modification time when the block was indexed"),
});
export type LocalFolderBlockRow = z.infer<typeof localFolderBlockRowSchema>;

/**
 * The index on `blockHash` is not unique, since equal content can occur in several files or twice
 * in one.
 */
export const LocalFolderBlocks = defineSystemTable({
  name: 'LocalFolderBlocks',
  description: 'Device-local block locations for System Local Folders.',
  primaryKeyName: 'blockRowId',
  indexes: [{ fields: ['blockHash'] }, { fields: ['grantId', 'relPath'] }],
  localOnly: true,
  schema: localFolderBlockRowSchema,
});
export const localFolderBlocksMetaData = LocalFolderBlocks.metaData;
