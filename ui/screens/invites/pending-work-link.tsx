/*
 * Counts the invite rows of one kind, optionally within one group, and links to the activity list
 * filtered by the same `type` and `groupId`.
 */
import { countOf } from '../../../sdk/util/text';
import { Icon } from '../../components/icon';
import { ScreenLink } from '../../components/screen-link';
import {
  type ActivityFilterType,
  identityActivityFilterPath,
} from '../../navigation/routes/identity-routes';
import { useInviteRows } from './invite-rows';

/** A strip that leads to the pending invites of one kind, while there are any. */
export function PendingWorkLink({ type, groupId }: { type: ActivityFilterType; groupId?: string }) {
  // The hook may return nothing instead of rows. The count is then undefined, and the check below
  // hides the strip just as it does for 0.
  const count = useInviteRows({ type, groupId })?.rows.length;
  if (!count) return null;
  return (
    <ScreenLink
      className="alert alert-info d-flex gap-2 py-2 small text-decoration-none"
      route={identityActivityFilterPath(type, groupId)}
    >
      <Icon name="bi-envelope-paper" />
      <span>{countOf(count, `pending ${type} invite`)}</span>{' '}
      <span className="ms-auto fw-semibold text-nowrap">View in Activity</span>
    </ScreenLink>
  );
}
