/*
 * Lays out the pinned apps, the group's other apps and the system apps, one grid below the other,
 * with hints where there is nothing to show. The parent decides which app belongs in which section
 * and how a tile looks; this code only chooses what is visible. The one state it holds itself is
 * whether the system apps are unfolded, and that is kept in a device variable.
 */
import type { ReactNode } from 'react';
import { deviceVar } from '../../../sdk/data/settings/persistent-var';
import { useObservable } from '../../base/hooks/use-observable';
import { Icon } from '../../components/icon';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { AppGrid, type AppGridProps } from './app-grid';
import type { SectionName } from './home-sections';

export interface AppSectionsProps {
  sections: Record<SectionName, AppCatalogEntry[]>;
  groupName: string;
  isMobile: boolean;
  isEditing: boolean;
  isSearching: boolean;
  renderTile(entry: AppCatalogEntry, section: SectionName): ReactNode;
  onMovePin?: AppGridProps['onMove'];
  onGetApps(): void;
}

/** Whether the system apps are shown. While it is unset, they are where there is room for them. */
const appsShowSystemApps = deviceVar<boolean>('appsShowSystemApps');

export function AppSections(props: AppSectionsProps) {
  const { sections, groupName, isMobile, isEditing, isSearching, renderTile } = props;
  // The default applies only while nothing is stored: unfolded on a wide screen, folded on a
  // phone. After the first toggle the stored choice counts on both.
  const [isSystemOpen = !isMobile, setIsSystemOpen] = useObservable(appsShowSystemApps);
  const has = (section: SectionName) => sections[section].length > 0;
  // An empty section draws no grid, so no labelled but empty list is left on the page. Only the
  // pinned section passes onMove, so only its tiles can be dragged.
  const grid = (section: SectionName, label: string, onMove?: AppGridProps['onMove']) =>
    has(section) && (
      <AppGrid section={section} label={label} onMove={onMove}>
        {sections[section].map((entry) => renderTile(entry, section))}
      </AppGrid>
    );

  // Without a search, empty sections do not end here; the hint about pinning is shown instead.
  if (isSearching && !has('pinned') && !has('more') && !has('system')) {
    return (
      <div className="orvel-apps-empty">
        <p>No installed app matches.</p>
        <button
          type="button"
          className="btn orvel-apps-pill orvel-apps-ghost"
          onClick={props.onGetApps}
        >
          Get apps
        </button>
      </div>
    );
  }
  // A search overrides the folding: the toggle is hidden and matching system apps are listed even
  // when folded. The stored choice is not touched and applies again after the search.
  return (
    <>
      {grid('pinned', 'Pinned apps', props.onMovePin)}
      {!has('pinned') && !isSearching && (
        <p className="small text-body-secondary text-center mb-0">
          {isEditing
            ? 'Choose + on an app to pin it here.'
            : 'Pin the apps you use most. Choose Edit to start.'}
        </p>
      )}
      {has('more') && <h2 className="orvel-apps-divider">More in {groupName}</h2>}
      {grid('more', `More in ${groupName}`)}
      {has('system') && !isSearching && (
        <button
          type="button"
          className="btn btn-sm orvel-apps-system-toggle"
          aria-expanded={isSystemOpen}
          onClick={() => setIsSystemOpen(!isSystemOpen)}
        >
          System apps
          <Icon name={isSystemOpen ? 'bi-chevron-up' : 'bi-chevron-down'} />
        </button>
      )}
      {(isSystemOpen || isSearching) && grid('system', 'System apps')}
    </>
  );
}
