import { isFormerMember } from '../../sdk/package-loading/former-member';
import { useLiveQuery } from '../base/hooks/use-live-query';

export const LEFT_TO_FORMER_MEMBER =
  'What you have of it stays on your devices, but its apps do not run any more.';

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
