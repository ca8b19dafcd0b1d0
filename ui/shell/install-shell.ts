import { followRecordings } from '../base/recordings';
import { registerInternalOrvelUI } from '../navigation/routes/registry';
import { listenForPopupClicks } from '../screens/notifications/open-notification';
import { PriorityAlert } from '../screens/notifications/priority-alert';
import { registerBuiltInCommands } from '../shell-state/built-in-commands';
import { initializeCommandPalette } from '../shell-state/command-keys';
import { registerGlobalOverlay } from '../shell-state/global-overlays';
import { registerLayoutCommands } from '../shell-state/layout-choice';
import { initializeOperatorConsole } from '../shell-state/operator-console';
import { ROUTED_SCREENS } from './screens';

/** Registers the window's commands, keys and screens. The palette lists commands in this order. */
export function installShell(): void {
  registerBuiltInCommands();
  // Binds the keys of the commands so far. The console's command listens for its own key, and would be toggled twice.
  initializeCommandPalette();
  initializeOperatorConsole();
  registerLayoutCommands();
  for (const screen of ROUTED_SCREENS) registerInternalOrvelUI(screen);
  registerGlobalOverlay('system-notifications-priority', PriorityAlert);
  listenForPopupClicks();
  followRecordings();
}
