/*
 * Draws the button that names the active group, and the menu that switches to another. The groups
 * come from a table in the user's own data context, without the disabled ones, and the personal
 * store is added as a fixed choice. Picking an entry hands its id to `switchGroup`, while the last
 * entry opens the dialog for a new group through an observable that both share.
 */
import { resolveDataContext } from '../../../sdk/context/current';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { useDropdown } from '../../base/hooks/use-dropdown';
import { useObservable } from '../../base/hooks/use-observable';
import { useRows } from '../../base/hooks/use-rows';
import { GroupIcon } from '../../components/group-icon';
import { Icon } from '../../components/icon';
import { groups } from '../../navigation/globals';
import { switchGroup } from '../../navigation/switch-group';
import { MenuItem, StripMenu } from '../strip-menu';
import { isCreateGroupDialogOpen } from './create-group-dialog';

type Choice = Pick<Group, 'groupId' | 'name' | 'iconClassName'>;

/**
 * Not a row of the table. It heads the menu and is also what the button shows when no known group
 * has the active id.
 */
const PERSONAL: Choice = { groupId: '', name: 'Personal', iconClassName: 'bi-person-fill' };
const MENU_STYLE = {
  left: '0.25rem',
  minWidth: 200,
  maxWidth: 'min(20rem, 100vw - 1rem)',
  maxHeight: 300,
};

/** Shows in which store the window works, and switches to another. */
export function GroupSwitcher({ isMobile = false }: { isMobile?: boolean }) {
  const { userContext } = resolveDataContext();
  const { rows } = useRows(Groups(userContext.userDataContext), { disabled: { $ne: true } });
  // The lookup below tries the table's rows, then `groups()`, then `PERSONAL`. The second source
  // covers the time before the rows have arrived, when the button would otherwise name the
  // personal store.
  const [activeId] = useObservable(userContext.currentlyActiveGroupId);
  const { isOpen, close, rootProps, toggleProps } = useDropdown();
  // The active group's own store has named it already when the window is first drawn.
  const active = [...rows, ...groups()].find(({ groupId }) => groupId === activeId) ?? PERSONAL;
  // Abridged, since another member has named the group, and every window shows that.
  const activeName = abridged(active.name, SUMMARY_MAX_LENGTH);
  // Used as title and as accessible name, so the group can still be learned on mobile, where the
  // button shows just icons.
  const label = `Current group: ${activeName}`;

  // The active entry is found by comparing objects, not ids. That works because `active` is taken
  // from `rows` where possible or is `PERSONAL` itself. If `groups()` came first in the lookup,
  // its object could differ from the row with the same id, and no entry would be marked.
  const itemOf = (choice: Choice) => (
    <MenuItem
      key={choice.groupId}
      isActive={choice === active}
      onClick={() => {
        // Closing comes first, so an error in the switch can't leave the menu open.
        close();
        switchGroup(userContext, choice.groupId);
      }}
    >
      <GroupIcon name={choice.iconClassName} />
      <span className="text-truncate">{abridged(choice.name, SUMMARY_MAX_LENGTH)}</span>
    </MenuItem>
  );

  return (
    <div className="orvel-strip-anchor" {...rootProps}>
      <button
        type="button"
        className="orvel-strip-button orvel-group-button"
        title={label}
        aria-label={label}
        {...toggleProps}
      >
        <GroupIcon name={active.iconClassName} />
        {!isMobile && <span className="text-truncate">{activeName}</span>}
        <Icon name="bi-chevron-down" className="small" />
      </button>
      {isOpen && (
        <StripMenu style={MENU_STYLE} onClose={close}>
          {itemOf(PERSONAL)}
          {rows.length > 0 && <hr className="dropdown-divider" />}
          {rows.map(itemOf)}
          <hr className="dropdown-divider" />
          <MenuItem
            onClick={() => {
              close();
              // The dialog is not a child of this menu, so it stays when the menu closes; setting
              // the observable is all that opens it.
              isCreateGroupDialogOpen(true);
            }}
          >
            <Icon name="bi-plus-lg" />
            Create Group
          </MenuItem>
        </StripMenu>
      )}
    </div>
  );
}
