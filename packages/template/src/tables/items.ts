import { defineTable, z, zodPeerId } from '@orvel-app/orvel-sdk/define';

export const itemSchema = z.object({
  itemId: zodPeerId,
  title: z.string(),
  isDone: z.boolean(),
});
export type Item = z.infer<typeof itemSchema>;

export const Items = defineTable({
  name: 'Items',
  description: 'The items of the list.',
  primaryKeyName: 'itemId',
  schema: itemSchema,
  versionNumber: 1, // raise it with every change of the schema
});
