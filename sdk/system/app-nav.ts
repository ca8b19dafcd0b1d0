import { z } from 'zod';

/** How a package version declares an app of its own. */
export const appNavSchema = z.object({
  name: z.string(),
  displayName: z.string().optional(),
  iconClassName: z.string(),
  navigationPath: z.string(),
  color: z.string().optional(),
});
export type AppNav = z.infer<typeof appNavSchema>;
