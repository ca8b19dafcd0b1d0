/*
 * Draws an app's menu and its backdrop in the body and reports through onClose when a key, a press
 * outside or a chosen item should close it. It keeps no open state: the parent mounts it and has
 * to unmount it on onClose. The menu is first rendered hidden, then measured, placed and only then
 * focused. While it is mounted, its key listener on the window runs ahead of the page's own.
 */
import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { classNames } from '../../base/class-names';
import type { ColorMode } from '../../base/color-mode';
import { stepFocus } from '../../base/step-focus';
import { Icon } from '../../components/icon';
import { menuSurfaceClassName } from '../../components/menu-surface';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import type { AppVersionStatus } from './app-status';
import { type AppMenuAnchor, type MenuPosition, placeMenu } from './place-menu';

export interface AppMenuAction {
  key: string;
  label: string;
  iconClassName: string;
  run(): void;
  /** A second, quieter line. */
  detail?: string;
  emphasis?: boolean;
  /** Red, and listed after the others. */
  danger?: boolean;
}

export interface AppMenuProps {
  entry: AppCatalogEntry;
  status?: AppVersionStatus;
  failure?: string;
  waiting?: string;
  actions: readonly AppMenuAction[];
  anchor: AppMenuAnchor;
  colorMode: ColorMode;
  onClose(): void;
}

export function AppMenu(props: AppMenuProps) {
  const { entry, status, failure, waiting, actions, anchor, colorMode, onClose } = props;
  const menu = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState<MenuPosition>();
  const subtitle = appMenuSubtitle(entry, status);
  // Split off so that these items come last, behind a divider, wherever they stand in the list.
  const dangerous = actions.filter(({ danger }) => danger);

  useLayoutEffect(() => {
    const room = { width: window.innerWidth, height: window.innerHeight };
    // The size is known only after a render. A layout effect runs before the browser paints, so
    // the menu is never seen at the provisional 0, 0.
    setPosition(placeMenu(anchor, menu.current!.getBoundingClientRect(), room));
  }, [anchor]);

  useEffect(() => {
    // A hidden element cannot take the focus, so this waits for the position. The first button is
    // a harmless item if there is one, as the dangerous ones are drawn last.
    if (position) menu.current?.querySelector('button')?.focus();
  }, [position]);

  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      // Tab closes the menu instead of leaving it open behind the focus. Keys that are not handled
      // return early and keep their default, so Enter and Space still press the focused item.
      if (event.key === 'Escape' || event.key === 'Tab') onClose();
      else if (!moveFocus(menu.current, event.key)) return;
      event.preventDefault();
      event.stopPropagation();
    }
    // Ahead of the CSS framework's script, which fails on these keys in a menu that it did not open.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, [onClose]);

  const itemOf = (action: AppMenuAction) => (
    <MenuItem key={action.key} action={action} onClose={onClose} />
  );
  return createPortal(
    <>
      <Backdrop onClose={onClose} />
      <div
        ref={menu}
        role="menu"
        aria-label={entry.displayName}
        className={`${menuSurfaceClassName(colorMode)} orvel-app-menu`}
        style={position ?? { left: 0, top: 0, visibility: 'hidden' }}
        onContextMenu={(event) => event.preventDefault()}
      >
        <div className="orvel-app-menu-head">
          <div className="fw-semibold text-truncate">{entry.displayName}</div>
          {subtitle && <div className="orvel-app-menu-detail">{subtitle}</div>}
          {failure && <div className="small text-danger">Not running here: {failure}</div>}
          {!failure && waiting && <div className="small orvel-app-menu-waiting">{waiting}</div>}
        </div>
        {actions.filter(({ danger }) => !danger).map(itemOf)}
        {dangerous.length > 0 && <hr className="dropdown-divider" />}
        {dangerous.map(itemOf)}
      </div>
    </>,
    document.body,
  );
}

export function appMenuSubtitle(entry: AppCatalogEntry, status?: AppVersionStatus): string {
  if (entry.kind === 'system') return 'Built into Orvel';
  // A package 'notes' shown as 'Notes', with version 1.2.0 tagged 'beta' active, gives 'notes ·
  // v1.2.0 · beta'. A name equal to the display name is left out, and without an active version
  // both version parts are missing.
  const active = status?.activePv;
  const parts = [
    entry.packageName !== entry.displayName && entry.packageName,
    active?.version && `v${active.version}`,
    active && (active.versionTag || 'dev'),
  ];
  return parts.filter(Boolean).join(' · ');
}

function Backdrop({ onClose }: { onClose(): void }) {
  // The long press that opened the menu ends up here, and must not close it again.
  const wasPressed = useRef(false);

  function close(event: MouseEvent): void {
    // Runs even when the menu stays open, so that the browser's own context menu does not appear
    // over it.
    event.preventDefault();
    if (wasPressed.current) onClose();
  }

  return (
    <div
      className="orvel-app-menu-backdrop"
      aria-hidden
      onPointerDown={() => {
        // The pointer event precedes the mouse event of the same press, so a left press closes the
        // menu at once. A right press sets this too, but closes only at its contextmenu event.
        wasPressed.current = true;
      }}
      // The right button waits for its own event, which the page below would get otherwise.
      onMouseDown={(event) => event.button !== 2 && close(event)}
      onContextMenu={close}
    />
  );
}

function MenuItem({ action, onClose }: { action: AppMenuAction; onClose(): void }) {
  const { label, iconClassName, detail, emphasis, danger } = action;
  return (
    <button
      type="button"
      role="menuitem"
      className={classNames(
        'dropdown-item d-flex gap-2',
        emphasis && 'orvel-app-menu-emphasis',
        danger && 'text-danger',
      )}
      onClick={() => {
        // Must come before run: an action may open another overlay, and closing afterwards would
        // clear it again.
        onClose();
        action.run();
      }}
    >
      <Icon name={iconClassName} />
      <span className="text-truncate">
        <span className={classNames(emphasis && 'fw-bold')}>{label}</span>
        {detail && <span className="orvel-app-menu-detail">{detail}</span>}
      </span>
    </button>
  );
}

/** Moves the focus by an arrow, Home or End, and answers whether the key was one of them. */
function moveFocus(menu: Element | null, key: string): boolean {
  // Document order equals the order on screen, so the arrows also cross the divider to the
  // dangerous items.
  const items = [...(menu?.querySelectorAll('button') ?? [])];
  if (key === 'ArrowDown' || key === 'ArrowUp') stepFocus(items, key === 'ArrowUp' ? -1 : 1);
  else if (key === 'Home' || key === 'End') items.at(key === 'End' ? -1 : 0)?.focus();
  else return false;
  // Tells the caller to swallow the key, even if the focus had nowhere to go.
  return true;
}
