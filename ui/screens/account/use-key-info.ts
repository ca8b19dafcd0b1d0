import type { UserContext } from '../../../sdk/context/user-context';
import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { Users } from '../../../sdk/data/users/users';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { identityContract } from '../../clients/identity';

export function useKeyInfo(): KeyInfo | undefined {
  const read = () => identityContract.tools.getKeyInfo();
  return useLiveQuery({ read, watch: watchOwnProfile }).value;
}

/** Follows the user's own row, which has the anchors. */
export function watchOwnProfile({ userDataContext, userId }: UserContext, reload: () => void) {
  return [
    Users(userDataContext).dataChanged.subscribe(
      ({ dataObject }) => dataObject.userId === userId && reload(),
    ),
  ];
}
