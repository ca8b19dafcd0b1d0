/*
 * Supplies small parts that the lists of current and removed groups share, and the notice for a
 * removed group.
 */
import type { Group } from '../../../sdk/data/groups/groups';
import { GroupIcon } from '../../components/group-icon';
import { StatusAlert } from '../../components/status-alert';

export const REMOVED_TEXT =
  'This group is removed. Restore it from the Removed groups list on Groups.';

export function GroupTile({ iconClassName }: { iconClassName?: string }) {
  return (
    <span className="orvel-initials rounded-3 fs-6">
      <GroupIcon name={iconClassName} />
    </span>
  );
}

export function GroupName({ group }: { group: Group }) {
  return <div className="fw-semibold text-body text-truncate">{group.name || 'Unnamed group'}</div>;
}

export function RemovedNotice() {
  return (
    <StatusAlert tone="secondary" icon="bi-archive">
      {REMOVED_TEXT}
    </StatusAlert>
  );
}

/**
 * Returns a new array and leaves the given one as it was. Comparing by locale puts "apple" before
 * "Banana", which plain string comparison would not.
 */
export function sortedByName(groups: readonly Group[]): Group[] {
  return groups.toSorted((a, b) => a.name.localeCompare(b.name));
}
