/*
 * Gathers the settings screens as tabs above a footer with the version, and opens on the user's
 * own settings. The tabs load and save for themselves; only the files tab is told whose data to
 * show.
 */
import { Tabs } from '../../components/tabs';
import { me } from '../../navigation/globals';
import { AppUpdatesSettings } from '../app-updates/app-updates-settings';
import { ContextFiles } from '../files/context-files';
import { AdvancedSettings } from './advanced-settings';
import { AppearanceSettings } from './appearance-settings';
import { UserSettings } from './user-settings';

/** The build puts the version of `package.json` here. */
declare const ORVEL_VERSION: string;

/**
 * `me` is a plain import, so a change to it does not redraw this page by itself. While it is
 * unset, the files tab is listed without content, as it needs the user ID.
 */
export function SettingsPage() {
  return (
    <div className="d-flex flex-column h-100">
      <div className="orvel-settings flex-grow-1 overflow-auto">
        <Tabs
          contentClassName="px-2 py-3"
          tabs={[
            { name: 'User', content: <UserSettings />, active: true },
            { name: 'Appearance', content: <AppearanceSettings /> },
            { name: 'Updates', content: <AppUpdatesSettings /> },
            { name: 'Advanced', content: <AdvancedSettings /> },
            {
              name: 'Files',
              content: me && <ContextFiles dataContextId={me.userId} showDeviceStorage />,
              lazy: true,
            },
          ]}
        />
      </div>
      <footer className="small text-body-secondary px-2 pt-2">Orvel {ORVEL_VERSION}</footer>
    </div>
  );
}
