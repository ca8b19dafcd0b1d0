import type { IOrvelUIRoute } from '@orvel-app/orvel-sdk/ui';
import { appScreenId, packageId } from './consts';

/** Which screen a path shows. A tile's path is "package-nav/", the package id and its `navigationPath`. */
export const routes: IOrvelUIRoute[] = [
  { packageId, orvelUIId: appScreenId, uiCategory: 'screen', path: `package-nav/${packageId}/app` },
];
