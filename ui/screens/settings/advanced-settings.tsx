/*
 * Lays out the maintenance controls: the packages folder, a switch for reloading packages, and
 * buttons that reset or delete local data. The work behind the buttons is done in `./maintenance`,
 * whose functions report their own outcome, so this component only asks, starts them and shows
 * that they are busy. Resetting the sync info starts at once; the other two actions ask first.
 */
import { useId } from 'react';
import { reloadPackagesOnPageRefresh } from '../../../sdk/data/packages/preferences';
import { packagesRootDir } from '../../../sdk/system/packages-root';
import { useAction } from '../../base/hooks/use-action';
import { ask } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { Tooltip } from '../../mentions/tooltip';
import {
  DELETE_DATABASE_QUESTION,
  deleteLocalDatabase,
  RESET_CHANGE_TRACKING_QUESTION,
  resetChangeTracking,
  resetDeviceSyncInfo,
} from './maintenance';
import { OldDataCleanup } from './old-data-cleanup';
import { SettingCheckbox } from './setting-checkbox';
import { SettingsSection } from './settings-section';

/**
 * In both guarded buttons `&&` ends the click when the question is declined, so `run` is not
 * reached. `run` is handed the function itself, not its result, since the work must not begin
 * before the question is answered.
 */
export function AdvancedSettings() {
  const folderId = useId();
  // Deletion and reset each have their own state, so that one being busy does not make the other
  // button look busy.
  const deletion = useAction();
  const reset = useAction();
  return (
    <div className="orvel-settings-column">
      <h2 className="h5 mb-3">Advanced Settings</h2>
      <label className="form-label small fw-semibold mb-1" htmlFor={folderId}>
        Packages Directory:
      </label>
      <Tooltip markdownContent="Changing this will not effect existing packages." />
      <input id={folderId} className="form-control mb-3" value={packagesRootDir} readOnly />
      <SettingCheckbox
        label="Reload Packages on Page Load:"
        explanation="Checking this will reload all packages very time the page is loaded.  Particularly useful while developing packages."
        variable={reloadPackagesOnPageRefresh}
      />
      <SettingsSection>
        <div className="d-flex flex-wrap gap-2">
          <ActionButton label="Reset All Device Sync Info" onClick={resetDeviceSyncInfo} />
          <ActionButton
            label="Delete Local Database"
            look="btn-outline-danger"
            isBusy={deletion.isBusy}
            onClick={async () =>
              (await ask(DELETE_DATABASE_QUESTION)) && deletion.run(deleteLocalDatabase)
            }
          />
        </div>
      </SettingsSection>
      <OldDataCleanup />
      <SettingsSection
        title="Change tracking"
        explanation="Clears the change history of every personal and group context on this device and rebuilds it from the current rows. Device sync cursors are cleared too, so a full resync with your other devices may follow. Meant for debugging sync issues."
      >
        <ActionButton
          label={reset.isBusy ? 'Resetting…' : 'Reset Change Tracking'}
          look="btn-warning"
          isBusy={reset.isBusy}
          onClick={async () =>
            (await ask(RESET_CHANGE_TRACKING_QUESTION)) && reset.run(resetChangeTracking)
          }
        />
      </SettingsSection>
    </div>
  );
}
