/*
 * Shows the profile form, links to the identity screens and, in a plain browser, a way to log out.
 * The stored user comes from a live query and reaches `Profile` as `storedName`; saving signs and
 * stores the row, and the query picks up the change. Typed text is kept apart from the saved name,
 * so an update from elsewhere does not overwrite what the user is typing.
 */
import { useEffect, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import { DISPLAY_NAME_MAX_LENGTH, getMe, Users } from '../../../sdk/data/users/users';
import { alertingFailure } from '../../base/alerting-failure';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ask } from '../../base/message-boxes';
import { identityContract } from '../../clients/identity';
import { TextField } from '../../components/text-field';
import { IDENTITY_ACCOUNT_PATH, IDENTITY_PAIR_PATH } from '../../navigation/routes/identity-routes';
import { isPlainBrowser } from './is-plain-browser';
import { SettingsSection } from './settings-section';

const LOGOUT_QUESTION =
  'Are you sure you want to logout? This will clear your credentials from this browser. Make sure you have your User ID and Secret Key saved securely, or you will lose access to your account.';

export function UserSettings() {
  // Another device may save a new name while the tab stays open.
  const { value: user } = useLiveQuery({
    read: getMe,
    // A change in the users table of this context makes the query read the user again.
    watch: ({ userDataContext }, reload) => [Users(userDataContext).dataChanged.subscribe(reload)],
  });
  return (
    <div className="orvel-settings-column">
      {user && <Profile storedName={user.name} />}
      <SettingsSection
        title="Identity account"
        explanation="View account identifiers, security keys, this device’s ID, and Orvel Services registration."
      >
        <a className="btn btn-sm orvel-apps-ghost" href={`#${IDENTITY_ACCOUNT_PATH}`}>
          View Identity account
        </a>
      </SettingsSection>
      <SettingsSection
        title="Add another device"
        explanation="On the new device choose “Sign in from another device”, then type the code it shows on Identity → Devices and approve. Account access is transferred only after you approve."
      >
        <a className="btn btn-sm orvel-apps-ghost" href={`#${IDENTITY_PAIR_PATH}`}>
          Add another device
        </a>
      </SettingsSection>
      {isPlainBrowser() && (
        <SettingsSection>
          <button type="button" className="btn btn-sm btn-outline-danger" onClick={logOut}>
            Logout
          </button>
        </SettingsSection>
      )}
    </div>
  );
}

/**
 * An undefined `typedName` means that there is no edit: the field shows the saved name and the
 * button is disabled. An empty string is an edit, so a cleared field stays empty, which is why the
 * code tests for undefined and uses `??` rather than `||`.
 */
function Profile({ storedName }: { storedName: string }) {
  const [savedName, setSavedName] = useState(storedName);
  const [typedName, setTypedName] = useState<string>();
  // `useState` takes its argument only on the first render, so later names have to be copied in.
  useEffect(() => setSavedName(storedName), [storedName]);

  async function save(name: string): Promise<void> {
    const { userDataContext } = await getUserContext();
    // Read anew: the row may have gained an anchor or a key since the page was opened.
    const saved = await Users(userDataContext).signAndSave({ ...(await getMe()), name });
    // Set before the typed text is dropped, so that the field does not fall back to the old name
    // until the live query has caught up.
    setSavedName(saved.name);
    // The user may have typed on while the save ran. If `Sam` was saved and the field now says
    // `Sammy`, the longer text stays as an unsaved edit.
    setTypedName((typed) => (typed === name ? undefined : typed));
  }

  return (
    <form
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load the page anew.
        event.preventDefault();
        // Without an edit there is nothing to save; the check also narrows the type to `string`
        // for the call.
        if (typedName === undefined) return;
        void alertingFailure('Failed to save', () => save(typedName), 'Error saving profile:');
      }}
    >
      <div className="d-flex align-items-center justify-content-between mb-2">
        <h2 className="h5 mb-0">Profile</h2>
        <button type="submit" className="btn btn-sm btn-primary" disabled={typedName === undefined}>
          Save
        </button>
      </div>
      <TextField
        label="Display name"
        placeholder="Enter your name"
        maxLength={DISPLAY_NAME_MAX_LENGTH}
        value={typedName ?? savedName}
        onText={setTypedName}
      />
    </form>
  );
}

async function logOut(): Promise<void> {
  // Declining ends here, without an alert and with the credentials untouched.
  if (!(await ask(LOGOUT_QUESTION))) return;
  await alertingFailure('Failed to log out', () => identityContract.tools.signOut());
}
