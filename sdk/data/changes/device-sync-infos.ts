import { z } from 'zod';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { defineSystemTable } from '../system-table';

export const deviceSyncInfoSchema = z.object({
  deviceId: zodPeerId,
  timestampAppliedLast: z.number().describe("How far we have read, in that device's apply time"),
});
export type DeviceSyncInfo = z.infer<typeof deviceSyncInfoSchema>;

/** One checkpoint for each other device. Losing one costs a second reading, never data. */
export const DeviceSyncInfos = defineSystemTable({
  name: 'DeviceSyncTracking',
  description: 'Sync tracking table',
  primaryKeyName: 'deviceId',
  localOnly: true,
  schema: deviceSyncInfoSchema,
});

export const deviceSyncInfoMetaData = DeviceSyncInfos.metaData;
