import { isFormerMember } from '../../sdk/package-loading/former-member';
import { useLiveQuery } from '../base/hooks/use-live-query';

/** Whether the user is out of the active group. They may be let in again at any time. */
export function useIsFormerMember(): boolean {
  const { value = false } = useLiveQuery({
    read: (userContext) => isFormerMember(userContext.defaultDataContext()),
    watch: (userContext, reload) => [
      userContext.subscribeToDataChangedAcrossAllGroups('GroupMembers', reload),
    ],
  });
  return value;
}
