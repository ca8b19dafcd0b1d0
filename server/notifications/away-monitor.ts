/*
 * Turns the computer's idle state into presence reports for the notifications service. A timer
 * polls that state, while lock, suspend, unlock and resume act at once. The polls share the time
 * after which a user counts as away; it is read again now and then, and the last known value
 * serves in between.
 */
import type { NotificationsService } from '../../orvel-device/notifications/notifications-service';
import { notificationAwayAfterMs } from '../../sdk/data/notifications/settings';
import { errorMessage } from '../../sdk/util/errors';
import { unrefTimer } from '../../sdk/util/timers';
import type { PowerMonitor } from '../desktop/types';

const AWAY_POLL_MS = 15_000;
/**
 * With 15 seconds per poll, the setting is read once a minute.
 */
const SETTING_EVERY_POLLS = 4;
const DEFAULT_AWAY_AFTER_MS = notificationAwayAfterMs(undefined);

/** Keeps telling the service whether the user is at this computer. Answers what stops that. */
export function startAwayMonitor(
  service: Pick<NotificationsService, 'awayAfterMs' | 'setPresence'>,
  power: PowerMonitor,
  { now = Date.now, pollMs = AWAY_POLL_MS } = {},
): () => void {
  let awayAfterMs = DEFAULT_AWAY_AFTER_MS;
  let pollCount = 0;
  let isStopped = false;

  async function readSetting(): Promise<void> {
    try {
      // A failed read leaves the earlier value in force, at first the default.
      awayAfterMs = await service.awayAfterMs();
    } catch (error) {
      console.warn("[away] couldn't read the away setting", errorMessage(error));
    }
  }

  async function check(): Promise<void> {
    try {
      // The threshold goes over in whole seconds and never below 1: 600,000 ms become 600, and 400
      // ms become 1.
      const state = await power.getIdleState(Math.max(1, Math.round(awayAfterMs / 1000)));
      // The monitor may have been stopped during the wait. An unknown state leaves the last report
      // standing.
      if (isStopped || state === 'unknown') return;
      if (state === 'active') service.setPresence('active');
      else reportAway();
    } catch (error) {
      if (!isStopped) console.warn('[away] idle state unavailable', errorMessage(error));
    }
  }

  function reportAway(): void {
    // Dates the absence back to the last input: at 1,000,000 ms with 400 idle seconds, the user
    // has been away since 600,000.
    service.setPresence('away', now() - power.getIdleSeconds() * 1000);
  }

  function poll(): void {
    // Neither call is awaited, so the check beside a read still uses the old threshold, and a
    // changed setting counts from the next one.
    if (++pollCount % SETTING_EVERY_POLLS === 0) void readSetting();
    void check();
  }

  // Kept in a constant because `off` must get the same function as `on`.
  const recheck = () => void check();
  const timer = unrefTimer(setInterval(poll, pollMs));
  power.on('lock', reportAway).on('suspend', reportAway);
  power.on('unlock', recheck).on('resume', recheck);
  // The first check waits for the setting, so that it need not judge by the default.
  void readSetting().then(check);
  return () => {
    isStopped = true;
    clearInterval(timer);
    power.off('lock', reportAway).off('suspend', reportAway);
    power.off('unlock', recheck).off('resume', recheck);
  };
}
