/*
 * Shows a dialog with the packages of the user's other groups, one section for each source, and
 * lets a user with the right to do so add them. A click on Add starts in the row, which asks for
 * consent through mayAdd and then calls the sheet's add, which hands the package to the parent's
 * onAdd. The row keeps the pending state, the error and the warning through useTool. The sheet
 * keeps the ids of what was added, so a row can say Installed without a new list from the parent.
 */
import { type RefObject, useId, useRef, useState } from 'react';
import type { PackageToAdd } from '../../../sdk/contracts/system/packages-shape';
import { summarized } from '../../base/abridged';
import { classNames } from '../../base/class-names';
import { useTool } from '../../base/hooks/use-tool';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { LoadingIndicator } from '../../components/loading-indicator';
import { cycleButtons, ModalLayer } from '../../components/modal-layer';
import { AddAction, OfferRow } from './offer-row';
import { groupBySource, mayAdd, packageToAddDisplay } from './packages-to-add';

export interface GetAppsSheetProps {
  groupName: string;
  /** Absent while loading. */
  packages?: PackageToAdd[];
  /**
   * Wins over packages: while it is set, the error takes the place of the list even if there is
   * one.
   */
  loadError?: string;
  canAdd: boolean;
  isMobile: boolean;
  /** Answers a warning about a package that was added and does not run. */
  onAdd(item: PackageToAdd): Promise<string | undefined>;
  onClose(): void;
  fallbackFocusRef?: RefObject<HTMLElement | null>;
}

interface SheetRowProps {
  item: PackageToAdd;
  isInstalled: boolean;
  canAdd: boolean;
  onAdd: GetAppsSheetProps['onAdd'];
}

/** Offers the packages of the user's other groups. */
export function GetAppsSheet(props: GetAppsSheetProps) {
  const { groupName, packages, loadError, canAdd, isMobile, onClose } = props;
  const titleId = useId();
  const closeButton = useRef<HTMLButtonElement>(null);
  // Kept in the sheet and not in the rows, because a package that two groups offer has a row in
  // each section, and adding it from one has to mark both as installed.
  const [addedIds, setAddedIds] = useState<string[]>([]);

  // Notes the id only once onAdd has resolved. If that rejects, the id is not noted and the error
  // goes on to the row's useTool, which shows it while the row still offers Add. A warning does
  // not count as a failure: the package is marked as installed and the row shows the text.
  async function add(item: PackageToAdd): Promise<string | undefined> {
    closeButton.current?.focus(); // the button that has the focus is about to go
    const warning = await props.onAdd(item);
    // The updater form matters when two packages are being added at once: each id joins the latest
    // list, whereas the addedIds captured at the click could lose the other one.
    setAddedIds((ids) => [...ids, item.packageId]);
    return warning;
  }

  function list() {
    if (loadError) return <ErrorAlert text={loadError} />;
    // An absent list has to be told from an empty one, because only the empty one supports the
    // statement that the group already has every app.
    if (!packages) return <LoadingIndicator />;
    if (packages.length === 0) {
      return (
        <div className="orvel-apps-empty">
          <p className="mb-0">{groupName} already has every app your other groups use.</p>
          {canAdd && <p className="mb-0">To make one, type its name in the app Packages.</p>}
        </div>
      );
    }
    // Within the callback, packages means those of one source and hides the outer list. The
    // packageId is enough as a key there, though the same id may occur in another section.
    return groupBySource(packages).map(({ sourceDataContextId, sourceName, packages }) => (
      <section key={sourceDataContextId}>
        <h3>
          <Icon
            name={sourceName === 'Personal' ? 'bi-person-fill' : 'bi-people-fill'}
            className="me-2"
          />
          {sourceName}
        </h3>
        {packages.map((item) => (
          <SheetRow
            key={item.packageId}
            item={item}
            isInstalled={addedIds.includes(item.packageId)}
            canAdd={canAdd}
            onAdd={add}
          />
        ))}
      </section>
    ));
  }

  return (
    <ModalLayer
      layerClassName={classNames('orvel-get-apps-backdrop', isMobile && 'orvel-get-apps-phone')}
      className="orvel-get-apps"
      aria-labelledby={titleId}
      onClose={onClose}
      onKeyDown={cycleButtons}
      fallbackFocusRef={props.fallbackFocusRef}
    >
      <div className="orvel-get-apps-grabber" />
      <div className="orvel-get-apps-head">
        <h2 id={titleId} className="h5 mb-0 text-truncate">
          Get apps for {groupName}
        </h2>
        <button
          ref={closeButton}
          // biome-ignore lint/a11y/noAutofocus: the sheet covers the button that had the focus
          autoFocus
          type="button"
          className="orvel-get-apps-close"
          aria-label="Close"
          onClick={onClose}
        >
          <Icon name="bi-x-lg" />
        </button>
      </div>
      <div className="orvel-get-apps-body">
        <p className="orvel-get-apps-intro">
          Used in your other groups. Adding one copies the version that group runs.
        </p>
        <p className="orvel-get-apps-intro">
          The copy starts empty. To see what a group has in its app, and to add to it, choose the
          group at the top left instead.
        </p>
        {!canAdd && (
          <p className="orvel-get-apps-note">Only an admin of {groupName} can add apps here.</p>
        )}
        {list()}
      </div>
    </ModalLayer>
  );
}

/**
 * Each row has a useTool of its own, so while one package is being added the buttons of the others
 * stay usable.
 */
function SheetRow({ item, isInstalled, canAdd, onAdd }: SheetRowProps) {
  const display = packageToAddDisplay(item);
  // The result is the warning, which is undefined after a smooth success. That is why the
  // Installed mark depends on isInstalled and not on this result.
  const adding = useTool(() => onAdd(item));
  // Without canAdd no onAdd is passed, and AddAction then draws no button. Otherwise mayAdd comes
  // first, and a refusal ends the click before run, so the row does not turn to pending.
  return (
    <OfferRow
      look={display}
      title={display.title}
      error={adding.error?.message}
      action={
        <AddAction
          addLabel={`Add ${display.title}`}
          doneText={isInstalled ? 'Installed' : undefined}
          isUnsupported={item.unsupportedHere}
          isAdding={adding.pending}
          onAdd={canAdd ? async () => (await mayAdd([item])) && adding.run() : undefined}
        />
      }
    >
      <div className="orvel-get-apps-desc">
        {display.noScreen && <span className="orvel-get-apps-tag">No screen</span>}
        {summarized(item.description)}
      </div>
      {adding.result && (
        <div className="orvel-get-apps-warning" role="status">
          {adding.result}
        </div>
      )}
    </OfferRow>
  );
}
