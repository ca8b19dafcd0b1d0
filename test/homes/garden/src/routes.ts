/*
 * Registers one screen under a path that ends in 'app', like the package's navigationPath.
 */
import type { IOrvelUIRoute } from '@orvel-app/orvel-sdk/ui';
import { orvel } from '../package.json';

const { packageId, screenId: orvelUIId } = orvel;

export const routes: IOrvelUIRoute[] = [
  { packageId, orvelUIId, uiCategory: 'screen', path: `package-nav/${packageId}/app` },
];
