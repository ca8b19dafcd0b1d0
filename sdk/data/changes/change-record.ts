/*
 * Defines the shape of one logged change to a row and the table that stores it. The zod schema
 * gives both the ChangeRecord type and, through schemaToFields, the table's fields, so a member
 * added to the schema reaches both. ChangeTrackingTable is built on this schema and metadata.
 */
import { z } from 'zod';
import { schemaToFields, zodPeerId } from '../../orm/schema/field-schemas';
import type { ITableMetaData } from '../../orm/types';

export const changeRecordSchema = z.object({
  changeId: zodPeerId,
  transactionId: z.string().optional(),
  tableName: z.string(),
  recordId: z.string(),
  op: z.enum(['set', 'delete', 'patch-text']),
  path: z.string().describe('JSON Patch path of the changed part; "/" is the whole row'),
  value: z.any().optional(),
  createdAt: z.number().describe('Author time: the last writer wins by it'),
  appliedAt: z.number().describe('When this device stored the change and began to offer it'),
  supersededAt: z.number().optional().describe('Absent while the change is active'),
});
export type ChangeRecord = z.infer<typeof changeRecordSchema>;

/**
 * The deletion lookup in ChangeTrackingTable spells this '/' out in its SQL, so a new value here
 * must be made there too.
 */
export const WHOLE_ROW_PATH = '/';

export const changeTrackingMetaData: ITableMetaData = {
  name: 'ChangeTrackingV2',
  description: 'Change tracking table V2 with superseding support',
  primaryKeyName: 'changeId',
  localOnly: true,
  fields: schemaToFields(changeRecordSchema),
  indexes: [
    { fields: ['createdAt'] },
    { fields: ['appliedAt'] },
    { fields: ['tableName', 'recordId', 'createdAt'] },
    { fields: ['tableName', 'recordId', 'supersededAt'] },
    { fields: ['recordId', 'path'] },
    { fields: ['supersededAt', 'appliedAt', 'createdAt'] },
    { fields: ['tableName', 'supersededAt'] },
  ],
};
