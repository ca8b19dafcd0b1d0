import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { getUserContext } from '../../sdk/context/current';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { colorModeLoaded } from '../base/color-mode';
import { loadGlobals } from '../navigation/globals';
import { initializeHashNavigation } from '../navigation/hash-navigation';
import { inviteCaptured, peekPendingInvite } from '../navigation/invite-capture';
import { mainContentPath } from '../navigation/main-content-path';
import { resumeGroupNavigation } from '../navigation/open-in-group';
import { loadAllRoutes } from '../navigation/packages/routes-bundles';
import { IDENTITY_ACCEPT_PATH } from '../navigation/routes/identity-routes';
import { reloadOnGroupSwitch } from '../navigation/switch-group';
import { activeTabs } from '../navigation/tabs/tab-state';
import { selectedRootLayoutId } from '../shell-state/layout-choice';
import { operatorConsolePanel } from '../shell-state/operator-console';
import { forgetLastUser } from './forget-last-user';

/** Everything between knowing who is signed in and drawing their window. */
export async function startUp(userId: string): Promise<void> {
  setDefaultClientUserContext(userId);
  // An app may have filled the browser's storage, which must not keep its user out.
  await forgetLastUser(userId).catch((error) => console.error('Could not note the user:', error));
  reloadOnGroupSwitch(await getUserContext());
  await loadGlobals();
  await loadAllRoutes();
  // Waits for all that decides the look, or the window would be drawn in its defaults first.
  await Promise.all([
    activeTabs.loadingPromise,
    hasShownWelcomeModal.loadingPromise,
    selectedRootLayoutId.loadingPromise,
    operatorConsolePanel.loadingPromise,
    colorModeLoaded,
  ]);
  initializeHashNavigation();
  await resumeGroupNavigation();
  showPendingInvite();
  inviteCaptured.add(showPendingInvite);
}

function showPendingInvite(): void {
  if (peekPendingInvite()) mainContentPath(IDENTITY_ACCEPT_PATH);
}
