/*
 * Leads the path of the navigation entry to the screen registered under `appScreenId`.
 */
import type { IOrvelUIRoute } from '@orvel-app/orvel-sdk/ui';
import { appScreenId, packageId } from './consts';

export const routes: IOrvelUIRoute[] = [
  {
    packageId,
    orvelUIId: appScreenId,
    uiCategory: 'screen',
    path: `package-nav/${packageId}/new-id`,
  },
];
