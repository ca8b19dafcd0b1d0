/*
 * Broadcasts a signal on the session bus when the badge count or the attention flag changes. Each
 * setter passes one field to `change`, which takes the other from `shown`, so a signal carries
 * both.
 */
import type { Desktop } from '../types';
import { sessionBus } from './bus';
import { DESKTOP_ENTRY } from './installation';

/** The count and the urgency that Linux's docks and taskbars show on the application's icon. */
export function launcherEntry(): Desktop['taskbar'] {
  const shown = { count: 0, isUrgent: false };

  async function change(wanted: Partial<typeof shown>): Promise<void> {
    const { count, isUrgent } = { ...shown, ...wanted };
    if (count === shown.count && isUrgent === shown.isUrgent) return;
    // Recorded before the wait for the bus, so a call made meanwhile compares with the newest
    // state.
    Object.assign(shown, wanted);
    // A count of 0 also hides the badge: 3 sends `count-visible` true, 0 sends false.
    const properties = [
      ['count', ['x', count]],
      ['count-visible', ['b', count > 0]],
      ['urgent', ['b', isUrgent]],
    ];
    (await sessionBus())?.broadcast({
      path: '/app/orvel/LauncherEntry',
      interface: 'com.canonical.Unity.LauncherEntry',
      member: 'Update',
      signature: 'sa{sv}',
      body: [`application://${DESKTOP_ENTRY}.desktop`, properties],
    });
  }

  return {
    setBadgeCount: (count) => void change({ count }),
    setAttention: (isUrgent) => void change({ isUrgent }),
  };
}
