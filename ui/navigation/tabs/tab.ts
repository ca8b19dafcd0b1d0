import { z } from 'zod';
import { launcherNavItem } from '../apps/route-owner';

export const tabSchema = z.object({
  tabId: z.string(),
  /** "launcher", "system-apps" (also for a route that no app owns), or the id of a package. */
  packageId: z.string(),
  /** The canonical route; empty for the launcher. */
  path: z.string(),
  title: z.string(),
  iconClassName: z.string().optional(),
});
export type Tab = z.infer<typeof tabSchema>;

export const launcherApp: Tab = {
  tabId: 'launcher',
  packageId: 'launcher',
  path: '',
  title: launcherNavItem.name,
  iconClassName: launcherNavItem.iconClassName,
};

export function isLauncher({ tabId, packageId }: Tab): boolean {
  return tabId === launcherApp.tabId || packageId === launcherApp.packageId;
}
