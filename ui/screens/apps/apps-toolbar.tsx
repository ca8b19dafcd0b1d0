/*
 * Draws the search box and the two buttons of the apps toolbar. It keeps no state: the search text
 * and the edit mode come in as props, and typing or clicking goes out through the callbacks, so
 * the box shows new text only after the parent has passed it back in searchText.
 */
import type { RefObject } from 'react';
import { Icon } from '../../components/icon';

export interface AppsToolbarProps {
  isMobile: boolean;
  searchText: string;
  isEditing: boolean;
  /**
   * At zero both the badge and the aria-label go, which leaves the visible text to name the
   * button. With 3, the label reads "Get apps, 3 to add".
   */
  addableCount: number;
  getAppsRef: RefObject<HTMLButtonElement | null>;
  onSearch(text: string): void;
  onToggleEditing(): void;
  onGetApps(): void;
}

export function AppsToolbar(props: AppsToolbarProps) {
  const { isEditing, addableCount } = props;
  return (
    <div className="orvel-apps-toolbar">
      <div className="orvel-apps-search">
        <Icon name="bi-search" />
        <input
          type="search"
          className="form-control"
          placeholder={props.isMobile ? 'Search' : 'Search apps'}
          aria-label="Search apps"
          value={props.searchText}
          onChange={({ target }) => props.onSearch(target.value)}
        />
      </div>
      <div className="orvel-apps-toolbar-actions">
        <button
          type="button"
          className={`btn orvel-apps-pill ${isEditing ? 'btn-secondary' : 'orvel-apps-ghost'}`}
          aria-pressed={isEditing}
          onClick={props.onToggleEditing}
        >
          {isEditing ? 'Done' : 'Edit'}
        </button>
        <button
          ref={props.getAppsRef}
          type="button"
          className="btn btn-primary orvel-apps-pill"
          aria-label={addableCount > 0 ? `Get apps, ${addableCount} to add` : undefined}
          onClick={props.onGetApps}
        >
          Get apps {addableCount > 0 && <span className="orvel-apps-count">{addableCount}</span>}
        </button>
      </div>
    </div>
  );
}
