import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { Users } from '../../../sdk/data/users/users';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { identityContract } from '../../clients/identity';

/** The user's keys and anchors, read again when their own row changes: a recovery email adds an anchor to it. */
export function useKeyInfo(): KeyInfo | undefined {
  return useLiveQuery({
    read: () => identityContract.tools.getKeyInfo(),
    watch: ({ userDataContext, userId }, reload) => [
      Users(userDataContext).dataChanged.subscribe(
        ({ dataObject }) => dataObject.userId === userId && reload(),
      ),
    ],
  }).value;
}
