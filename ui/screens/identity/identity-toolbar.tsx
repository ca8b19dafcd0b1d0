/*
 * Renders the bar above the identity sections, with links for adding things and one for using an
 * invite. The window width picks between two layouts: links side by side, or the same links inside
 * a dropdown. The links navigate by their route and also call `onStart`, which lets the parent
 * restart a page that the route alone would leave as it is.
 */
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { Icon } from '../../components/icon';
import { ScreenLink } from '../../components/screen-link';
import {
  IDENTITY_ACCEPT_PATH,
  IDENTITY_GROUP_NEW_PATH,
  IDENTITY_PAIR_PATH,
  IDENTITY_PEOPLE_INVITE_PATH,
} from '../../navigation/routes/identity-routes';

/**
 * The one list behind both layouts, so a new entry appears in each. The route is also the React
 * key and must differ between entries.
 */
const CREATIONS = [
  { label: 'Add person', icon: 'bi-person-plus', route: IDENTITY_PEOPLE_INVITE_PATH },
  { label: 'Create group', icon: 'bi-people', route: IDENTITY_GROUP_NEW_PATH },
  { label: 'Add device', icon: 'bi-laptop', route: IDENTITY_PAIR_PATH },
];

/** What can be added, and "Use invite". `onStart` is called by every click, also for the page that is on show. */
export function IdentityToolbar({ onStart }: { onStart(): void }) {
  // Observed rather than read once, so the layout switches while the window is being resized.
  const [isWide] = useObservable(isDesktop);
  return (
    <div className="d-flex align-items-center gap-2 border-bottom px-3 py-2">
      <div className="me-auto">
        <h1 className="h6 mb-0">Identity</h1>
        {isWide && (
          <div className="small text-body-secondary">People, groups, and your devices</div>
        )}
      </div>
      {isWide ? (
        <CreationLinks className="btn btn-sm btn-outline-secondary" onStart={onStart} />
      ) : (
        <div className="dropdown">
          <button
            type="button"
            className="btn btn-sm btn-outline-secondary dropdown-toggle"
            data-bs-toggle="dropdown"
            aria-expanded="false"
          >
            Add
          </button>
          <div className="dropdown-menu dropdown-menu-end shadow">
            <CreationLinks className="dropdown-item" onStart={onStart} />
          </div>
        </div>
      )}
      <ScreenLink className="btn btn-sm btn-primary" route={IDENTITY_ACCEPT_PATH} onClick={onStart}>
        <Icon name="bi-qr-code-scan" className="me-2" />
        {isWide ? 'Use invite' : 'Invite'}
      </ScreenLink>
    </div>
  );
}

/**
 * Returns bare links without a wrapper, because the caller's flex row or dropdown menu has to be
 * their direct parent. The class name is what differs between the two.
 */
function CreationLinks({ className, onStart }: { className: string; onStart(): void }) {
  return CREATIONS.map(({ label, icon, route }) => (
    <ScreenLink key={route} className={className} route={route} onClick={onStart}>
      <Icon name={icon} className="me-2" />
      {label}
    </ScreenLink>
  ));
}
