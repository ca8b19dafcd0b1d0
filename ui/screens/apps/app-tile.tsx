/*
 * Draws one app as a list item: a main button with icon and name, and marks for its state. Each
 * tile reads its own version status and hands it on to onMenu, so the menu starts from what the
 * tile showed. Edit mode replaces the marks with a badge that pins or unpins. That badge stands
 * beside the main button, not inside it, because buttons may not be nested.
 */
import type { ReactNode } from 'react';
import type { Package } from '../../../sdk/data/packages/packages';
import { classNames } from '../../base/class-names';
import { Icon } from '../../components/icon';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { AppIcon } from './app-icon';
import { type AppVersionStatus, usePackageVersionStatus } from './app-status';
import type { SectionName } from './home-sections';
import type { AppMenuAnchor } from './place-menu';
import { useTileGestures } from './use-tile-gestures';

export interface AppTileProps {
  entry: AppCatalogEntry;
  pkg?: Package;
  /**
   * The section the tile stands in; it only picks a class name.
   */
  size: SectionName;
  pinned: boolean;
  editing: boolean;
  failure?: string;
  waiting: boolean;
  onOpen(entry: AppCatalogEntry): void;
  onMenu(
    entry: AppCatalogEntry,
    anchor: AppMenuAnchor,
    status: AppVersionStatus,
    refocus?: HTMLElement,
  ): void;
  onTogglePin(entry: AppCatalogEntry): void;
}

export function AppTile(props: AppTileProps) {
  const { entry, size, pinned, editing, failure } = props;
  const { displayName } = entry;
  const status = usePackageVersionStatus(props.pkg);
  // A failure outranks waiting, so the tile never carries both classes. The corner badge follows
  // the same order.
  const isWaiting = props.waiting && !failure;
  // Only pinned tiles in edit mode count as draggable, in line with the grid, where only the
  // pinned section can be reordered.
  const gestures = useTileGestures({
    isEditing: editing,
    isDraggable: editing && pinned,
    open: () => props.onOpen(entry),
    openMenu: (anchor, refocus) => props.onMenu(entry, anchor, status, refocus),
  });
  // The aria-label replaces the button's content for a screen reader, so each state that is
  // otherwise told by a badge or a colour needs its words here. A failed app with an update reads
  // 'Notes, update ready, not running'.
  const words = [
    displayName,
    status.updatePv && 'update ready',
    failure && 'not running',
    isWaiting && 'waiting to start',
    status.dev && 'dev build',
  ];
  // Names what a press will do, not the present state, and also gives the badge its class suffix
  // in lower case.
  const pinAction = pinned ? 'Unpin' : 'Pin';

  return (
    <li
      className={classNames(
        `orvel-app-tile-wrap orvel-app-tile-${size}`,
        failure && 'orvel-app-tile-failed',
        isWaiting && 'orvel-app-tile-waiting',
        status.dev && 'orvel-app-tile-dev',
      )}
    >
      <button
        type="button"
        className="orvel-app-tile"
        title={displayName}
        aria-label={words.filter(Boolean).join(', ')}
        {...gestures}
      >
        <AppIcon look={entry} />
        <span className="orvel-app-label">{displayName}</span>
        {!editing && cornerBadge(props, status)}
      </button>
      {!editing && status.dev && (
        <span className="orvel-app-status orvel-app-status-dev" aria-hidden>
          DEV
        </span>
      )}
      {editing && (
        <button
          type="button"
          className={`orvel-app-edit-badge orvel-app-edit-badge-${pinAction.toLowerCase()}`}
          title={pinAction}
          aria-label={`${pinAction} ${displayName}`}
          onClick={() => props.onTogglePin(entry)}
        >
          {pinned ? '−' : '+'}
        </button>
      )}
    </li>
  );
}

/**
 * There is room for one badge, so the order of the checks is the ranking: failure, waiting,
 * update. A waiting app with an update shows the hourglass; its update is still named in the
 * aria-label.
 */
function cornerBadge({ failure, waiting }: AppTileProps, { updatePv }: AppVersionStatus) {
  const badge = (kind: string, title: string, content: ReactNode) => (
    <span className={`orvel-app-status orvel-app-status-${kind}`} title={title}>
      {content}
    </span>
  );
  if (failure) return badge('failed', failure, '!');
  if (waiting) return badge('waiting', 'Waiting to start', <Icon name="bi-hourglass-split" />);
  if (!updatePv) return null;
  return badge('update', `v${updatePv.version} is ready`, <Icon name="bi-arrow-up" />);
}
