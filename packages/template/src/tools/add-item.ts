/*
 * Adds an open item under a new id. The title is trimmed before its length is checked, so " milk "
 * becomes "milk" and " " is refused.
 */
import { AccessLevel, defineTool, newid, z } from '@orvel-app/orvel-sdk/define';
import { Items, itemSchema } from '../tables/items';

export const addItem = defineTool({
  name: 'add-item',
  usageDescription: 'Adds an item to the list.',
  accessLevel: AccessLevel.Writer,
  inputSchema: z.object({ title: z.string().trim().min(1).describe('What the item says.') }),
  outputSchema: itemSchema,
  async handler({ title }, ctx) {
    return Items(ctx).save({ itemId: newid(), title, isDone: false });
  },
});
