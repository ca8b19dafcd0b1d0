import { observable } from '../../../sdk/events/observable';
import type { AppPackage } from './system-apps';

/** The active store's packages that are turned on and have a version. `loadAllRoutes` keeps it. */
export const allPackages = observable<AppPackage[]>([]);
