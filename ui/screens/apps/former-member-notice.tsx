import { useIsFormerMember } from '../../clients/former-member';
import { StatusAlert } from '../../components/status-alert';
import { useCurrentGroupName } from './use-current-group-name';

/** Tells somebody who looks at a group that they are no longer a member of it. */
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
