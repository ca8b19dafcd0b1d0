import { useIsFormerMember } from '../../clients/former-member';
import { StatusAlert } from '../../components/status-alert';
import { useCurrentGroupName } from './use-current-group-name';

/** For a window of a group whose user is out of it. Otherwise it is nothing. */
export function FormerMemberNotice() {
  const isFormerMember = useIsFormerMember();
  const groupName = useCurrentGroupName();
  if (!isFormerMember || !groupName) return null;
  return (
    <StatusAlert tone="warning">
      You are no longer a member of {groupName}. What you have of it stays on your devices, but your
      changes reach nobody, and its apps do not run any more.
    </StatusAlert>
  );
}
