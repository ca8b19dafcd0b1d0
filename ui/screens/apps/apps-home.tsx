/*
 * Puts the home screen together and holds what its parts share: the search text, edit mode and the
 * open overlay. The catalog, the pins and the search text are sorted into sections, which are
 * drawn as tiles. A tile opens the menu by setting the overlay, and a menu action may replace that
 * with the question about removal. Tiles and menu look up the runtime state by package id on each
 * render, so an open menu follows changes in it.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { classNames } from '../../base/class-names';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { packageWaiting, usePackageRuntimeStates } from '../../clients/package-states';
import { isGroupAdmin } from '../../clients/package-versions';
import { packagesContract } from '../../clients/packages';
import { LocalNetworkHomeCards } from '../../components/local-network/local-network-cards';
import { allPackages } from '../../navigation/apps/all-packages';
import { type AppCatalogEntry, useAppCatalog } from '../../navigation/apps/app-catalog';
import { useIsTabActive } from '../../navigation/tabs/tab-context';
import { appActions, openApp, togglePin } from './app-actions';
import { AppMenu } from './app-menu';
import { AppSections } from './app-sections';
import { type AppVersionStatus, packageFailure, packageWaitingNote } from './app-status';
import { AppTile } from './app-tile';
import { AppsToolbar } from './apps-toolbar';
import { FormerMemberNotice } from './former-member-notice';
import { GetAppsSheet } from './get-apps-sheet';
import { homeSections, type SectionName } from './home-sections';
import { addPackage, countAddable, usePackagesToAdd } from './packages-to-add';
import { movePin, usePinnedApps } from './pinned-apps';
import type { AppMenuAnchor } from './place-menu';
import { RemoveAppDialog } from './remove-app-dialog';
import { useCurrentGroupName } from './use-current-group-name';

/**
 * One state for all three, so opening one replaces another and two can never stand at once.
 */
type Overlay = OpenMenu | Removal | { kind: 'sheet' };

interface OpenMenu {
  kind: 'menu';
  entry: AppCatalogEntry;
  anchor: AppMenuAnchor;
  /**
   * As the tile knew it when the menu was opened. It does not follow later changes, which is why
   * the update action reads the version again.
   */
  status: AppVersionStatus;
  /**
   * Gets the focus back when the menu closes; absent if the gesture named no element.
   */
  refocus?: HTMLElement;
}

/** The question before a package is removed. The catalog loses its apps while the dialog still stands. */
interface Removal {
  kind: 'removal';
  entry: AppCatalogEntry;
  /**
   * The other apps of the same package, which go with it when it is uninstalled.
   */
  otherApps: AppCatalogEntry[];
}

