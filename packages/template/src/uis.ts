import type { IOrvelUI } from '@orvel-app/orvel-sdk/ui';
import { appScreenId } from './consts';
import { ListScreen } from './screens/list-screen';

export const uis: IOrvelUI[] = [{ orvelUIId: appScreenId, content: ListScreen }];
