/*
 * Defines the table of named value types, each of which holds its structure in the same schema
 * form that tools use.
 */
import { z } from 'zod';
import { zodPeerId } from '../orm/schema/field-schemas';
import { defineSystemTable } from './system-table';
import { ioSchema } from './tools/tools';

/**
 * A type needs a name and a schema; the description and icon may be absent, so readers must handle
 * both cases.
 */
export const peerTypeSchema = z.object({
  peerTypeId: zodPeerId,
  name: z.string().describe("The type's name"),
  description: z.string().optional(),
  schema: ioSchema,
  iconClass: z.string().optional().describe("The type's icon class"),
});
export type PeerType = z.infer<typeof peerTypeSchema>;

/** The value types that people define. */
export const PeerTypes = defineSystemTable({
  name: 'PeerTypes',
  description: 'The peer types in the system',
  primaryKeyName: 'peerTypeId',
  iconClassName: 'bi bi-code-square',
  schema: peerTypeSchema,
});
