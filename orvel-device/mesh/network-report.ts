import { z } from 'zod';
import { boundedArray } from '../../sdk/util/bounded-array';

export const NETWORK_INFO_CALL = 'net.info';

// A report may name far more devices than one can hold, but not any number: the election's work grows with their square.
const deviceIdsSchema = boundedArray(z.string().max(25), 256);

/** A device's place in the mesh of each store that it shares with the one it tells. */
export const networkReportSchema = z.object({
  connectionSlotsAvailable: z.number(),
  /** Told to the user's own devices only. */
  load: z.object({ cpuPercent: z.number(), memPercent: z.number() }).optional(),
  stores: boundedArray(
    z.object({
      store: z.string().max(25),
      connectedDeviceIds: deviceIdsSchema,
      preferredDeviceIds: deviceIdsSchema,
    }),
    1000,
  ),
});
export type NetworkReport = z.infer<typeof networkReportSchema>;
