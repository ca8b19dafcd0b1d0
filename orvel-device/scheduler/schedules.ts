/*
 * Defines what a stored schedule looks like and the table that holds it, indexed by due time for
 * finding the next run and by owner for listing a package's own.
 */
import { z } from 'zod';
import { defineSystemTable } from '../../sdk/data/system-table';

/**
 * `at` stays as requested, while each miss moves `dueAt` and raises `misses`: after 3 earlier
 * misses the next try comes 1000 * 2 ** 3 = 8000 ms later.
 */
const scheduleSchema = z.object({
  scheduleId: z.string(),
  dataContextId: z.string(),
  packageId: z.string(),
  contractId: z.string(),
  version: z.number(),
  toolName: z.string(),
  payload: z.string().optional().describe("The tool's argument, in serial JSON"),
  at: z.number().describe('The time that the package asked for'),
  dueAt: z.number().describe('The time of the next try: later than asked after a miss'),
  misses: z.number().describe('How often no provider was there to run it'),
  callerUserId: z
    .string()
    .optional()
    .describe('Who had it scheduled from a device of theirs. Absent for the user of this one'),
});
/**
 * Here `payload` is still text, which `wakeTool` parses just before the call.
 */
export type Schedule = z.infer<typeof scheduleSchema>;

/** The personal store holds those of every group too, so that one timer serves them all. */
export const Schedules = defineSystemTable({
  name: 'Schedules',
  description: 'Tool runs that packages have scheduled on this device.',
  primaryKeyName: 'scheduleId',
  localOnly: true,
  indexes: [{ fields: ['dueAt'] }, { fields: ['packageId', 'dataContextId', 'at'] }],
  schema: scheduleSchema,
});
