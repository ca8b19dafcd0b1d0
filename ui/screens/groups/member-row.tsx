/*
 * Draws one member of a group and, for those who may edit, the menu and button that change or
 * remove them. The row gets its entry from the roster, where the role is the one that counts now,
 * which can differ from the role in the stored row. Changes are written to the group's store and
 * not kept here, so the row shows a new role once the roster has been read again. Questions come
 * before any write, and a failed write is logged and told to the user.
 */
import type { DataContext } from '../../../sdk/context/data-context';
import { ENDS_OWN_ROLE } from '../../../sdk/data/groups/approvals';
import { GroupMembers, otherKeyQuestion } from '../../../sdk/data/groups/members';
import type { UserSource } from '../../../sdk/data/users/lookup';
import { GroupMemberRole, getRoleLabel, TrustLevel } from '../../../sdk/system/levels';
import { errorMessage } from '../../../sdk/util/errors';
import { ask, tell } from '../../base/message-boxes';
import { QuietBadge } from '../../components/badge';
import { ChoiceMenu } from '../../components/choice-menu';
import { Icon } from '../../components/icon';
import { Initials } from '../../components/initials';
import { ScreenLink } from '../../components/screen-link';
import { TrustLevelBadge } from '../../components/trust-level';
import { IDENTITY_PEOPLE_PATH } from '../../navigation/routes/identity-routes';
import { GRANTABLE_ROLES } from './roles';
import { hasOtherKey, type MemberEntry } from './roster';

export interface MemberRowProps extends MemberEntry {
  /**
   * The store of the group, which receives the changes. Its user context also tells whether the
   * row is the user's own.
   */
  store: DataContext;
  /** The signed-in user's role, which is the highest that they can give. */
  myRole: GroupMemberRole;
  /**
   * When false, the role is a plain badge. The founder's row has no controls even when this is
   * true.
   */
  canEdit: boolean;
}

/**
 * None comes first, so a role can be ended from the menu while the row stays; the button beside it
 * deletes the row instead. Founder is not offered.
 */
const ROLE_CHOICES: GroupMemberRole[] = [
  GroupMemberRole.None,
  ...GRANTABLE_ROLES.map(({ value }) => value),
];
const REMOVAL_QUESTION = 'Remove this member from the group?';
/** The row of the only Admin looks like any other, and nobody could let them back in. */
const OWN_REMOVAL_QUESTION =
  'Remove yourself from this group? Only another Admin can let you back in.';
/**
 * Sources without an entry get no badge, among them the group's own store. A badge therefore marks
 * a profile that was found elsewhere and could not be saved into the group.
 */
const LABELS_BY_SOURCE: Partial<Record<UserSource, string>> = {
  userDataContext: 'Personal',
  otherDataContexts: 'Other Groups',
};

/**
 * Without a profile name the user ID serves as the name, and the second line with the ID is left
 * out. The user's own row shows the trust level Self, whatever level the profile carries.
 */
export function MemberRow({ member, user, isInvited, store, myRole, canEdit }: MemberRowProps) {
  const { userId, role } = member;
  const name = user?.name || userId;
  const isOneself = userId === store.userContext.userId;
  const sourceLabel = user && LABELS_BY_SOURCE[user.source];
  return (
    <fieldset
      className="list-group-item d-flex flex-wrap align-items-center gap-2 column-gap-3"
      aria-label={name}
    >
      <Initials name={user?.name} />
      <div className="overflow-hidden" style={{ flex: '1 1 14rem' }}>
        <div className="d-flex align-items-center gap-2">
          <span className="fw-semibold text-truncate">
            {name}
            {isOneself && ' (You)'}
          </span>
          {isInvited && <QuietBadge>Invited</QuietBadge>}
          {sourceLabel && <QuietBadge>{sourceLabel}</QuietBadge>}
        </div>
        {name !== userId && <div className="small text-body-secondary text-truncate">{userId}</div>}
      </div>
      <div className="d-flex align-items-center gap-2 ms-auto">
        <TrustLevelBadge
          level={isOneself ? TrustLevel.Self : (user?.trustLevel ?? TrustLevel.Unknown)}
        />
        <ScreenLink
          className="btn btn-sm btn-outline-secondary"
          route={`${IDENTITY_PEOPLE_PATH}/${userId}`}
        >
          View
        </ScreenLink>
        {canEdit && role !== GroupMemberRole.Founder ? (
          <MemberControls member={member} user={user} store={store} myRole={myRole} />
        ) : (
          <QuietBadge>{getRoleLabel(role)}</QuietBadge>
        )}
      </div>
    </fieldset>
  );
}

function MemberControls({ member, user, store, myRole }: Omit<MemberRowProps, 'canEdit'>) {
  const { groupMemberId, role } = member;
  const members = GroupMembers(store);
  const name = user?.name || member.userId;
  const isOneself = member.userId === store.userContext.userId;
  const removalQuestion = isOneself ? OWN_REMOVAL_QUESTION : REMOVAL_QUESTION;

  // Saves a new role after up to one question: ending a role asks for confirmation, and giving one
  // to somebody without a role may ask about their key. Declining leaves the row untouched.
  async function changeRole(newRole: GroupMemberRole): Promise<void> {
    if (newRole === GroupMemberRole.None && !(await ask(removalQuestion))) return;
    // A role that counts stays with the key that was let in, whatever the profile shows.
    const isLetInAnew = role === GroupMemberRole.None && newRole > GroupMemberRole.None;
    // Going from None to Reader lets somebody in anew, so a profile key that differs from the
    // row's is asked about. Going from Writer to Admin is not, as the role already counts.
    const isForOtherKey = isLetInAnew && hasOtherKey({ member, user });
    if (isForOtherKey && !(await ask(otherKeyQuestion(name)))) return;
    try {
      // The row is read afresh, since the `member` at hand is the roster's copy with its role
      // replaced. If there is no such row any more, nothing is saved.
      const stored = await members.get(groupMemberId);
      if (!stored) return;
      // The stored key is left out, so that the row is signed for the key that the member has now.
      const { publicKey: _publicKey, ...grant } = stored;
      await members.signAndSave({ ...grant, role: newRole });
    } catch (error) {
      console.error('Failed to update role:', error);
      await tell(reasonFor(error, 'Failed to update member role.'));
    }
  }

  async function remove(): Promise<void> {
    if (!(await ask(removalQuestion))) return;
    try {
      await members.delete(groupMemberId);
    } catch (error) {
      console.error('Failed to remove member:', error);
      await tell(reasonFor(error, 'Failed to remove member.'));
    }
  }

  // Roles above the user's own are shown but disabled: an Admin can choose up to Admin and sees
  // Owner greyed out.
  return (
    <>
      <ChoiceMenu
        label="Member role:"
        text={getRoleLabel(role)}
        choices={ROLE_CHOICES.map((choice) => ({
          id: choice,
          name: getRoleLabel(choice),
          isDisabled: choice > myRole,
        }))}
        chosenId={role}
        onChoose={changeRole}
      />
      <button
        type="button"
        className="btn btn-sm btn-outline-danger"
        title="Remove member"
        onClick={() => void remove()}
      >
        <Icon name="bi-person-dash" />
      </button>
    </>
  );
}

/**
 * Looks for the known text anywhere in the message, so it is also found inside a longer one. Other
 * errors give the general text, and their details are in the console.
 */
function reasonFor(error: unknown, otherwise: string): string {
  return errorMessage(error).includes(ENDS_OWN_ROLE) ? ENDS_OWN_ROLE : otherwise;
}
