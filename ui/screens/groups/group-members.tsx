/*
 * Shows the members of one group, with the controls that the user's role allows. Two live queries
 * run on the group's store: one for the user's own role, the other for the roster with profiles,
 * trust and founder. Nothing but an error or a loading indicator appears until both have a value.
 * The role then decides between the invite panel, a read-only notice and neither, and goes down to
 * each row together with the store, where the row saves its changes. Those changes come back
 * through the subscriptions.
 */
import { useMemo } from 'react';
import type { UserContext } from '../../../sdk/context/user-context';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { Invites } from '../../../sdk/data/invites';
import { UserTrustLevels } from '../../../sdk/data/users/trust-levels';
import { Users } from '../../../sdk/data/users/users';
import { GroupMemberRole, getRoleLabel } from '../../../sdk/system/levels';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { GrowingList } from '../../components/lists/growing-list';
import { LoadingIndicator } from '../../components/loading-indicator';
import { ScreenLink } from '../../components/screen-link';
import { StatusAlert } from '../../components/status-alert';
import { IDENTITY_PEOPLE_PATH } from '../../navigation/routes/identity-routes';
import { GroupInvitePanel } from './group-invite-panel';
import { MemberRow } from './member-row';
import { GRANTABLE_ROLES } from './roles';
import { readRoster } from './roster';

export interface GroupMembersUIProps {
  groupId: string;
  userContext: UserContext;
}

/** The members of a group. Admins and above also invite, change roles and remove. */
export function GroupMembersUI({ groupId, userContext }: GroupMembersUIProps) {
  // Both queries depend on this object, so it is kept between renders and replaced when the user
  // context or the group changes.
  const store = useMemo(() => userContext.getDataContext(groupId), [userContext, groupId]);
  const standing = useLiveQuery(
    {
      read: ({ userId }) => GroupMembers(store).roleOf(userId),
      watch: (_, reload) => [GroupMembers(store).dataChanged.subscribe(reload)],
    },
    [store],
  );
  // The roster is put together from member rows, profiles, trust levels and invites, so each of
  // these tables is watched. The invites are in the user's own store, not in the group's. Reading
  // can itself save profiles into the group, which these subscriptions may report; the next read
  // finds them there and does not copy them again.
  const roster = useLiveQuery(
    {
      read: () => readRoster(store),
      watch: ({ userDataContext }, reload) => [
        ...[GroupMembers, Users, UserTrustLevels].map((table) =>
          table(store).dataChanged.subscribe(reload),
        ),
        Invites(userDataContext).dataChanged.subscribe(reload),
      ],
    },
    [store],
  );
  const errorText = (standing.error ?? roster.error)?.message ?? '';
  const userRole = standing.value;
  // The role is compared with undefined because None is an answer too: it means that the user is
  // no member, not that the role is still loading.
  if (userRole === undefined || !roster.value) {
    return errorText ? <ErrorAlert text={errorText} /> : <LoadingIndicator />;
  }

  const { entries, founder } = roster.value;
  // Roles are ordered numbers, so this holds for Admin and whatever ranks above it. Somebody with
  // the role None gets neither the invite panel nor the read-only notice, just the warning colour
  // on their role.
  const canEdit = userRole >= GroupMemberRole.Admin;
  const isMember = userRole !== GroupMemberRole.None;
  return (
    <>
      <div className="d-flex flex-wrap align-items-center gap-2 mb-3">
        <h2 className="h5 mb-0 me-auto">Group Members</h2>
        {founder && founder.userId !== userContext.userId && (
          <ScreenLink
            className="small text-decoration-none text-truncate me-2"
            route={`${IDENTITY_PEOPLE_PATH}/${founder.userId}`}
          >
            Founder: {founder.name || founder.userId}
          </ScreenLink>
        )}
        <span className={`alert alert-${isMember ? 'primary' : 'warning'} small px-2 py-1 mb-0`}>
          <Icon name={isMember ? 'bi-person-badge' : 'bi-exclamation-triangle'} className="me-2" />
          Your role: {getRoleLabel(userRole)}
        </span>
      </div>
      <ErrorAlert text={errorText} />
      {canEdit && (
        <GroupInvitePanel
          groupId={groupId}
          excludeUserIds={entries.map(({ member }) => member.userId)}
          myRole={userRole}
        />
      )}
      {!canEdit && isMember && (
        <StatusAlert tone="secondary">
          You can view group members, but only admins and owners can manage membership.
        </StatusAlert>
      )}
      {entries.length === 0 ? (
        <div className="border rounded text-center text-body-secondary px-3 py-4">
          No members in this group yet. Invite someone above.
        </div>
      ) : (
        <GrowingList className="list-group" items={entries}>
          {(entry) => (
            <MemberRow
              key={entry.member.groupMemberId}
              {...entry}
              store={store}
              myRole={userRole}
              canEdit={canEdit}
            />
          )}
        </GrowingList>
      )}
      <RoleLegend />
    </>
  );
}

/**
 * Takes its texts from the list that also fills the role menu of the rows, so a role added there
 * is explained here as well.
 */
function RoleLegend() {
  return (
    <div className="small text-body-secondary mt-4">
      <strong>Roles:</strong>
      <ul className="list-unstyled mb-0">
        {GRANTABLE_ROLES.map(({ label, meaning }) => (
          <li key={label}>
            <span className="fw-semibold">{label}:</span> {meaning}
          </li>
        ))}
      </ul>
    </div>
  );
}