/** The content of the first tab: the apps of the active group, as tiles. */
export function AppsHome({ isMobile }: { isMobile: boolean }) {
  const catalog = useAppCatalog();
  const [packages] = useObservable(allPackages);
  const [mode] = useObservable(colorMode);
  const { pins, loaded } = usePinnedApps();
  const states = usePackageRuntimeStates();
  const groupName = useCurrentGroupName();
  const isAdmin = usePromise(isGroupAdmin, false);
  const isOnShow = useIsTabActive();
  const toAdd = usePackagesToAdd();
  const getAppsButton = useRef<HTMLButtonElement>(null);
  const [searchText, setSearchText] = useState('');
  const [isEditing, setIsEditing] = useState(false);
  const [overlay, setOverlay] = useState<Overlay>();

  // Several apps can share a package, so tiles look it up by id. An app whose id is not in the map
  // gets no package, and so no update, details or remove action.
  const packagesById = useMemo(
    () => new Map(packages.map((pkg) => [pkg.packageId, pkg])),
    [packages],
  );
  const sections = useMemo(
    () => homeSections(catalog, pins, searchText),
    [catalog, pins, searchText],
  );
  const isSearching = searchText.trim() !== '';
  // Empty unless editing without a search, since a search can narrow the section and its places
  // would then not match the full list of pins. Both ways to reorder use this list and pass an
  // offset: dragging the first of three pins to the end moves it by 2, the menu moves it by -1 or
  // 1.
  const movablePins = isEditing && !isSearching ? sections.pinned.map(({ path }) => path) : [];

  // A key can change the tab under an overlay.
  if (overlay && !isOnShow) setOverlay(undefined);

  useEffect(() => {
    // With an overlay open, Escape belongs to the overlay and must not end edit mode as well.
    if (!isEditing || overlay || !isOnShow) return;
    const onKeyDown = ({ key }: KeyboardEvent) => key === 'Escape' && setIsEditing(false);
    document.addEventListener('keydown', onKeyDown, true);
    return () => document.removeEventListener('keydown', onKeyDown, true);
  }, [isEditing, overlay, isOnShow]);

  // Used for opening and for closing. Both leave edit mode and reload the packages to add, so the
  // sheet opens with a fresh list and the toolbar's count is right after something was added.
  function showSheet(isShown: boolean): void {
    setIsEditing(false);
    setOverlay(isShown ? { kind: 'sheet' } : undefined);
    void toAdd.reload();
  }

  function askToRemove(entry: AppCatalogEntry): void {
    // Worked out once, when the question is asked. The app itself is left out by its path, as all
    // of these share its package id.
    const otherApps = catalog.filter(
      ({ packageId, path }) => packageId === entry.packageId && path !== entry.path,
    );
    // Takes the place of the menu. The menu item has already called onClose by then, so this later
    // value is the one that stays.
    setOverlay({ kind: 'removal', entry, otherApps });
  }

  async function remove({ packageId }: AppCatalogEntry): Promise<void> {
    // If this fails, the lines below are skipped: the dialog stays open and the error goes to the
    // caller of onConfirm.
    await packagesContract.tools.uninstallPackage({ packageId });
    setOverlay(undefined);
    // A package that was removed may be one to add again, so the list and its count are read anew.
    void toAdd.reload();
  }

  // The pinned flag follows from the section, so a tile in the pinned grid offers 'Unpin' and the
  // others offer 'Pin'.
  const renderTile = (entry: AppCatalogEntry, section: SectionName) => (
    <AppTile
      key={entry.path}
      entry={entry}
      pkg={packagesById.get(entry.packageId)}
      size={section}
      pinned={section === 'pinned'}
      editing={isEditing}
      failure={packageFailure(states?.[entry.packageId])}
      waiting={packageWaiting(states?.[entry.packageId]) !== undefined}
      onOpen={openApp}
      onMenu={(entry, anchor, status, refocus) =>
        setOverlay({ kind: 'menu', entry, anchor, status, refocus })
      }
      onTogglePin={togglePin}
    />
  );

  // The actions are built on each render, so pinning or a change of rights shows in an open menu.
  // Only an admin gets a remove function, and without it the menu has no such entry.
  const renderMenu = ({ entry, anchor, status, refocus }: OpenMenu) => (
    <AppMenu
      entry={entry}
      status={status}
      failure={packageFailure(states?.[entry.packageId])}
      waiting={packageWaitingNote(states?.[entry.packageId])}
      actions={appActions({
        entry,
        pkg: packagesById.get(entry.packageId),
        updatePv: status.updatePv,
        movablePins,
        groupName,
        remove: isAdmin ? () => askToRemove(entry) : undefined,
      })}
      anchor={anchor}
      colorMode={mode}
      onClose={() => {
        setOverlay(undefined);
        // The focus returns before the chosen action runs. A dialog built on AppsDialog that the
        // action opens then finds this element focused, takes it as its opener and can give the
        // focus back to it.
        refocus?.focus();
      }}
    />
  );

  // The sections wait until the pins are loaded; otherwise the hint to pin some apps would flash
  // up for a user who has pins.
  return (
    <div
      className={classNames(
        'orvel-apps-home',
        isMobile && 'orvel-apps-phone',
        isEditing && 'orvel-apps-editing',
      )}
    >
      <LocalNetworkHomeCards />
      <FormerMemberNotice />
      <AppsToolbar
        isMobile={isMobile}
        searchText={searchText}
        isEditing={isEditing}
        addableCount={countAddable(toAdd.value)}
        getAppsRef={getAppsButton}
        onSearch={setSearchText}
        onToggleEditing={() => setIsEditing(!isEditing)}
        onGetApps={() => showSheet(true)}
      />
      {loaded && (
        <AppSections
          sections={sections}
          groupName={groupName}
          isMobile={isMobile}
          isEditing={isEditing}
          isSearching={isSearching}
          renderTile={renderTile}
          onMovePin={
            movablePins.length > 0
              ? (from, to) => movePin(movablePins, movablePins[from] ?? '', to - from)
              : undefined
          }
          onGetApps={() => showSheet(true)}
        />
      )}
      {overlay?.kind === 'menu' && renderMenu(overlay)}
      {overlay?.kind === 'sheet' && (
        <GetAppsSheet
          groupName={groupName}
          packages={toAdd.value}
          loadError={toAdd.error?.message}
          canAdd={isAdmin}
          isMobile={isMobile}
          onAdd={addPackage}
          onClose={() => showSheet(false)}
          fallbackFocusRef={getAppsButton}
        />
      )}
      {overlay?.kind === 'removal' && (
        <RemoveAppDialog
          entry={overlay.entry}
          otherApps={overlay.otherApps}
          groupName={groupName}
          onConfirm={() => remove(overlay.entry)}
          onCancel={() => setOverlay(undefined)}
        />
      )}
    </div>
  );
}
