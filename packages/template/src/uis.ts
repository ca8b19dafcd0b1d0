import type { IOrvelUI } from '@orvel-app/orvel-sdk/ui';
import { z } from 'zod';
import { appScreenId } from './consts';
import { ListScreen } from './screens/list-screen';

/** The window shows a view only with props that fit its schema. A whole screen takes none. */
export const uis: IOrvelUI[] = [
  { orvelUIId: appScreenId, content: ListScreen, propsSchema: z.object({}) },
];
